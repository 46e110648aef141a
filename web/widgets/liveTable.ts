import { find } from "../runtime/dom.ts";
import { PagedTable, type TableOptions } from "./table.ts";

const RELOAD_MS = 3000;

interface Upkeep {
  /** Whether the list is to be kept up to date. */
  isActive: () => boolean;
  /** Whether a failed reload ends the reloads, until the user asks for one. */
  stopsOnFailure?: boolean;
}

/** A list that asks for its records again every three seconds, in a box with its refresh button and its table. */
export class LiveTable<Row> {
  /** Called whenever records have come. */
  onDraw?: () => void;
  readonly #refreshButton: HTMLElement;
  #table?: PagedTable<Row>;

  constructor(
    private readonly box: HTMLElement,
    private readonly upkeep: Upkeep,
  ) {
    this.#refreshButton = find(".j-refresh", box);
    this.#refreshButton.addEventListener("click", () => void this.refresh());
    setInterval(() => this.#keepUp(), RELOAD_MS);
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
    const refreshButton = this.#refreshButton;
    this.#table = new PagedTable(find(".j-table", this.box), {
      ...options,
      refreshButton,
      onDraw: () => this.onDraw?.(),
    });
  }

  /** Asks for the shown page again. */
  async refresh(): Promise<void> {
    await this.#table?.reload();
  }

  /** Handles the buttons of a class, with the record that their row shows at the click. */
  onClick<Control extends HTMLElement>(
    button: string,
    handle: (row: Row, control: Control) => unknown,
  ): void {
    this.box.addEventListener("click", (event) => {
      const clicked = (event.target as Element).closest<Control>(`.${button}`);
      const row = clicked && this.rowOf(clicked);
      if (row) handle(row, clicked);
    });
  }

  #keepUp(): void {
    const { isActive, stopsOnFailure } = this.upkeep;
    // The rows are left alone while a command runs that was given on one of them.
    const isAtRest = !this.box.querySelector(".btn-loading") && !this.#table?.isLoading;
    const hasStopped = stopsOnFailure && this.#table?.hasFailed;
    if (isActive() && isAtRest && !hasStopped) void this.refresh();
  }
}
