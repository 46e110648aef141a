import { pause } from "./connection.ts";
import { LatestAnswer } from "./latest.ts";
import { QueryAjax, type RequestParameters } from "./requests.ts";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

/** For what a page can't do without: the data of the first answer that has any. */
export async function askUntilAnswered<T>(request: RequestParameters): Promise<T> {
  for (let wait = FIRST_PAUSE_MS; ; wait = Math.min(wait * 2, LONGEST_PAUSE_MS)) {
    const { reply } = await QueryAjax<T>({ ...request, isPoll: true });
    if (reply?.data) return reply.data;
    await pause(wait);
  }
}

/**
 * Asks again and again, with a pause after each answer. The pauses grow while it fails, and it waits for a lost
 * connection. It never gives up.
 */
export class Poll {
  readonly #runs = new LatestAnswer();

  constructor(
    /** Whether it went well. */
    private readonly ask: () => Promise<boolean>,
    private readonly pauseMs: () => number,
  ) {}

  /** Asks for the first time after a pause. */
  async start(): Promise<void> {
    const isWanted = this.#runs.open();
    let failures = 0;
    for (;;) {
      const usual = this.pauseMs();
      await pause(Math.min(usual * 2 ** failures, Math.max(usual, LONGEST_PAUSE_MS)));
      if (!isWanted()) return;
      failures = (await this.ask()) ? 0 : failures + 1;
    }
  }

  stop(): void {
    this.#runs.end();
  }
}
