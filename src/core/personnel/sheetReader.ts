import { parse } from "csv-parse/sync";
import type { CellValue } from "exceljs";

/** What a cell shows. An empty one shows an empty text. */
export type Shown = string | Date;

export type Row = readonly Shown[];

/** The columns that tell people apart: department, position and the three names. */
const SIGNATURE = 5;

/** The people of a sheet, each with the rows that stand together and agree about the person. */
export async function parseDataXLSXandCSVtoJSON(
  ...sheet: [workbook: Uint8Array, format: "xlsx"] | [text: string, format: "csv", separator?: string]
): Promise<Row[][]> {
  const rows = sheet[1] === "xlsx" ? await rowsOfWorkbook(sheet[0]) : rowsOfText(sheet[0], sheet[2]);
  const workers: Row[][] = [];
  for (const row of rows.filter((row) => row.some((cell) => cell !== ""))) {
    const worker = workers.at(-1);
    if (worker && comapareByNameSignature(worker[0], row)) worker.push(row);
    else workers.push([row]);
  }
  return workers;
}

export function comapareByNameSignature(first: Row | undefined, second: Row | undefined): boolean {
  const signature = (row: Row) => JSON.stringify(row.slice(0, SIGNATURE));
  return first !== undefined && second !== undefined && signature(first) === signature(second);
}

/* Without the row of titles. */

function rowsOfText(text: string, delimiter = ","): Row[] {
  const ends = { record_delimiter: ["\r\n", "\n", "\r"] };
  const options = { delimiter, ...ends, relax_column_count: true, relax_quotes: true, cast: withoutSign };
  return parse(text, options).slice(1);
}

/** An apostrophe keeps spreadsheet programs from running a text that begins like a formula. */
function withoutSign(cell: string): string {
  return cell.replace(/^'(?=[=+\-@\t\r\uFF1D\uFF0B\uFF0D\uFF20])/, "");
}

async function rowsOfWorkbook(file: Uint8Array): Promise<Row[]> {
  // Other files needn't wait until the largest of the libraries is there.
  const { default: ExcelJS } = await import("exceljs");
  const { worksheets } = await new ExcelJS.Workbook().xlsx.load(file as never);
  const rows: Row[] = [];
  worksheets[0]?.eachRow(({ values }, number) => {
    // There is no column 0.
    if (number > 1) rows.push(Array.from(values as CellValue[], shown).slice(1));
  });
  return rows;
}

function shown(value: CellValue): Shown {
  if (value === null || value === undefined) return "";
  if (value instanceof Date) return value;
  if (typeof value !== "object") return String(value);
  if ("richText" in value) return value.richText.map(({ text }) => text).join("");
  if ("hyperlink" in value) return shown(value.text);
  return "result" in value ? shown(value.result) : "";
}
