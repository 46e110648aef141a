import { readFileSync } from "node:fs";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { ReportLanguage } from "../../core/report/reportLanguage.ts";
import type { SyncLogRecord } from "../../models/controllerSyncLog.ts";
import { sheetName, syncLogWorkbook } from "./syncLogExport.ts";

const english = new ReportLanguage(new Map([["en", JSON.parse(readFileSync("lang/en.json", "utf8"))]]), "en");

const stage = (progress: number, total: number, error: string | null = null) => ({ progress, total, error });

test("the history as a workbook tells what each row has to tell", async () => {
  const common = { id: 1, controllerId: 1, controllerSerial: "4682", controllerName: "Gate", user: "root" };
  const time = new Date(2024, 2, 5, 14, 7, 9).getTime();
  const row = (action: string, details: unknown, mode = "MANUAL") => ({
    ...common,
    time,
    mode,
    action,
    details,
  });
  const stages = {
    schedule: stage(3, 3),
    preparation: stage(1, 1),
    clear: stage(0, 0),
    write: stage(10, 10),
  };
  const skipped = { preparation: stage(1, 1, "HAVE_NOT_FLAGS"), clear: stage(0, 0, "SKIP_ERROR") };
  const rows: SyncLogRecord[] = [
    row("SUCCESS", stages),
    row("ERROR", { ...skipped, error: "gone" }),
    row("SMART", { written: 2, deleted: 1, failed: 0 }, "AUTO"),
    row("DEFERRED", { status: "OFFLINE", schedule: stage(1, 1) }),
    { ...row("NEW", "no JSON", "ODD"), controllerName: null },
  ];
  const bytes = await syncLogWorkbook(rows, english);
  const { worksheets } = await new ExcelJS.Workbook().xlsx.load(bytes as never);
  const [sheet] = worksheets as [ExcelJS.Worksheet];
  const cells = sheet.getSheetValues().slice(1) as unknown[][];
  const shown = cells.map((values) => Array.from({ length: 13 }, (_, column) => values[column + 1] ?? ""));
  const [titles, ...lines] = shown;
  expect(sheet.name).toBe("Synchronization history");
  expect(titles?.slice(5, 8)).toEqual(["Event", "Cards to write", "Written"]);
  const start = ["05.03.2024 14:07:09", "Gate", "4682"];
  const noFigures = ["", "", "", "", ""];
  expect(lines).toEqual([
    [...start, "Manual", "root", "Done", ...noFigures, "Schedule: 3/3; Preparation: 1/1; Writing: 10/10", ""],
    [
      ...start,
      "Manual",
      "root",
      "Error",
      ...noFigures,
      "Preparation: 1/1",
      "Preparation: HAVE_NOT_FLAGS; gone",
    ],
    [...start, "Automatic", "system", "Changed cards written", "", 2, 1, 0, "", "", ""],
    [...start, "Manual", "root", "Put off: no connection", "", "", "", "", "OFFLINE", "", ""],
    [start[0], "", "4682", "ODD", "root", "NEW", "", "", "", "", "", "", ""],
  ]);
  expect(sheet.views).toMatchObject([{ state: "frozen", ySplit: 1 }]);
  expect(sheet.autoFilter).toBe("A1:M1");
  expect(sheet.getCell("A1").font?.bold).toBe(true);
  expect(sheet.getCell("M2").alignment).toMatchObject({ wrapText: true, vertical: "top" });
});

test.each([
  ["Sync: all/2024", "Sync  all 2024"],
  ["x".repeat(40), "x".repeat(31)],
  [" [*] ", "SYNC_LOG"],
])("a sheet for %j is called %j", (title, name) => {
  expect(sheetName(title)).toBe(name);
});
