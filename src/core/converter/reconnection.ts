const DEF_CONVERTER_RECONNECT_INTERVAL = 30_000;
const DEF_RECONNECT_ERROR_FAST_RETRY_QTY = 3;
const DEF_RECONNECT_ERROR_FAST_RETRY_MS = 1000;
const DEF_EXCHANGE_ERROR_FAST_RETRY_QTY = 3;

/** When a converter's line is opened again. The first few attempts after a failure come quickly. */
export class Reconnection {
  /** When the last attempt began; 0 makes the next one due at once. */
  lastReconnectTimeStamp = 0;
  /** How many attempts, and how many exchanges, have failed in a row. */
  reconnectErrorCount = 0;
  exchangeErrorCount = 0;
  /** The device itself is gone. Whoever sees it again calls `retryNow`. */
  awaitingDevice = false;
  /** There is a fire, and the doors behind the line may still be locked. */
  isPressing = false;
  /** The line has just been lost, and the first attempt to open it again hasn't begun. */
  private isLost = false;
  /** The device starts anew. It can be there again at any moment of that time. */
  private start = { begin: 0, ms: 0 };

  get isQuick(): boolean {
    const { reconnectErrorCount, start } = this;
    if (this.isPressing || Math.abs(Date.now() - start.begin) < start.ms) return true;
    return reconnectErrorCount > 0 && reconnectErrorCount <= DEF_RECONNECT_ERROR_FAST_RETRY_QTY;
  }

  /** Also after the server's clock was set back. */
  get isDue(): boolean {
    const pause =
      this.isQuick || this.isLost ? DEF_RECONNECT_ERROR_FAST_RETRY_MS : DEF_CONVERTER_RECONNECT_INTERVAL;
    return Math.abs(Date.now() - this.lastReconnectTimeStamp) > pause;
  }

  /** Before the attempt, so that no second one starts beside it. */
  begin(): void {
    this.lastReconnectTimeStamp = Date.now();
    this.isLost = false;
  }

  succeed(): void {
    this.reconnectErrorCount = 0;
    this.awaitingDevice = false;
  }

  /** A line on which the converter has answered comes back soon, most of the time. */
  lose(): void {
    if (this.isDue) return;
    this.lastReconnectTimeStamp = Date.now();
    this.isLost = true;
  }

  fail(isDeviceGone: boolean): void {
    this.awaitingDevice = isDeviceGone;
    this.reconnectErrorCount = isDeviceGone ? 0 : this.reconnectErrorCount + 1;
  }

  retryNow(): void {
    this.succeed();
    this.lastReconnectTimeStamp = 0;
  }

  awaitStart(ms: number): void {
    this.start = { begin: Date.now(), ms };
    this.retryNow();
  }

  /** An exchange failed and the line was closed for it. */
  failExchange(): void {
    this.exchangeErrorCount++;
    const isPatient = this.exchangeErrorCount > DEF_EXCHANGE_ERROR_FAST_RETRY_QTY;
    this.lastReconnectTimeStamp = isPatient ? Date.now() : 0;
  }
}
