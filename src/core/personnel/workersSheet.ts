import type { DetailedEmployee } from "../../models/employee.ts";
import type { Cell, Sheet } from "../../utils/workbook.ts";
import { cardCell, cardNumber } from "./cardCell.ts";
import { type BadCell, type FileFault, LONGEST_LIST } from "./fileFault.ts";
import {
  leftOutOf,
  parseDataXLSXandCSVtoJSON,
  type ReadSheet,
  type Row,
  type Shown,
  titlesOfText,
} from "./sheetReader.ts";
import { type FileRecord, newCard, type WorkerRecord } from "./workerRecord.ts";

/* The workers sheet: a row for each card of somebody, or one without a card. */

const titles = {
  department: "Department",
  position: "Position",
  lastName: "Last name",
  firstName: "First name",
  middleName: "Middle name",
  birthday: "Birthday",
  comment: "Comment",
  card: "Card",
  createdAt: "Add",
  description: "Description",
  sex: "Sex",
  personalNumber: "Personal number",
  state: "State",
  imgDist: "Img",
  isGuest: "Is Guest",
};

const names = Object.keys(titles) as (keyof typeof titles)[];

export function workersSheet(people: AsyncIterable<DetailedEmployee>): Sheet {
  const columns = Object.values(titles).map((title) => ({ title, width: 45 }));
  return { name: "Export from Vemo", columns, rows: rowsOf(people) };
}

async function* rowsOf(people: AsyncIterable<DetailedEmployee>): AsyncGenerator<Cell[]> {
  for await (const person of people) {
    const [lastName, firstName, middleName] = person.fullName.split(" ");
    const department = person.departmentsInfo.map(({ name }) => name).join();
    const birthday = dateOf(person.birthday);
    const cards = person.identifiers.map(({ number }) => cardCell(number));
    for (const card of cards.length > 0 ? cards : [null]) {
      const row = { ...person, department, lastName, firstName, middleName, birthday, card };
      yield names.map((name) => row[name]);
    }
  }
}

function dateOf(time: number | null): Date | null {
  const date = new Date(time ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? null : date;
}

const ourTitles = Object.values(titles);

/** German and Russian spreadsheet programs write semicolons between the columns. */
const separators = [",", ";"];

/** The people of our own sheet. Their departments stay behind. */
export async function workersOfSheet(text: string): Promise<FileRecord[] | FileFault> {
  const separator = separators.find((separator) => isOurs(titlesOfText(text, separator)));
  if (!separator) return { titles: ourTitles };
  const sheet = await parseDataXLSXandCSVtoJSON(text, "csv", separator);
  return peopleOf(sheet, ["department"], (rows, person) => {
    const { position, comment, description, sex, personalNumber, state, imgDist, isGuest } = textsOf(rows[0]);
    return {
      ...person,
      position,
      comment,
      description,
      sex: Number(sex) || null,
      personalNumber,
      state: Number(state) || 1,
      imgDist,
      // The same programs translate it.
      isGuest: !/^(0|false|falsch|ложь)?$/i.test(isGuest),
    };
  });
}

/** The people of a workbook of Miravo, which has the first eight columns under titles of its own. */
export async function workersOfMiravoSheet(workbook: Uint8Array): Promise<FileRecord[] | FileFault> {
  const sheet = await parseDataXLSXandCSVtoJSON(workbook, "xlsx");
  return peopleOf(sheet, names.slice(names.indexOf("description")), (rows, person) => {
    const { department, position, comment } = textsOf(rows[0]);
    return {
      ...person,
      department: { name: department.trim(), accessTypeSource: "allow" },
      position: position.trim(),
      comment: comment.trim(),
      state: 1,
      isGuest: false,
    };
  });
}

/** The last columns may be missing. */
function isOurs(given: readonly string[]): boolean {
  const width = given.findLastIndex((title) => title.trim() !== "") + 1;
  const isSame = (title: string, column: number) =>
    title.trim().toLowerCase() === ourTitles[column]?.toLowerCase();
  return width > 0 && given.slice(0, width).every(isSame);
}

/** Whoever mends a sheet wants to know of all bad cells at once. */
function peopleOf(
  sheet: ReadSheet,
  leftOut: readonly (keyof typeof titles)[],
  recordOf: (rows: readonly Row[], person: WorkerRecord) => WorkerRecord,
): FileRecord[] | FileFault {
  const { titles: given, workers } = sheet;
  const bad: BadCell[] = [];
  /** Answers what is in a cell, unless it's empty. */
  const read = <Value>(
    row: Row | undefined,
    name: keyof typeof titles,
    interpret: (cell: Shown) => Value | undefined,
  ) => {
    const column = names.indexOf(name);
    const cell = row?.cells[column] ?? "";
    if (!row || cell === "") return undefined;
    const value = interpret(cell);
    if (value === undefined)
      bad.push({ row: row.number, title: given[column] || titles[name], text: String(cell) });
    return value;
  };
  const people = workers.map((rows) => {
    const { lastName, firstName, middleName } = textsOf(rows[0]);
    const fullName = [lastName, firstName, middleName].map((name) => name.replace(/\s/g, "")).join(" ");
    return recordOf(rows, {
      fullName: fullName.trimEnd(),
      shortName: "",
      accessTypeSource: "department",
      birthday: read(rows[0], "birthday", timeOf) ?? null,
      identifiers: rows.flatMap((row) => {
        const number = read(row, "card", (cell) => cardNumber(String(cell)));
        return number === undefined ? [] : newCard(number);
      }),
    });
  });
  if (bad.length > 0) return { cells: bad.slice(0, LONGEST_LIST) };
  const columns = leftOut.map((name) => names.indexOf(name));
  return [...people, ...leftOutOf(sheet, columns)];
}

function textsOf({ cells }: Pick<Row, "cells"> = { cells: [] }) {
  const texts = names.map((name, column) => [name, String(cells[column] ?? "")]);
  return Object.fromEntries(texts) as Record<keyof typeof titles, string>;
}

/** A program that has stored the sheet again may have written "31.12.1990". */
function timeOf(cell: Shown): number | undefined {
  const text =
    cell instanceof Date ? (cell.toJSON() ?? "") : cell.replace(/^(\d\d)\.(\d\d)\.(\d{4})$/, "$3-$2-$1");
  const [, date = "", time] = /^([+-]?\d{4,6}-\d\d-\d\d)(.*)$/s.exec(text) ?? [];
  // The 31st of February would be a day in March.
  if (!date || !new Date(`${date}T00:00Z`).toJSON()?.startsWith(date)) return undefined;
  const isDateAlone = time === "" || (cell instanceof Date && time === "T00:00:00.000Z");
  // A date alone stands for its noon: that is the same day in browsers further west and east.
  const instant = Date.parse(isDateAlone ? `${date}T12:00` : text);
  return Number.isNaN(instant) ? undefined : instant;
}
