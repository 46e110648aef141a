import type { DetailedEmployee } from "../../models/employee.ts";
import type { Cell, Sheet } from "../../utils/workbook.ts";
import { cardCell, cardNumber } from "./cardCell.ts";
import type { Row, Shown } from "./sheetReader.ts";
import { newCard, type WorkerRecord } from "./workerRecord.ts";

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

/** Somebody out of our own sheet. The department stays behind. */
export function workerOfSheet(rows: readonly Row[]): WorkerRecord {
  const { position, comment, description, sex, personalNumber, state, imgDist, isGuest } = textsOf(rows[0]);
  return {
    ...personOf(rows),
    position,
    comment,
    description,
    sex: Number(sex) || null,
    personalNumber,
    state: Number(state) || 1,
    imgDist,
    isGuest: !/^(0|false)?$/i.test(isGuest),
  };
}

/** Somebody out of a workbook of Miravo, which has the first eight columns. */
export function workerOfMiravoSheet(rows: readonly Row[]): WorkerRecord {
  const { department, position, comment } = textsOf(rows[0]);
  return {
    ...personOf(rows),
    department: { name: department.trim(), accessTypeSource: "allow" },
    position: position.trim(),
    comment: comment.trim(),
    state: 1,
    isGuest: false,
  };
}

function personOf(rows: readonly Row[]) {
  const { lastName, firstName, middleName } = textsOf(rows[0]);
  return {
    fullName: [lastName, firstName, middleName]
      .map((name) => name.replace(/\s/g, ""))
      .join(" ")
      .trimEnd(),
    shortName: "",
    accessTypeSource: "department",
    birthday: timeOf(rows[0]?.[names.indexOf("birthday")]),
    identifiers: rows.flatMap((row) => {
      const { card } = textsOf(row);
      return card === "" ? [] : newCard(cardNumber(card));
    }),
  };
}

function textsOf(row: Row = []) {
  const texts = names.map((name, column) => [name, String(row[column] ?? "")]);
  return Object.fromEntries(texts) as Record<keyof typeof titles, string>;
}

/** A program that has stored the sheet again may have written "31.12.1990". */
function timeOf(cell: Shown = ""): number | null {
  if (cell === "") return null;
  const text =
    cell instanceof Date ? cell.toISOString() : cell.replace(/^(\d\d)\.(\d\d)\.(\d{4})$/, "$3-$2-$1");
  const time = /^[+-]?\d{4,6}-\d\d-\d\d/.test(text) ? Date.parse(text) : Number.NaN;
  if (Number.isNaN(time)) throw new Error(`The birthday [${cell}] is no date.`);
  return time;
}
