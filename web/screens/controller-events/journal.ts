import type { AccessJournalRow } from "../../../src/routes/controllerEvents.ts";
import { find } from "../../runtime/dom.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { EventsTableColumns, eventRow } from "../../widgets/eventColumns.ts";
import { PagedTable } from "../../widgets/table.ts";

const LONGEST_WAIT_MS = 10_000;

interface Filter {
  /** Door times, as the events have them. */
  fromDate?: number;
  toDate?: number;
  /** Missing for all. */
  selectedPersons?: string[];
  selectedEventsTypes?: string[];
  /** Opens the first page, not the one where the table was left. */
  resetPage?: boolean;
}

let table: PagedTable<AccessJournalRow>;
const openings = new LatestAnswer();

export function drawTable(): void {
  table = new PagedTable(find(".j-events"), {
    id: "system-log-table",
    savedAs: "system-log-table",
    columns: EventsTableColumns({ hasIdHint: true }),
    key: ({ id }) => id,
    row: eventRow,
    order: [0, "desc"],
    length: 100,
    hasSearch: false,
    refreshButton: find(".j-refresh"),
    onDraw: ({ offset, limit, recordsTotal }) => ChangeQtyEvent(Number(offset), Number(limit), recordsTotal),
  });
}

/** Lists what passes the filter. All records are counted here once, and not with each page or reload. */
export async function GetSystemLog({ resetPage, ...filter }: Filter): Promise<void> {
  const isWanted = openings.open();
  const recordsTotal = await UpdateRecordsTotal();
  if (!isWanted()) return;
  const fields = Object.entries({ ...filter, recordsTotal }).filter(([, value]) => value !== undefined);
  const query = fields.map(([name, value]) => `${name}=${value}`).join("&");
  await waitFor(table.open(`controllers/event?${query}`, resetPage));
}

async function UpdateRecordsTotal(): Promise<number> {
  const { ok, reply } = await QueryAjax<{ recordsTotal: number }>({
    url: "controllers/events",
    method: "GET",
  });
  return (ok && reply.data?.recordsTotal) || 0;
}

/** Tells which of all records are shown. */
function ChangeQtyEvent(offset: number, length: number, total: number): void {
  find(".j-first-event").textContent = String(Math.min(offset, total) + 1);
  find(".j-last-event").textContent = String(Math.min(offset + length, total));
  find(".j-all-event").textContent = String(total);
}

export async function refresh(): Promise<void> {
  await waitFor(table.reload());
}

let waitsUntil = 0;

/** Leaves a reload out while an answer is still to come: they would pile up on a slow server. */
export function refreshUnlessWaiting(): void {
  if (performance.now() >= waitsUntil) void refresh();
}

async function waitFor(answer: Promise<unknown>): Promise<void> {
  const limit = performance.now() + LONGEST_WAIT_MS;
  waitsUntil = limit;
  await answer;
  if (waitsUntil === limit) waitsUntil = 0;
}
