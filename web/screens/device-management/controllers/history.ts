import type { StoredEvent } from "../../../../src/routes/controllerEvents.ts";
import { whileBusy } from "../../../runtime/busy.ts";
import { runCommand } from "../../../runtime/command.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { doorTimeText } from "../../../runtime/time.ts";
import { PagedTable } from "../../../widgets/table.ts";
import { openings, showView } from "../page.ts";
import { controllers } from "./list.ts";
import type { ControllerRecord } from "./record.ts";

interface History {
  controllerId: number;
  table: PagedTable<StoredEvent>;
  /** Gets the focus back. */
  opener: HTMLElement;
}

const box = find(".j-controller-history");
const backButton = find(".j-history-back", box);
const clearButton = find(".j-history-clear", box);

let history: History | undefined;

export function startHistory(): void {
  controllers.onClick("j-btn-history", OpenHistoryControllers);
  backButton.addEventListener("click", HideHistoryController);
  clearButton.addEventListener("click", ClearingHistoryController);
}

/** Shows the events of a controller once they have come. */
async function OpenHistoryControllers({ id }: ControllerRecord, opener: HTMLElement): Promise<void> {
  const isWanted = openings.open();
  const { time, type, source, code } = LANG_FILE.controllers.history;
  history?.table.remove();
  const table = new PagedTable<StoredEvent>(find(".j-table", box), {
    columns: [
      { name: "time", title: time, cell: (event) => doorTimeText(event.time, true) },
      { name: "type", title: type, cell: (event) => event.type },
      { name: "direction", title: source, cell: (event) => event.direction },
      { name: "code", title: code, cell: (event) => event.code },
    ],
    key: (event) => event.id,
    order: [0, "desc"],
    length: 100,
    failure: "CONTROLLER_PULL_EVENT_ERROR",
    refreshButton: find(".j-refresh", box),
  });
  history = { controllerId: id, table, opener };
  const isLoaded = await whileBusy(opener, () => table.open(`controller/${id}/events`));
  if (!isLoaded || !isWanted()) return;
  showView("history");
  backButton.focus();
}

function HideHistoryController(): void {
  showView("controllers");
  history?.opener.focus();
}

function RefreshControllerEvents(): Promise<boolean> | undefined {
  return history?.table.reload();
}

function ClearingHistoryController(): void {
  void runCommand({
    url: `controller/${history?.controllerId}/events`,
    method: "DELETE",
    button: clearButton,
    refresh: RefreshControllerEvents,
  });
}
