/*
 * Shows what happened to one record in a view that takes the place of a list. The constructor
 * draws the frame once into its box. `open` then builds a new table in that frame, loads it, and
 * switches the view after the records have come, so the list stays visible until then.
 * `changeColumns` supplies columns for records that tell of changes.
 */
import { html, render } from "lit-html";
import { whileBusy } from "../runtime/busy.ts";
import { find } from "../runtime/dom.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { instantText } from "../runtime/time.ts";
import { changeText } from "./cells.ts";
import type { EditorView } from "./editorView.ts";
import { type Column, PagedTable, type TableOptions } from "./table.ts";

/**
 * The omitted options are set by `open` itself.
 */
interface HistoryOptions<Row> extends Omit<TableOptions<Row>, "url" | "order" | "refreshButton"> {
  title: string;
}

/** What became of one record, newest first, in the place of the list that it was opened from. */
export class HistoryView<Row> {
  readonly #box: HTMLElement;
  #table?: PagedTable<Row>;

  constructor(
    private readonly view: EditorView,
    /** The name of its empty box in `data-view`. */
    private readonly name: string,
    private readonly options: HistoryOptions<Row>,
  ) {
    this.#box = find(`[data-view="${name}"]`);
    const template = html`
      <div class="view-head">
        <div class="j-heading"></div>
        <button class="btn j-back" type="button" @click=${view.close}>
          <i class="fe fe-arrow-left"></i>${LANG_FILE.back}
        </button>
      </div>
      <section class="card">
        <header class="card-header">
          <h2 class="card-title">${options.title}</h2>
          <button class="btn btn-icon j-refresh" type="button" data-tip>
            <i class="fe fe-refresh-cw"></i>
          </button>
        </header>
        <div class="j-table"></div>
      </section>
    `;
    render(template, this.#box);
  }

  /** Shows the history once it has come, unless the user has gone elsewhere. */
  async open(opener: HTMLElement, url: string, heading: unknown): Promise<void> {
    const { isOpen } = this.view.open(opener);
    // The old table goes first, since the new one uses the same box and the same refresh button.
    this.#table?.remove();
    // `order` comes after the spread and names the first column, so callers must put the time
    // there to get the newest first.
    const table = new PagedTable(find(".j-table", this.#box), {
      ...this.options,
      order: [0, "desc"],
      refreshButton: find(".j-refresh", this.#box),
    });
    this.#table = table;
    const isLoaded = await whileBusy(opener, () => table.open(url));
    // After a failed load, or once the user has left, the heading, the view and the focus stay as
    // they are.
    if (!isLoaded || !isOpen()) return;
    render(heading, find(".j-heading", this.#box));
    this.view.show(this.name);
    find(".j-back", this.#box).focus();
  }
}

interface Change {
  time: number | null;
  user: string | null;
  codeEvent: string | null;
}

/** When a record was changed, by whom and how. */
export function changeColumns(titles: Record<"time" | "user" | "action", string>) {
  // A missing `codeEvent` is looked up as "-", whereas a missing time or user is passed on as
  // null.
  const { time, user, action } = titles;
  return {
    time: { name: "time", title: time, width: 8, cell: (change) => change.time && instantText(change.time) },
    user: { name: "user", title: user, width: 10, cell: (change) => change.user },
    action: { name: "codeEvent", title: action, cell: ({ codeEvent }) => changeText(codeEvent ?? "-") },
  } satisfies Record<string, Column<Change>>;
}
