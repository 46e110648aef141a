import { type BasicResponse, unwrap } from "../../utils/response.ts";
import type { REPORT_TYPE } from "./generalType.ts";
import type { ReportLanguage } from "./reportLanguage.ts";
import { TimesheetWrapperClass } from "./timesheet/timesheetWrapperClass.ts";
import { TimesheetClass, type TimesheetParams } from "./timesheetClass.ts";

export type ReportRequest = { type: typeof REPORT_TYPE.TIMESHEET; prms: TimesheetParams };

/** The forms in which a report leaves the server. */
export interface ReportForms {
  /** For the screen. */
  toGeneralFormat(): BasicResponse;
  /** As a workbook. Answers its path below the data directory. */
  toExcel(language: ReportLanguage): Promise<string>;
}

/** Makes the report that is asked for. */
export class ReportFabricaClass {
  /** It throws the result of a report that fails. */
  async initFlowFunc({ prms }: ReportRequest): Promise<ReportForms> {
    return new TimesheetWrapperClass(unwrap(await new TimesheetClass().make(prms)));
  }
}
