/*
 * Describes the sheet of a movement report: its columns, and a generator that makes each journal
 * record into one row when the next row is asked for, so the journal isn't collected here. Titles
 * and cells are matched by position alone, so a change to one list needs the same change in the
 * other.
 */
import type { AccessJournalRow } from "../../../models/accessGateWay.ts";
import type { Cell, Sheet } from "../../../utils/workbook.ts";
import { codeDec2Hex } from "../../cardNumbers.ts";
import type { ReportLanguage } from "../reportLanguage.ts";

/** Some titles are Russian in every language. */
export function movementSheet(journal: AsyncIterable<AccessJournalRow>, language: ReportLanguage): Sheet {
  const text = (key: string) => language.text(`reports.xlsx.movements.${key}`);
  return {
    name: text("title"),
    columns: [
      ...["time", "controller", "direction"].map((key) => ({ title: text(key), width: 25 })),
      ...["Проход", "Из зоны", "В зону"].map((title) => ({ title, width: 30 })),
      { title: text("identifier"), width: 25 },
      ...["Отдел", "Сотрудник"].map((title) => ({ title, width: 30 })),
      { title: "Событие", width: 25 },
    ],
    rows: rowsOf(journal, language),
  };
}

async function* rowsOf(
  journal: AsyncIterable<AccessJournalRow>,
  language: ReportLanguage,
): AsyncGenerator<Cell[]> {
  // A missing time or a card number of 0 leaves its cell undefined, and an empty full name gives
  // way to the short one.
  for await (const row of journal)
    yield [
      row.time === null ? undefined : language.dateAndTime(row.time),
      doorOf(row),
      language.text(`vantelEventInfo.${row.direction}`),
      row.passPoint.name || "-",
      zoneOf(row, "OUTSIDE", language),
      zoneOf(row, "INSIDE", language),
      row.number === 0 ? undefined : codeDec2Hex(String(row.number)),
      row.department,
      row.employeeFullName || row.employeeShortName,
      language.text(`vantelEventInfo.${row.type}`),
    ];
}

/**
 * Without an id the cell is empty. Name "Gate", type "A" and serial 12 give "Gate A[12]", and
 * without a serial the brackets go, too.
 */
function doorOf({ controller: { id, name, type, serial } }: AccessJournalRow): string {
  return id === undefined ? "" : `${name} ${type}${serial ? `[${serial}]` : ""}`;
}

/** The zone that was left, or the one that was entered. */
function zoneOf(
  { entityName, passPoint }: AccessJournalRow,
  side: "OUTSIDE" | "INSIDE",
  language: ReportLanguage,
): string {
  // The side picks the zone's name together with the key of the text that may replace it.
  const [zone, nowhere] =
    side === "OUTSIDE"
      ? [passPoint.entityOutsideName, "exitZoneOutside"]
      : [passPoint.entityInsideName, "exitZoneInside"];
  // An empty zone name counts as missing. The text then depends on entityName: with one it tells
  // that there is no information, without one it is the text of the side.
  return zone || language.text(`controllerEventsPage.table.${entityName ? "noInformation" : nowhere}`);
}
