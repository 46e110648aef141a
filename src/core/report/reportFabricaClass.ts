import type { Models } from "../../models/registry.ts";
import { type BasicResponse, unwrap } from "../../utils/response.ts";
import { REPORT_TYPE } from "./generalType.ts";
import { MovementWrapperClass } from "./movement/movementWrapperClass.ts";
import { MovementClass, type MovementParams } from "./movementClass.ts";
import type { ReportLanguage } from "./reportLanguage.ts";
import { TimesheetWrapperClass } from "./timesheet/timesheetWrapperClass.ts";
import { TimesheetClass, type TimesheetParams } from "./timesheetClass.ts";
import { TrafficWrapperClass } from "./traffic/trafficWrapperClass.ts";
import { Traffic, type TrafficParams } from "./trafficClass.ts";

export type ReportRequest =
  | { type: typeof REPORT_TYPE.TIMESHEET; prms: TimesheetParams }
  | { type: typeof REPORT_TYPE.MOVEMENT; prms: MovementParams }
  | { type: typeof REPORT_TYPE.TRAFFIC; prms: TrafficParams };

/** The forms in which a report leaves the server. */
export interface ReportForms {
  /** Answers what the screen shows. */
  toGeneralFormat(): BasicResponse | Promise<BasicResponse>;
  /** Writes a workbook, and answers its path below the data directory. It throws when nobody wants it any more. */
  toExcel(language: ReportLanguage, signal?: AbortSignal): Promise<string>;
}

/** Makes the report that is asked for. */
export class ReportFabricaClass {
  constructor(private readonly models: Models) {}

  /** It throws the result of a report that fails. */
  async initFlowFunc({ type, prms }: ReportRequest): Promise<ReportForms> {
    const { models } = this;
    switch (type) {
      case REPORT_TYPE.TIMESHEET:
        return new TimesheetWrapperClass(unwrap(await new TimesheetClass(models).make(prms)));
      case REPORT_TYPE.MOVEMENT:
        return new MovementWrapperClass(models, unwrap(await new MovementClass(models).make(prms)));
      case REPORT_TYPE.TRAFFIC:
        return new TrafficWrapperClass(unwrap(await new Traffic(models).make(prms)));
    }
  }
}
