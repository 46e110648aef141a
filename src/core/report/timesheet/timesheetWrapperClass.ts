import { type BasicResponse, failure, ok } from "../../../utils/response.ts";
import { ScratchFile } from "../../../utils/scratchFile.ts";
import type { ReportForms } from "../reportFabricaClass.ts";
import { reportFolder, writeReport } from "../reportFile.ts";
import type { ReportLanguage } from "../reportLanguage.ts";
import type { Timesheet, TimesheetRow } from "../timesheetClass.ts";
import { timesheetSheets } from "./sheets.ts";

/** What the browser gets. */
export interface TimesheetReport {
  /** The keys of the days, the latest first. */
  calendar: number[];
  employees: TimesheetRow[];
  /** The number includes the people on other pages. */
  recordsTotal: number;
}

export class TimesheetWrapperClass implements ReportForms {
  constructor(private readonly timesheet: Timesheet) {}

  async toGeneralFormat(): Promise<BasicResponse<TimesheetReport>> {
    const { calendar, recordsTotal, parts } = this.timesheet;
    let employees: TimesheetRow[] | undefined;
    for await (const rows of parts) employees = [...(employees ?? []), ...rows];
    if (!employees) return failure("ERROR_NOT_FOUND", "Empty employees list");
    return ok("Generate finally batch done successfully", { calendar, employees, recordsTotal });
  }

  /** A workbook takes one sheet after another, and each part of the people has rows for all of them. */
  async toExcel(language: ReportLanguage, signal?: AbortSignal): Promise<string> {
    const scratch = await ScratchFile.open(reportFolder().path);
    try {
      const sheets = await timesheetSheets(this.timesheet, language, scratch, signal);
      return await writeReport("timesheet", sheets, signal);
    } finally {
      await scratch.close();
    }
  }
}
