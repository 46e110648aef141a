/*
 * Workbooks are written into a stream in memory and read back with ExcelJS, so the checks see what
 * a reader of the file would get. `written` does this for the tests about contents. The last two
 * tests call `writeWorkbook` themselves, because they need a stream that nobody reads at first and
 * one that can't be opened.
 */
import { randomBytes } from "node:crypto";
import { createWriteStream } from "node:fs";
import { PassThrough } from "node:stream";
import { buffer } from "node:stream/consumers";
import { setImmediate as nextRound } from "node:timers/promises";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { type Sheet, writeWorkbook } from "./workbook.ts";

const columns = [
  { title: "Name", width: 25 },
  { title: "Hours", width: 14 },
];

async function written(sheets: Sheet[], rowsOfASheet?: number) {
  const output = new PassThrough();
  // The bytes are collected while the workbook is written: without a reader the writer could wait
  // forever for room in the stream.
  const [bytes] = await Promise.all([
    buffer(output),
    writeWorkbook(output, { creator: "Somebody" }, sheets, { rowsOfASheet }),
  ]);
  const workbook = await new ExcelJS.Workbook().xlsx.load(bytes as never);
  expect(workbook.creator).toBe("Somebody");
  // ExcelJS counts rows and columns from 1, so index 0 is cut off at both levels.
  return workbook.worksheets.map((sheet) => [
    sheet.name,
    sheet
      .getSheetValues()
      .slice(1)
      .map((row) => (row as unknown[]).slice(1)),
  ]);
}

test("each sheet has its titles and rows, with empty cells where there is no value", async () => {
  const people = { name: "People", columns, rows: [["Anna", 8.5], [null, 0], ["<Boris> & Co"]] };
  expect(await written([people, { name: "Nobody", columns, rows: [] }])).toEqual([
    ["People", [["Name", "Hours"], ["Anna", 8.5], [undefined, 0], ["<Boris> & Co"]]],
    ["Nobody", [["Name", "Hours"]]],
  ]);
});

test("what doesn't fit on a sheet goes on in another", async () => {
  const rows = [1, 2, 3, 4, 5].map((hours) => ["Anna", hours]);
  // The titles count towards the three rows, so the 5 rows of data are split into 2, 2 and 1.
  const sheets = await written([{ name: "Long", columns, rows }], 3);
  expect(sheets.map(([name, cells]) => [name, (cells as unknown[][]).map(([, hours]) => hours)])).toEqual([
    ["Long", ["Hours", 1, 2]],
    ["Long (2)", ["Hours", 3, 4]],
    ["Long (3)", ["Hours", 5]],
  ]);
});

test("rows are taken no faster than the file takes them", async () => {
  const total = 20_000;
  let taken = 0;
  function* rows() {
    // The check that ends the loop also adds one, so `taken` gets to 20,001 only if the rows were
    // asked for to the end.
    while (taken++ < total) yield [randomBytes(100).toString("hex"), taken];
  }
  const output = new PassThrough();
  const written = writeWorkbook(output, { creator: "Somebody" }, [{ name: "Long", columns, rows: rows() }]);
  // Nobody reads the output yet. These rounds give the writer time to run ahead if nothing held it
  // back.
  for (let round = 0; round < 1000; round++) await nextRound();
  expect(taken).toBeLessThan(total);
  output.resume();
  await written;
  expect(taken).toBeGreaterThan(total);
});

test("a file that can't be written is told as a failure", async () => {
  const output = createWriteStream("/no/such/folder/file.xlsx");
  const sheet = { name: "A", columns, rows: [] };
  await expect(writeWorkbook(output, { creator: "Somebody" }, [sheet])).rejects.toThrow("ENOENT");
});
