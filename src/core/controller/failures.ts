import { timeDiff } from "../helpers.ts";

/** In milliseconds. A controller that hasn't failed for so long works again. */
const HELD = 300_000;

/**
 * What the system journal hears of a controller that fails again and again: each kind of failure once, and how many there
 * were when they are over. Told one by one, those of a noisy night would hide everything else.
 */
export class Failures {
  private readonly told = new Set<string>();
  /** Those since the last end. One lasts until the controller answers again. */
  private quantity = 0;
  private lastBegan = 0;
  private isAnswering = false;
  private isEndTold = false;

  /** Notes one, and answers whether it has to be told. */
  isNews(kind: string): boolean {
    if (this.isAnswering) {
      this.quantity++;
      this.lastBegan = Date.now();
    }
    this.isAnswering = false;
    this.isEndTold = false;
    const isNews = !this.told.has(kind);
    this.told.add(kind);
    return isNews;
  }

  /** Is asked with every answer of the controller. Tells how many failures are over, once for all of them. */
  takeEnded(): number | undefined {
    this.isAnswering = true;
    if (this.isEndTold || !timeDiff(Date.now(), this.lastBegan, HELD)) return undefined;
    const { quantity } = this;
    this.told.clear();
    this.quantity = 0;
    this.isEndTold = true;
    return quantity;
  }
}
