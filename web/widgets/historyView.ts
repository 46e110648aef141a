import { whileBusy } from "../runtime/busy.ts";
import { find } from "../runtime/dom.ts";
import { instantText } from "../runtime/time.ts";
import { changeText } from "./cells.ts";
import type { EditorView } from "./editorView.ts";
import { type Column, PagedTable, type TableOptions } from "./table.ts";

type HistoryOptions<Row> = Omit<TableOptions<Row>, "url" | "order" | "refreshButton">;

/** What became of one record, newest first, in the place of the list that it was opened from. */
export class HistoryView<Row> {
  readonly #box: HTMLElement;
  readonly #backButton: HTMLElement;
  readonly #refreshButton: HTMLElement;
  #table?: PagedTable<Row>;

  constructor(
    private readonly view: EditorView,
    /** The name of its box in `data-view`. */
    private readonly name: string,
    private readonly options: HistoryOptions<Row>,
  ) {
    this.#box = find(`[data-view="${name}"]`);
    this.#backButton = find(".j-back", this.#box);
    this.#refreshButton = find(".j-refresh", this.#box);
    this.#backButton.addEventListener("click", view.close);
    this.#refreshButton.addEventListener("click", () => void this.#table?.reload());
  }

  /** Shows the history once it has come, unless the user has gone elsewhere. */
  async open(opener: HTMLElement, url: string, drawHead: (box: HTMLElement) => void): Promise<void> {
    const { isOpen } = this.view.open(opener);
    this.#table?.remove();
    const table = new PagedTable(find(".j-table", this.#box), {
      ...this.options,
      order: [0, "desc"],
      refreshButton: this.#refreshButton,
    });
    this.#table = table;
    const isLoaded = await whileBusy(opener, () => table.open(url));
    if (!isLoaded || !isOpen()) return;
    drawHead(this.#box);
    this.view.show(this.name);
    this.#backButton.focus();
  }
}

interface Change {
  time: number | null;
  user: string | null;
  codeEvent: string | null;
}

/** When a record was changed, by whom and how. */
export function changeColumns(titles: Record<"time" | "user" | "action", string>) {
  const { time, user, action } = titles;
  return {
    time: { name: "time", title: time, width: 8, cell: (change) => change.time && instantText(change.time) },
    user: { name: "user", title: user, width: 10, cell: (change) => change.user },
    action: { name: "codeEvent", title: action, cell: ({ codeEvent }) => changeText(codeEvent ?? "-") },
  } satisfies Record<string, Column<Change>>;
}
