/*
 * Hands out one finished traffic report in two forms: unchanged inside a response, or as a
 * workbook with a single sheet. The sheet holds just the zones in the report's result, so a report
 * made for one page gives a workbook of that page.
 */
import { type BasicResponse, ok } from "../../../utils/response.ts";
import type { Cell, Sheet } from "../../../utils/workbook.ts";
import type { ReportForms } from "../reportFabricaClass.ts";
import { writeReport } from "../reportFile.ts";
import type { ReportLanguage } from "../reportLanguage.ts";
import type { TrafficReport } from "../trafficClass.ts";

export class TrafficWrapperClass implements ReportForms {
  constructor(private readonly report: TrafficReport) {}

  toGeneralFormat(): BasicResponse<TrafficReport> {
    return ok("General format done successfully", this.report);
  }

  toExcel(language: ReportLanguage, signal?: AbortSignal): Promise<string> {
    return writeReport("traffic", [this.sheet(language)], signal);
  }

  private sheet(language: ReportLanguage): Sheet {
    const text = (key: string) => language.text(`reports.xlsx.traffic.${key}`);
    // The keys of the columns and the cells of each row must keep the same order, or figures end
    // up under the wrong title.
    return {
      name: text("title"),
      columns: ["entity", "inside", "outside", "button"].map((key) => ({ title: text(key), width: 25 })),
      rows: this.report.result.map(({ entity, inside, outside, button }): Cell[] => [
        `#${entity.id} ${entity.name}`,
        inside,
        outside,
        button,
      ]),
    };
  }
}
