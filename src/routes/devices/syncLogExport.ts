import { PassThrough } from "node:stream";
import { buffer } from "node:stream/consumers";
import type { ReportLanguage } from "../../core/report/reportLanguage.ts";
import type { SyncLogRecord } from "../../models/controllerSyncLog.ts";
import { type Cell, writeWorkbook } from "../../utils/workbook.ts";

const SHEET_NAME = "SYNC_LOG";
const SHEET_NAME_MAX = 31;

/** The stages of a write of all cards, with the keys of their names. */
const STAGES = [
  ["schedule", "syncSchedule"],
  ["preparation", "preparation"],
  ["clear", "cleared"],
  ["write", "write"],
] as const;

/** The error of a stage that a failure before it has kept from running. It is told with that one. */
const STAGE_SKIP_ERROR = "SKIP_ERROR";

const columns = [
  { title: "table.time", width: 20 },
  { title: "table.controller", width: 28 },
  { title: "table.serial", width: 16 },
  { title: "table.mode", width: 10 },
  { title: "table.user", width: 16 },
  { title: "table.action", width: 22 },
  { title: "details.identifiers", width: 15 },
  { title: "details.written", width: 11 },
  { title: "details.deleted", width: 11 },
  { title: "details.failed", width: 12 },
  { title: "details.status", width: 16 },
  { title: "details.stages", width: 40, wraps: true },
  { title: "details.error", width: 50, wraps: true },
];

interface Stage {
  progress?: number;
  total?: number;
  error?: string | null;
}

/** What can be told of a synchronisation. Each action has some of it. */
type Details = Partial<Record<(typeof STAGES)[number][0], Stage>> & {
  identifiers?: number;
  written?: number;
  deleted?: number;
  failed?: number;
  status?: string;
  error?: string;
};

/** The history of writing cards as a workbook, with the texts of the page that shows it. */
export async function syncLogWorkbook(
  records: readonly SyncLogRecord[],
  language: ReportLanguage,
): Promise<Buffer> {
  const text = (key: string) => language.text(`syncPage.syncHistory.${key}`);
  const sheet = {
    name: sheetName(text("title")),
    columns: columns.map((column) => ({ ...column, title: text(column.title) })),
    rows: rowsOf(records, language),
  };
  const output = new PassThrough();
  const properties = { creator: "Tessaro", created: new Date(), isStyled: true };
  const [bytes] = await Promise.all([buffer(output), writeWorkbook(output, properties, [sheet])]);
  return bytes;
}

/** Leaves out what no sheet can have in its name. */
export function sheetName(title: string): string {
  const name = title
    .replace(/[\\/*?:[\]]/g, " ")
    .trim()
    .slice(0, SHEET_NAME_MAX);
  return name || SHEET_NAME;
}

/** The time on the clock of the server, as "05.03.2024 14:07:09". */
function timeText(time: number): string {
  const date = new Date(time);
  const day = [date.getDate(), date.getMonth() + 1, date.getFullYear()];
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()];
  const join = (parts: number[], separator: string) =>
    parts.map((part) => String(part).padStart(2, "0")).join(separator);
  return `${join(day, ".")} ${join(clock, ":")}`;
}

function* rowsOf(records: readonly SyncLogRecord[], language: ReportLanguage): Generator<Cell[]> {
  const text = (key: string) => language.text(`syncPage.syncHistory.${key}`);
  for (const { time, controllerName, controllerSerial, mode, user, action, details } of records) {
    const told: Details = typeof details === "object" && details !== null ? details : {};
    yield [
      timeText(time),
      controllerName,
      controllerSerial,
      text(`mode.${mode}`) || mode,
      mode === "AUTO" ? text("systemUser") : user,
      text(`action.${action}`) || action,
      told.identifiers,
      told.written,
      told.deleted,
      told.failed,
      told.status,
      action === "SUCCESS" || action === "ERROR" ? counters(told, language) : null,
      errors(told, language),
    ];
  }
}

/** The progress of each stage, as "Schedule: 3/3; Preparation: 1/1". */
function counters(details: Details, language: ReportLanguage): string {
  return STAGES.flatMap(([name, key]) => {
    const { progress = 0, total } = details[name] ?? {};
    if (total === undefined || (total <= 0 && progress <= 0)) return [];
    return `${language.text(`syncPage.${key}`)}: ${progress}/${total}`;
  }).join("; ");
}

function errors(details: Details, language: ReportLanguage): string {
  const ofStages = STAGES.flatMap(([name, key]) => {
    const error = details[name]?.error;
    return error && error !== STAGE_SKIP_ERROR ? `${language.text(`syncPage.${key}`)}: ${error}` : [];
  });
  return [...ofStages, details.error ?? []].flat().join("; ");
}
