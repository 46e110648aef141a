import type { AccessJournalRow } from "../../../src/routes/reports/movementsController.ts";
import { find } from "../../runtime/dom.ts";
import { EventsTableColumns, eventRow } from "../../widgets/eventColumns.ts";
import { PagedTable } from "../../widgets/table.ts";
import { firstPage, movementChoices, periodPath, type ReportParameters } from "./parameters.ts";

let table: PagedTable<AccessJournalRow> | undefined;

/** A new table each time: neither page nor order are kept. It draws itself, page by page. */
export async function getReportsMovements(parameters: ReportParameters): Promise<() => number> {
  removeMovements();
  table = new PagedTable(find(".j-movements"), {
    id: "movement-table",
    columns: EventsTableColumns(),
    key: ({ id }) => id,
    row: eventRow,
    order: [0, "desc"],
    length: firstPage.length,
    hasSearch: false,
  });
  await table.open(`reports/movements/${periodPath(parameters)}?${query(parameters)}`);
  return () => -1;
}

export function removeMovements(): void {
  table?.remove();
}

/** With brackets, one chosen person is still a list. */
function query(parameters: ReportParameters): string {
  const choices = { offset: firstPage.start, limit: firstPage.length, ...movementChoices(parameters) };
  return Object.entries(choices)
    .flatMap(([name, value]) =>
      Array.isArray(value) ? value.map((item) => `${name}[]=${item}`) : `${name}=${value}`,
    )
    .join("&");
}
