import { log } from "./log.ts";

const WITHOUT_CODE_LOG_INTERVAL_MS = 60_000;

/** Counts the events whose card couldn't be read. A controller can bring thousands, so they are told of together. */
export class CodelessEvents {
  private readonly counts = new Map<number, number>();
  private reportedAt = 0;

  add(controllerId: number): void {
    this.counts.set(controllerId, (this.counts.get(controllerId) ?? 0) + 1);
    if (Date.now() - this.reportedAt < WITHOUT_CODE_LOG_INTERVAL_MS) return;
    this.reportedAt = Date.now();
    const total = [...this.counts.values()].reduce((sum, count) => sum + count, 0);
    const list = Array.from(this.counts, ([id, count]) => `[${id}]: ${count}`).join(" ");
    log.console("EVENT_WITHOUT_CODE", "ACCESS_EVENT_WITHOUT_CODE", ` QTY: [${total}] CONTROLLERS: [${list}]`);
    this.counts.clear();
  }
}
