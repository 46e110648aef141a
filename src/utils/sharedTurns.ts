/** Tasks that may run side by side, and some that want to be alone. Nobody overtakes one of those. */
export class SharedTurns {
  private readonly underWay = new Set<Promise<unknown>>();
  private lastAlone: Promise<unknown> = Promise.resolve();

  together<T>(task: () => Promise<T>): Promise<T> {
    const run = this.lastAlone.then(task);
    const end: Promise<unknown> = run.catch(() => {}).then(() => this.underWay.delete(end));
    this.underWay.add(end);
    return run;
  }

  alone<T>(task: () => Promise<T>): Promise<T> {
    const run = Promise.all([this.lastAlone, ...this.underWay]).then(task);
    this.lastAlone = run.catch(() => {});
    return run;
  }
}
