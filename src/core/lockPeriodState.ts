/** A span of time in which somebody's cards open no door, if it's switched on. */
interface LockSpan {
  dateFrom: number;
  dateTo: number;
  status: boolean;
}

export type LockPeriodState = "ACTIVE" | "WAITING" | "COMPLETED" | "BLOCKED";

/** Where a period stands. The pages ask anew while they are open: time goes on without anybody storing it. */
export function lockPeriodState({ dateFrom, dateTo, status }: LockSpan, now = Date.now()): LockPeriodState {
  if (!status) return "BLOCKED";
  if (now > dateTo) return "COMPLETED";
  return now < dateFrom ? "WAITING" : "ACTIVE";
}
