/** Runs the tasks of one key one after another, in the order in which they came, and those of others beside them. */
export class Turns {
  private readonly last = new Map<unknown, Promise<unknown>>();

  take<T>(key: unknown, task: () => Promise<T>): Promise<T> {
    const turn = (this.last.get(key) ?? Promise.resolve()).then(task);
    const end = turn
      .catch(() => {})
      .then(() => {
        if (this.last.get(key) === end) this.last.delete(key);
      });
    this.last.set(key, end);
    return turn;
  }
}
