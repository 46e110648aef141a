import { attempt, type BasicResponse, ok, unwrap } from "../../utils/response.ts";
import { ModuleLog } from "../moduleLog.ts";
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

const log = new ModuleLog("REPORT_FABRICA_CLASS");

/** The one entry to the reports. */
export class ReportFabricaClass {
  /** It throws the result of a report that fails. */
  async initFlowFunc(request: ReportRequest): Promise<ReportForms> {
    const made = await attempt(async () => ok("Report is ready", await computed(request)));
    log.outcome("INIT", made, "report");
    return unwrap(made);
  }
}

async function computed({ prms }: ReportRequest): Promise<ReportForms> {
  return new TimesheetWrapperClass(unwrap(await new TimesheetClass().make(prms)));
}
