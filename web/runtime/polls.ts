import { pause } from "./connection.ts";
import { LatestAnswer } from "./latest.ts";
import { QueryAjax, type RequestParameters, type RequestResult } from "./requests.ts";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

const LIST_TIMEOUT_MS = 30_000;

/** Asks until something can be taken out of an answer. Only the first failure is told. */
export async function askUntil<T, Taken>(
  { isPoll, ...request }: RequestParameters,
  take: (result: RequestResult<T>) => Taken | null | undefined,
): Promise<Taken> {
  for (let wait = FIRST_PAUSE_MS; ; wait = Math.min(wait * 2, LONGEST_PAUSE_MS)) {
    const taken = take(await QueryAjax<T>({ ...request, isPoll: isPoll || wait > FIRST_PAUSE_MS }));
    if (taken) return taken;
    await pause(wait);
  }
}

/** Asks for what a page can't do without, until an answer has data, be it a refusal. No failure is told. */
export function askUntilAnswered<T>(url: string): Promise<T> {
  return askUntil<T, T>({ url, method: "GET", isPoll: true }, ({ reply }) => reply?.data);
}

/** Asks for what a form can't do without, until a success has data. An empty list has none. */
export function askUntilOk<T>(
  url: string,
  { nothing, defaultMessage }: { nothing?: T; defaultMessage?: string } = {},
): Promise<T> {
  return askUntil<T, T>({ url, method: "GET", defaultMessage }, ({ ok, reply }) =>
    ok ? (reply.data ?? nothing) : undefined,
  );
}

/** What there is to choose from. After a refusal, and once nobody wants it any more, that is nothing. */
export function loadChoices<T>(url: string, nothing: T, isWanted = () => true): Promise<T> {
  return askUntil<T, T>({ url, method: "GET", timeout: LIST_TIMEOUT_MS }, ({ ok, reply }) =>
    reply || !isWanted() ? (ok && reply.data) || nothing : undefined,
  );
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
      const isWell = await this.ask().catch((error) => {
        reportError(error);
        return false;
      });
      failures = isWell ? 0 : failures + 1;
    }
  }

  stop(): void {
    this.#runs.end();
  }
}
