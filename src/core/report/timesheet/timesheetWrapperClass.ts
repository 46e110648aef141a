import { type BasicResponse, failure, ok } from "../../../utils/response.ts";
import type { ReportForms } from "../reportFabricaClass.ts";
import { writeReport } from "../reportFile.ts";
import type { ReportLanguage } from "../reportLanguage.ts";
import type { Timesheet, TimesheetReport } from "../timesheetClass.ts";
import { timesheetSheets } from "./sheets.ts";

export class TimesheetWrapperClass implements ReportForms {
  constructor(private readonly timesheet: Timesheet) {}

  toGeneralFormat(): BasicResponse<TimesheetReport> {
    const { report } = this.timesheet;
    if (!report.employees) return failure("ERROR_NOT_FOUND", "Empty employees list");
    return ok("Generate finally batch done successfully", report);
  }

  toExcel(language: ReportLanguage): Promise<string> {
    return writeReport("timesheet", timesheetSheets(this.timesheet, language));
  }
}
