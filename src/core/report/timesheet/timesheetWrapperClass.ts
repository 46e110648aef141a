import { type BasicResponse, failure, ok } from "../../../utils/response.ts";
import type { ReportForms } from "../reportFabricaClass.ts";
import type { Timesheet, TimesheetReport } from "../timesheetClass.ts";

export class TimesheetWrapperClass implements ReportForms {
  constructor(private readonly timesheet: Timesheet) {}

  toGeneralFormat(): BasicResponse<TimesheetReport> {
    const { report } = this.timesheet;
    if (!report.employees) return failure("ERROR_NOT_FOUND", "Empty employees list");
    return ok("Generate finally batch done successfully", report);
  }
}
