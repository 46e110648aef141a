import { once } from "node:events";
import type { Writable } from "node:stream";
import ExcelJS from "exceljs";
import { unhurried } from "./unhurried.ts";

/** Null and undefined leave the cell empty. */
export type Cell = string | number | boolean | Date | null | undefined;

export interface Sheet {
  name: string;
  /** The width counts characters. In a styled workbook long cells can take several lines. */
  columns: { title: string; width: number; wraps?: boolean }[];
  /** The cells in the order of the columns. */
  rows: Iterable<Cell[]> | AsyncIterable<Cell[]>;
}

interface WorkbookProperties {
  creator: string;
  lastModifiedBy?: string;
  created?: Date;
  modified?: Date;
  lastPrinted?: Date;
  /** Titles are bold, stay in view and filter the rows. Such a workbook takes twice as long. */
  isStyled?: boolean;
}

/** The row of titles is one of them. */
const ROWS_OF_A_SHEET = 1_048_576;

/** Rows after which the compression catches up: so many take a few megabytes. */
const ROWS_AHEAD = 500;

interface Progress {
  rowsOfASheet?: number;
  /** Ends the work when nobody wants it any more. */
  signal?: AbortSignal;
}

/**
 * Writes a workbook and ends the stream. Rows are written as they come, with pauses in between, and none of them is kept.
 * Rows that don't fit on a sheet go on in another.
 */
export async function writeWorkbook(
  output: Writable,
  { isStyled = false, ...properties }: WorkbookProperties,
  sheets: Iterable<Sheet>,
  progress: Progress = {},
): Promise<void> {
  // The library listens for errors only at the end. Until then a full disk would end the server.
  const failed = once(output, "error").then(([error]) => Promise.reject(error));
  const workbook = new ExcelJS.stream.xlsx.WorkbookWriter({ stream: output, useStyles: isStyled });
  Object.assign(workbook, properties);
  const write = async () => {
    for (const sheet of sheets) await writeSheet(workbook, sheet, isStyled, progress);
    await workbook.commit();
  };
  try {
    await Promise.race([failed, write()]);
  } catch (error) {
    // The file behind the stream can't be closed while somebody still writes.
    output.destroy();
    throw error;
  }
}

type Workbook = ExcelJS.stream.xlsx.WorkbookWriter;

async function writeSheet(
  workbook: Workbook,
  { name, columns, rows }: Sheet,
  isStyled: boolean,
  { rowsOfASheet = ROWS_OF_A_SHEET, signal }: Progress,
): Promise<void> {
  let sheet = addSheet(workbook, name, columns, isStyled);
  let part = 1;
  let length = 1;
  for await (const cells of unhurried(rows, signal)) {
    if (length === rowsOfASheet) {
      sheet.commit();
      sheet = addSheet(workbook, `${name} (${++part})`, columns, isStyled);
      length = 1;
    }
    sheet.addRow(cells).commit();
    length++;
    if (length % ROWS_AHEAD === 0) await compressed(sheet);
  }
  sheet.commit();
}

/** An empty sheet with its row of titles. */
function addSheet(
  workbook: Workbook,
  name: string,
  columns: Sheet["columns"],
  isStyled: boolean,
): ExcelJS.Worksheet {
  const sheet = workbook.addWorksheet(name, isStyled ? { views: [{ state: "frozen", ySplit: 1 }] } : {});
  sheet.columns = columns.map(({ title, width, wraps }) => ({
    header: title,
    width,
    style: wraps ? { alignment: { wrapText: true, vertical: "top" } } : {},
  }));
  if (isStyled) {
    sheet.getRow(1).font = { bold: true };
    sheet.autoFilter = { from: { row: 1, column: 1 }, to: { row: 1, column: columns.length } };
  }
  return sheet;
}

/**
 * Waits until all rows so far have left the memory. The library takes them as fast as they come, and tells nobody how many
 * wait for the compression; but a write that adds nothing ends after those before it.
 */
function compressed(sheet: ExcelJS.Worksheet): Promise<void> {
  const { stream } = sheet as unknown as { stream: { pipes: Writable[] } };
  const [entry] = stream.pipes;
  return new Promise((done) => (entry ? entry.write("", () => done()) : done()));
}
