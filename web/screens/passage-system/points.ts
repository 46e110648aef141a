import type { ListedPassagePoint } from "../../../src/routes/passageSystemController.ts";
import { find } from "../../runtime/dom.ts";
import { type Column, PagedTable } from "../../widgets/table.ts";

type PassPoint = NonNullable<ListedPassagePoint["passPoint"]>;

export type Editor = "name" | "inside" | "outside";

/** A door with its pass point, and what of that is being edited. What is loaded anew has no open editor. */
export interface Point extends ListedPassagePoint {
  edited?: Partial<Record<Editor, boolean>>;
}

const noZone = { entityId: null, title: null, isActiveTitle: false };
/** What the server makes at the first change. */
export const newPassPoint: PassPoint = { name: null, state: false, inside: noZone, outside: noZone };

const tints: Record<string, string> = { ACTIVE: "tr-success", DISACTIVE: "tr-disactive", ERROR: "tr-danger" };

let table: PagedTable<Point>;

/** The table waits for its address. */
export function drawPoints(columns: Column<Point>[]): PagedTable<Point> {
  table = new PagedTable(find(".j-table"), {
    columns,
    key: ({ controller }) => controller.id,
    row: ({ controller: { id, state } }) => ({ id, class: tints[state ?? ""] }),
    refreshButton: find(".j-refresh"),
  });
  return table;
}

/** Changes what is shown of a door. A focus that is lost by it goes to the element that `focus` selects. */
export function changePoint(
  { controller: { id } }: Point,
  change: (point: Point) => Partial<Point>,
  focus?: string,
): Point | undefined {
  const row = document.querySelector(`.j-table tr[data-id="${id}"]`);
  const hasFocus = row?.matches(":focus-within");
  table.change((point) => (point.controller.id === id ? { ...point, ...change(point) } : point));
  if (hasFocus && focus && !row?.matches(":focus-within")) row?.querySelector<HTMLElement>(focus)?.focus();
  return table.rows.find(({ controller }) => controller.id === id);
}
