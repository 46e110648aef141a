import { type BasicResponse, failure, ok } from "../../utils/response.ts";

type ProcessStatus = "IDLE" | "IN_PROGRESS" | "DONE" | "ERROR";

/** How far the latest copy of the database has got, as the browser sees it. */
export class BackupProccessClass {
  /** The name of the copy's file. */
  name?: string;
  /** The size of the database in bytes. */
  totalPages = 0;
  /** The bytes that are copied, whatever the name says. */
  remainingPages = 0;
  status: ProcessStatus = "IDLE";
  error: BasicResponse | null = null;
  startTime = 0;
  endTime = 0;
  /** Shown, and no more: nothing pauses a copy. */
  paused = false;

  start(name: string): void {
    Object.assign(this, { name, totalPages: 0, remainingPages: 0, error: null, endTime: 0 });
    this.startTime = Date.now();
    this.status = "IN_PROGRESS";
  }

  update(copied: number, total: number): void {
    this.totalPages = total;
    this.remainingPages = copied;
  }

  end(failed: BasicResponse | null): void {
    this.status = failed ? "ERROR" : "DONE";
    this.error = failed;
    this.endTime = Date.now();
  }

  pause(paused: boolean | undefined): BasicResponse<boolean> {
    if (paused === undefined) return failure("ERROR_INVALID_DATA", "Pause is 'null'");
    if (paused === this.paused) return failure("ERROR_INVALID_DATA", `Pause state already '${paused}'`);
    this.paused = paused;
    return ok(`Pause switch state '${paused}'`, paused);
  }
}
