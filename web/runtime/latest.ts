/**
 * Drops answers that come too late. Each request takes a test with it, by which it sees whether its answer still counts.
 */
export class LatestAnswer {
  #last = 0;
  #oldest = 0;

  /** Opens a card, a dialog or an editor: only what this opening asks for counts, until the next or the end. */
  open(): () => boolean {
    const opening = ++this.#last;
    this.#oldest = opening;
    return () => opening >= this.#oldest;
  }

  end(): void {
    this.#oldest = ++this.#last;
  }

  /** Asks for a list once more: the answer counts unless that of a later request was taken before. */
  poll(): () => boolean {
    const request = ++this.#last;
    return () => {
      if (request < this.#oldest) return false;
      this.#oldest = request;
      return true;
    };
  }
}
