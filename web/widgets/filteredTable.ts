import "./filteredTable.css";
import { html, render } from "lit-html";
import { find } from "../runtime/dom.ts";
import { PagedTable, type TableOptions } from "./table.ts";

interface Filter {
  /** What the choice is about, for screen readers. */
  title: string;
  /** Of the radio buttons. */
  name: string;
  /** The ends of the addresses in their order, each with its text. The first one is chosen at the start. */
  choices: Record<string, string>;
}

/** The main list of a page, with its refresh button and the choice of what it lists. */
export function filteredTable<Row>(
  path: string,
  { title, name, choices }: Filter,
  options: TableOptions<Row>,
): PagedTable<Row> {
  const refreshButton = find(".j-list .j-refresh");
  const [first] = Object.keys(choices);
  const table = new PagedTable<Row>(find(".j-list .j-table"), {
    ...options,
    url: `${path}/${first}`,
    refreshButton,
  });
  refreshButton.addEventListener("click", () => table.reload());
  const choice = ([value, text]: [string, string]) => html`
    <label class="list-filter-choice">
      <input
        type="radio"
        name=${name}
        value=${value}
        ?checked=${value === first}
        @change=${() => table.open(`${path}/${value}`, true)}
      />
      ${text}
    </label>
  `;
  const group = html`
    <div class="list-filter" role="radiogroup" aria-label=${title}>${Object.entries(choices).map(choice)}</div>
  `;
  render(group, find(".j-filter"));
  return table;
}
