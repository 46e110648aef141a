/*
 * Lists the events in one paged table and remembers the filter they were asked with. Both are
 * shared by the whole module: GetSystemLog replaces the filter, while refresh moves its dates
 * along and asks again. drawTable has to run before either, because it makes the table.
 */
import type { AccessJournalRow } from "../../../src/routes/controllerEvents.ts";
import { find } from "../../runtime/dom.ts";
import { doorTimeOf } from "../../runtime/time.ts";
import { EventsTableColumns, eventRow } from "../../widgets/eventColumns.ts";
import { ChangeQtyEvent } from "../../widgets/eventCount.ts";
import { PeriodFilterFollow } from "../../widgets/periodFilter.ts";
import { PagedTable } from "../../widgets/table.ts";

interface Filter {
  /** Door times, as the events have them. */
  fromDate?: number;
  toDate?: number;
  /** Missing for all. */
  selectedPersons?: string[];
  selectedEventsTypes?: string[];
}

let table: PagedTable<AccessJournalRow>;
let filter: Filter = {};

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
    isJournal: true,
    refreshButton: find(".j-refresh"),
    refresh,
    onDraw: ({ offset, limit, recordsFiltered }) =>
      ChangeQtyEvent(Number(offset), Number(limit), recordsFiltered),
  });
}

/** Lists what passes the filter, from the first page on or from where the table was left. */
export async function GetSystemLog(chosen: Filter, resetPage: boolean): Promise<void> {
  // Kept as the same object, not a copy, so refresh later changes the dates in the caller's object
  // as well.
  filter = chosen;
  await table.open(address(), resetPage);
}

function address(): string {
  // Fields without a value are left out, but a 0 stays. A list is joined by commas: the persons
  // "3" and "7" give selectedPersons=3,7.
  const fields = Object.entries(filter).filter(([, value]) => value !== undefined);
  return `controllers/event?${fields.map(([name, value]) => `${name}=${value}`).join("&")}`;
}

export function refresh(isPoll = false): Promise<boolean> {
  const period = PeriodFilterFollow();
  if (period) {
    filter.fromDate = doorTimeOf(period.fromDate.getTime());
    // The end moves only if the filter already has one, so a list that is open to the future stays
    // open.
    if (period.toDate && filter.toDate) filter.toDate = doorTimeOf(period.toDate.getTime());
  }
  return table.reload({ url: address(), isPoll });
}
