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
  /** For the screen. */
  toGeneralFormat(): BasicResponse | Promise<BasicResponse>;
  /** As a workbook. Answers its path below the data directory. It throws when nobody wants it any more. */
  toExcel(language: ReportLanguage, signal?: AbortSignal): Promise<string>;
}

/** Makes the report that is asked for. */
export class ReportFabricaClass {
  /** It throws the result of a report that fails. */
  async initFlowFunc({ type, prms }: ReportRequest): Promise<ReportForms> {
    switch (type) {
      case REPORT_TYPE.TIMESHEET:
        return new TimesheetWrapperClass(unwrap(await new TimesheetClass().make(prms)));
      case REPORT_TYPE.MOVEMENT:
        return new MovementWrapperClass(unwrap(await new MovementClass().make(prms)));
      case REPORT_TYPE.TRAFFIC:
        return new TrafficWrapperClass(unwrap(await new Traffic().make(prms)));
    }
  }
}
