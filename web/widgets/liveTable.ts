import { find } from "../runtime/dom.ts";
import { Poll } from "../runtime/polls.ts";
import { onRowClick } from "./rowClicks.ts";
import { PagedTable, type TableOptions } from "./table.ts";

const RELOAD_MS = 3000;

/** A list that asks for its records again every three seconds, in a box with its refresh button and its table. */
export class LiveTable<Row> {
  /** Called whenever records have come. */
  onDraw?: () => void;
  #table?: PagedTable<Row>;

  constructor(
    private readonly box: HTMLElement,
    /** Whether the list is to be kept up to date. */
    private readonly isActive: () => boolean,
  ) {
    void new Poll(
      () => this.#keepUp(),
      () => RELOAD_MS,
    ).start();
  }

  get rows(): readonly Row[] {
    return this.#table?.rows ?? [];
  }

  rowOf(element: Element): Row | undefined {
    return this.#table?.rowOf(element);
  }

  /** Opens the first page, in the first order. */
  build(options: Omit<TableOptions<Row>, "refreshButton" | "onDraw">): void {
    this.#table?.remove();
    this.#table = new PagedTable(find(".j-table", this.box), {
      ...options,
      refreshButton: find(".j-refresh", this.box),
      onDraw: () => this.onDraw?.(),
    });
  }

  /** Asks for the shown page again. */
  async refresh(): Promise<void> {
    await this.#table?.reload();
  }

  onClick<Control extends HTMLElement>(
    button: string,
    handle: (row: Row, control: Control) => unknown,
  ): void {
    onRowClick(this.box, this, button, handle);
  }

  async #keepUp(): Promise<boolean> {
    // The rows are left alone while a command runs that was given on one of them.
    const isAtRest = !this.box.querySelector(".btn-loading") && !this.#table?.isLoading;
    if (!this.#table || !this.isActive() || !isAtRest) return true;
    return this.#table.reload({ isPoll: true });
  }
}
