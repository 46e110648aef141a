import { render } from "lit-html";
import { find } from "../runtime/dom.ts";
import { type ChoiceBar, choiceBar } from "./choiceBar.ts";
import { PagedTable, type TableOptions } from "./table.ts";

/** The main list of a page, with its refresh button and the choice of what it lists: the ends of the addresses. */
export function filteredTable<Row>(
  path: string,
  filter: Omit<ChoiceBar, "onChange">,
  options: TableOptions<Row>,
): PagedTable<Row> {
  const [first] = Object.keys(filter.choices);
  const table = new PagedTable<Row>(find(".j-list .j-table"), {
    ...options,
    url: `${path}/${first}`,
    refreshButton: find(".j-list .j-refresh"),
  });
  const onChange = (value: string) => table.open(`${path}/${value}`, true);
  render(choiceBar({ ...filter, onChange }), find(".j-filter"));
  return table;
}
