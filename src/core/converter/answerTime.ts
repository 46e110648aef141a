/** In milliseconds. The server itself can be busy for so long. */
const LEEWAY = 100;

/** How long answers take on a line. It follows the line, and forgets single late ones soon. */
export class AnswerTime {
  private usual = 100;

  learn(ms: number): void {
    this.usual += (ms - this.usual) / 8;
  }

  /** After so many milliseconds an answer has most likely been lost. */
  get limit(): number {
    return Math.ceil(LEEWAY + 3 * this.usual);
  }
}
