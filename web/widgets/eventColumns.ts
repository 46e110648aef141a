/*
 * Builds the columns in which access records are listed, and the look of their rows. Each column
 * carries a cell function that gets a whole record and returns a template or text for it, mostly
 * by way of one shared wrapper. Nothing is kept between calls: the texts are read from the
 * dictionary when the columns are built, and the cells use them later for records that lack a
 * name.
 */
import "./eventColumns.css";
import { html, nothing } from "lit-html";
import type { AccessJournalRow } from "../../src/routes/controllerEvents.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { trunc } from "../runtime/text.ts";
import { doorTimeText } from "../runtime/time.ts";
import { drowIdentifierCart } from "./cardDisplay.ts";
import { eventText } from "./eventTypes.ts";
import { helpMark } from "./help.ts";
import type { Column } from "./table.ts";

/**
 * The longest department or full name of an employee, passed to trunc in place of its own limit.
 */
const LONG = 255;
const DESCRIPTION = 500;

/** The columns of access records, wherever they are listed. With the hint a time tells the number of its record. */
export function EventsTableColumns({ hasIdHint = false } = {}): Column<AccessJournalRow>[] {
  const { table } = LANG_FILE.controllerEventsPage;
  // For direction, identifier and event, data names the field that the cell reads, as it differs
  // from the name of the column.
  const columns: Column<AccessJournalRow>[] = [
    { name: "time", title: table.time, width: 6.5, cell: (row) => time(row, hasIdHint) },
    { name: "controller", title: table.controller, width: 6.25, cell: controller },
    {
      name: "typeEvent",
      data: "direction",
      title: table.direction,
      width: 6.5,
      cell: ({ direction }) => text(eventText(direction)),
    },
    {
      name: "entity",
      title: table.pass,
      width: 4.75,
      cell: ({ passPoint }) => text(trunc(passPoint?.name || "-")),
    },
    {
      name: "entityOutsideName",
      title: table.entityOutside,
      width: 5,
      // An empty name counts as a missing one, and so does a record without a pass point: both get
      // the dictionary's text for outside.
      cell: ({ passPoint }) => text(trunc(passPoint?.entityOutsideName || table.exitZoneOutside)),
    },
    {
      name: "entityInsideName",
      title: table.entityInside,
      width: 5,
      cell: ({ passPoint }) => text(trunc(passPoint?.entityInsideName || table.exitZoneInside)),
    },
    {
      name: "identifier",
      data: "number",
      title: table.identifire,
      width: 5.5,
      // Numbers in the journal are decimal, which "number" tells: 662316 is the card 0A1B2C.
      cell: ({ number }) => drowIdentifierCart(number, "number"),
    },
    {
      name: "department",
      title: table.department,
      width: 6.75,
      cell: ({ department = "" }) => text(trunc(department, LONG)),
    },
    { name: "employeeFullName", title: table.employee, width: 6.5, cell: employee },
    {
      name: "event",
      data: "type",
      title: table.event,
      width: 8.25,
      cell: ({ type }) => text(eventText(type)),
    },
  ];
  // The class is added here once, so a new column in the list above gets it too.
  return columns.map((column) => ({ ...column, class: "event-cell" }));
}

/** The set-up of each row. */
export function eventRow({ typeColor }: AccessJournalRow) {
  return { class: "event-row", tint: typeColor };
}

function text(content: string, classes = "") {
  return html`<div class="event-text ${classes}">${content}</div>`;
}

function time({ id, time }: AccessJournalRow, hasIdHint: boolean) {
  // An id of 0 still gives a hint; with nothing, lit-html leaves the attribute out altogether.
  const hint = hasIdHint && id !== undefined ? `ID: ${id}` : nothing;
  return html`<div class="event-text" data-tip=${hint}>${time === null ? "" : doorTimeText(time)}</div>`;
}

/**
 * Only a null or undefined name becomes "-", while an empty one stays empty. Without a serial the
 * brackets go too.
 */
function controller({ controller: { name, type, serial, desc } }: AccessJournalRow) {
  return html`
    <div class="event-controller">
      <span class="j-controller-name">${trunc(name ?? "-")}</span>
      ${helpMark(trunc(desc ?? "", DESCRIPTION), "j-controller-desc")}
      <small>
        <span class="j-type">${type}</span>
        <span class="j-basic-name"></span>
        <span class="j-serial">${serial ? `[${serial}]` : ""}</span>
      </small>
    </div>
  `;
}

/** A known card that opened a door and belongs to nobody stands out. */
function employee({ employeeFullName = "", employeeShortName, type }: AccessJournalRow) {
  // Both conditions are needed: other events without an employee just leave the cell empty, unless
  // there is a short name.
  const hasNoOwner = !employeeFullName && type === "EVENT_KEY_FOUND_DOOR_UNLOCKED";
  // The default steps in when the dictionary lacks this text.
  const { noEmployee = "NOT EMPLOYEE" } = LANG_FILE.controllerEventsPage.table;
  return hasNoOwner
    ? text(noEmployee, "j-employee-name has-no-owner")
    : text(employeeShortName || trunc(employeeFullName, LONG), "j-employee-name");
}
