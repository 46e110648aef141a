import { Log } from "../../utils/logger.ts";
import type { LogEntry } from "../responseAction.ts";
import { messageLine } from "../systemLogMessage.ts";

/** The time from the end of one flush to the start of the next. */
const CONSOLIDATION_PERIOD_MS = 3000;

/** The most entries that one flush takes. */
const CONSOLIDATION_BATCH_LIMIT = 1000;

/** So many entries may wait for a database that is down; then the oldest go. */
const LIMIT = 100_000;

/** Messages can quote what somebody has sent. A page of megabytes would keep the journal from being read. */
const LONGEST_MESSAGE = 10_000;

export type TimedEntry = LogEntry & { time: number };

export const log = new Log("SYSTEM_LOG_CLASS", process.env.SYSTEM_LOG_CLASS_LOG_LEVEL);

/** Entries on their way to the disk, in the order in which they came. One stays until it is dealt with. */
export class LogQueue {
  private entries: TimedEntry[] = [];
  private dropped = 0;
  private lastFlush = Promise.resolve();
  private timer = this.flushLater();
  private isStopped = false;

  /** `write` answers the entries that are dealt with; the others are offered again. */
  constructor(private readonly write: (entries: TimedEntry[]) => Promise<readonly TimedEntry[]>) {}

  add(entry: LogEntry | null): void {
    if (!entry) {
      log.error(messageLine("SYSTEM_LOG_PUSH_ERROR"));
      return;
    }
    entry.time ??= Date.now();
    entry.message = entry.message.slice(0, LONGEST_MESSAGE);
    this.entries.push(entry as TimedEntry);
    // Dropping them one by one would move the whole list each time.
    if (this.entries.length > LIMIT * 1.1) this.shorten();
  }

  /** Never fails, and never runs beside another flush of this queue: that one would write the same entries. */
  flush(): Promise<void> {
    this.lastFlush = this.lastFlush.then(() => this.writeFirst());
    return this.lastFlush;
  }

  /** Writes out what waits, as long as that gets on. */
  async stop(): Promise<void> {
    this.isStopped = true;
    clearTimeout(this.timer);
    for (let left = Number.POSITIVE_INFINITY; this.entries.length < left; ) {
      left = this.entries.length;
      await this.flush();
    }
  }

  private flushLater(): NodeJS.Timeout {
    return setTimeout(async () => {
      await this.flush();
      if (!this.isStopped) this.timer = this.flushLater();
    }, CONSOLIDATION_PERIOD_MS);
  }

  private async writeFirst(): Promise<void> {
    this.shorten();
    if (this.dropped > 0)
      log.warn(`${messageLine("SYSTEM_LOG_PUSH_DB_ERROR")} STATUS: [${this.dropped} entries are lost]`);
    this.dropped = 0;
    if (this.entries.length === 0) return;
    try {
      const done = new Set(await this.write(this.entries.slice(0, CONSOLIDATION_BATCH_LIMIT)));
      this.entries = this.entries.filter((entry) => !done.has(entry));
    } catch (error) {
      log.warn((error as Error).message);
    }
  }

  private shorten(): void {
    const excess = this.entries.length - LIMIT;
    if (excess <= 0) return;
    this.entries.splice(0, excess);
    this.dropped += excess;
  }
}
