import { type BasicResponse, failure, ok } from "../../utils/response.ts";

export type ProcessStatus = "IDLE" | "IN_PROGRESS" | "DONE" | "ERROR";

/** How far one stage of a write of all cards has got. */
export class ControllerSyncProccess {
  progress = 0;
  status: ProcessStatus = "IDLE";
  /** The first that was raised, or the one that ended the stage. */
  error: BasicResponse | null = null;
  startTime = 0;
  endTime = 0;

  constructor(
    readonly name: string,
    public total = 0,
  ) {}

  reset(): BasicResponse {
    Object.assign(this, new ControllerSyncProccess(this.name));
    return ok("reset");
  }

  start(total: number): BasicResponse {
    this.total = total;
    this.startTime = Date.now();
    this.status = "IN_PROGRESS";
    return ok("start");
  }

  /** Tells of a failure after which the stage goes on. */
  riseError(error: BasicResponse): BasicResponse {
    this.error ??= error;
    return ok("Error raised");
  }

  update(increment: number): BasicResponse {
    if (!(increment <= this.total)) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data.");
    this.progress += increment;
    return ok("Updated");
  }

  end(error: BasicResponse | null = null): BasicResponse {
    this.error = error ?? this.error;
    this.status = this.error ? "ERROR" : "DONE";
    this.endTime = Date.now();
    return ok("end");
  }
}

/** The stages in their order. */
export function newStages() {
  return {
    schedule: new ControllerSyncProccess("schedule"),
    preparation: new ControllerSyncProccess("preparation", 1),
    clear: new ControllerSyncProccess("clear"),
    write: new ControllerSyncProccess("write"),
  };
}

/** What the pages show of the last write of all cards. */
export interface ControllerProcess {
  syncIdentifiers: {
    status: ProcessStatus;
    /** What has ended the whole write. */
    error: BasicResponse | null;
    map: ControllerSyncProccess[];
  };
}
