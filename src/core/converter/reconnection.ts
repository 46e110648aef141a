import { timeDiff } from "../helpers.ts";

const DEF_CONVERTER_RECONNECT_INTERVAL = 30_000;
const DEF_RECONNECT_ERROR_FAST_RETRY_MS = 1000;

/** In milliseconds. A converter that has lost its power, or a switch before it, is back by then, most of the time. */
const LONGEST_START = 300_000;

/** How many connections that lead to nobody are followed by a quick attempt. */
const DEF_EXCHANGE_ERROR_FAST_RETRY_QTY = 3;

/** In milliseconds. A converter that hangs up so soon may still hold the connection before. */
const HANG_UP = 1000;

/** When a converter's line is opened again. At first the attempts after a failure come quickly. */
export class Reconnection {
  /** When the last attempt began; 0 makes the next one due at once. */
  lastReconnectTimeStamp = 0;
  /** How many connections in a row have ended before the converter had answered. */
  exchangeErrorCount = 0;
  /** The device itself is gone. Whoever sees it again calls `retryNow`. */
  awaitingDevice = false;
  /** Doors behind the line have to hear of a fire, or of its end. */
  isPressing = false;
  /** When the first of the attempts failed that have failed in a row, or were hung up on at once. */
  private failingSince: number | undefined;
  /** The line has just been lost, and the first attempt to open it again hasn't begun. */
  private isLost = false;
  /** The device starts anew. It can be there again at any moment of that time. */
  private start = { begin: 0, ms: 0 };

  get isQuick(): boolean {
    const { exchangeErrorCount, failingSince = 0, start } = this;
    const isWithin = (ms: number, begin: number) => !timeDiff(Date.now(), begin, ms);
    return (
      this.isPressing ||
      isWithin(start.ms, start.begin) ||
      isWithin(LONGEST_START, failingSince) ||
      (exchangeErrorCount > 0 && exchangeErrorCount <= DEF_EXCHANGE_ERROR_FAST_RETRY_QTY)
    );
  }

  /** Also after the server's clock was set back. */
  get isDue(): boolean {
    const pause =
      this.isQuick || this.isLost ? DEF_RECONNECT_ERROR_FAST_RETRY_MS : DEF_CONVERTER_RECONNECT_INTERVAL;
    return timeDiff(Date.now(), this.lastReconnectTimeStamp, pause);
  }

  /** Before the attempt, so that no second one starts beside it. */
  begin(): void {
    this.lastReconnectTimeStamp = Date.now();
    this.isLost = false;
  }

  /** A connection has ended. One on which the converter has answered comes back soon, most of the time. */
  lose(hasAnswered: boolean): void {
    const isHungUp = !hasAnswered && !timeDiff(Date.now(), this.lastReconnectTimeStamp, HANG_UP);
    this.failingSince = isHungUp ? (this.failingSince ?? Date.now()) : undefined;
    this.exchangeErrorCount = hasAnswered ? 0 : this.exchangeErrorCount + 1;
    this.isLost = hasAnswered;
    this.awaitingDevice = false;
  }

  /** The line couldn't be opened. */
  fail(isDeviceGone: boolean): void {
    this.awaitingDevice = isDeviceGone;
    this.failingSince = isDeviceGone ? undefined : (this.failingSince ?? Date.now());
    this.exchangeErrorCount = 0;
  }

  retryNow(): void {
    this.awaitingDevice = false;
    this.failingSince = undefined;
    this.exchangeErrorCount = 0;
    this.lastReconnectTimeStamp = 0;
  }

  awaitStart(ms: number): void {
    this.start = { begin: Date.now(), ms };
    this.retryNow();
  }
}
