import { parse } from "csv-parse/sync";
import type { CellValue } from "exceljs";
import { withoutDots } from "../../utils/withoutDots.ts";

/** What a cell shows. An empty one shows an empty text. */
export type Shown = string | Date;

export interface Row {
  /** Rows are counted as spreadsheet programs do it. */
  number: number;
  cells: readonly Shown[];
}

export interface ReadSheet {
  /** The first row. */
  titles: readonly string[];
  /** The people, each with the rows that stand together and agree about the person. */
  workers: Row[][];
}

/** The columns that tell people apart: department, position and the three names. */
const SIGNATURE = 5;

export async function parseDataXLSXandCSVtoJSON(
  ...sheet: [workbook: Uint8Array, format: "xlsx"] | [text: string, format: "csv", separator?: string]
): Promise<ReadSheet> {
  const rows = sheet[1] === "xlsx" ? await rowsOfWorkbook(sheet[0]) : rowsOfText(sheet[0], sheet[2]);
  const titles = rows[0]?.number === 1 ? (rows.shift()?.cells.map(String) ?? []) : [];
  const workers: Row[][] = [];
  for (const row of rows.filter(({ cells }) => cells.some((cell) => cell !== ""))) {
    const worker = workers.at(-1);
    if (worker && comapareByNameSignature(worker[0], row)) worker.push(row);
    else workers.push([row]);
  }
  return { titles, workers };
}

/** These columns, unless they are empty: nobody gets them, and the report of the import says so. */
export function leftOutOf({ titles, workers }: ReadSheet, columns: readonly number[]) {
  const isFilled = (column: number) => workers.flat().some(({ cells }) => cells[column]);
  return columns.filter(isFilled).map((column) => ({ columnLeftOut: titles[column] || String(column + 1) }));
}

export function comapareByNameSignature(first: Row | undefined, second: Row | undefined): boolean {
  const signature = ({ cells }: Row) => withoutDots(JSON.stringify(cells.slice(0, SIGNATURE)));
  return first !== undefined && second !== undefined && signature(first) === signature(second);
}

/** Reads the titles alone, to find out what separates the columns. */
export function titlesOfText(text: string, delimiter: string): string[] {
  return parse(text, { ...csv, delimiter, to: 1 })[0] ?? [];
}

const csv = { record_delimiter: ["\r\n", "\n", "\r"], relax_column_count: true, relax_quotes: true };

function rowsOfText(text: string, delimiter = ","): Row[] {
  const rows: string[][] = parse(text, { ...csv, delimiter, cast: withoutSign });
  return rows.map((cells, index) => ({ number: index + 1, cells }));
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
    rows.push({ number, cells: Array.from(values as CellValue[], shown).slice(1) });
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
