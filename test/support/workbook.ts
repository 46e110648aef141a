import ExcelJS from "exceljs";

/** Each sheet of a downloaded workbook with its rows, the titles among them. */
export async function sheetsOf(file: unknown): Promise<Record<string, unknown[][]>> {
  const { worksheets } = await new ExcelJS.Workbook().xlsx.load(file as never);
  const rows = (sheet: ExcelJS.Worksheet) =>
    (sheet.getSheetValues() as unknown[][]).slice(1).map((row) => row.slice(1));
  return Object.fromEntries(worksheets.map((sheet) => [sheet.name, rows(sheet)]));
}
