/*
 * Turns one journal query into the two forms of a movement report. The screen form waits for a
 * page and wraps it in a response, while the workbook form hands the rows over as a stream that is
 * read during the writing.
 */
import type { AccessJournalRow, JournalQuery } from "../../../models/accessGateWay.ts";
import type { FoundPage } from "../../../models/database/table.ts";
import type { Models } from "../../../models/registry.ts";
import { attempt, type BasicResponse, found, ok } from "../../../utils/response.ts";
import type { ReportForms } from "../reportFabricaClass.ts";
import { writeReport } from "../reportFile.ts";
import type { ReportLanguage } from "../reportLanguage.ts";
import { movementSheet } from "./sheet.ts";

/** Each form reads what it shows: a screen one page, a workbook everything while it is being written. */
export class MovementWrapperClass implements ReportForms {
  constructor(
    private readonly models: Models,
    private readonly query: JournalQuery,
  ) {}

  /**
   * When no page is found, an empty one with zero totals stands in, so the screen gets the same
   * shape.
   */
  toGeneralFormat(): Promise<BasicResponse<FoundPage<AccessJournalRow>>> {
    return attempt(async () => {
      const page = found(await this.models.AccessGateWayEvent.events(this.query, true));
      return ok(
        "General format done successfully",
        page ?? { recordsTotal: 0, recordsFiltered: 0, data: [] },
      );
    });
  }

  /**
   * Only the conditions of the query are used: its offset and limit would cut the workbook down to
   * the page on the screen.
   */
  toExcel(language: ReportLanguage, signal?: AbortSignal): Promise<string> {
    const rows = this.models.AccessGateWayEvent.journal(this.query.where ?? {});
    return writeReport("movements", [movementSheet(rows, language)], signal);
  }
}
