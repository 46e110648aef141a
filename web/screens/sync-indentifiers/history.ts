/*
 * Shows in a dialog the record of writes into one controller or into all, and offers it for
 * download. Opening it sets an address that both the table and the export use, so the file always
 * belongs to what was opened last. Each row's details are turned into counts, progress by stage
 * and errors, depending on the kind of action.
 */
import { html } from "lit-html";
import type { SyncHistoryRow } from "../../../src/routes/controllerSynchronisation.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { openWhile } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { download } from "../../runtime/download.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { instantText } from "../../runtime/time.ts";
import { type Column, PagedTable } from "../../widgets/table.ts";
import { modeText, stages } from "./stages.ts";

const dialog = find<HTMLDialogElement>("#history-modal");
const exportButton = find(".j-export", dialog);

let table: PagedTable<SyncHistoryRow> | undefined;
/** A controller's, or "all". */
let address: string;

/**
 * Just what the title and the address need, so a controller from the boxes fits as it is.
 */
interface Subject {
  id: number;
  name: string | null;
  serial: string | null;
}

export function startHistory(): void {
  // The address is read at the click, not when the listener is registered, so one listener serves
  // every opening.
  exportButton.addEventListener("click", () => {
    void whileBusy(exportButton, () => download(`${address}/export`, "sync-history.xlsx"));
  });
}

/** What was written into a controller, or into all of them. */
export async function ShowSyncHistory(controller: Subject | "all"): Promise<void> {
  // TypeScript narrows `controller` through this constant, which works only while the parameter is
  // never assigned to.
  const isAll = controller === "all";
  const { title, titleAll } = LANG_FILE.syncPage.syncHistory;
  find("#history-title").textContent = isAll
    ? titleAll
    : `${title}: ${controller.name ?? "-"} (s/n ${controller.serial})`;
  address = `controller/${isAll ? "all" : controller.id}/sync/history`;
  // The new table goes into the same element, so the last one has to leave first.
  table?.remove();
  table = new PagedTable<SyncHistoryRow>(find(".j-table", dialog), {
    columns: columns(isAll),
    key: ({ id }) => id,
    hasSearch: false,
  });
  await openWhile(dialog, table.open(address));
}

const looks: Record<string, string> = {
  START: "is-info",
  SUCCESS: "is-good",
  ERROR: "is-bad",
  DEFERRED: "is-warning",
  SMART: "is-info",
  SMART_ERROR: "is-bad",
};

/**
 * The controller column is there only for the history of all, where rows of different controllers
 * are mixed.
 */
function columns(isAll: boolean): Column<SyncHistoryRow>[] {
  const { table, action: actions, systemUser } = LANG_FILE.syncPage.syncHistory;
  const controller: Column<SyncHistoryRow> = {
    name: "controller",
    title: table.controller,
    cell: ({ controllerName, controllerSerial }) => html`
      <div class="cell-main">${controllerName}</div>
      <div>s/n ${controllerSerial}</div>
    `,
  };
  const all: Column<SyncHistoryRow>[] = [
    { name: "time", title: table.time, width: 10.5, cell: ({ time }) => instantText(time) },
    ...(isAll ? [controller] : []),
    { name: "mode", title: table.mode, width: 5, cell: ({ mode }) => modeText(mode) },
    { name: "user", title: table.user, cell: ({ mode, user }) => (mode === "AUTO" ? systemUser : user) },
    {
      name: "action",
      title: table.action,
      width: 10,
      // An action without a translation appears under its raw name, and one without a look stays
      // uncoloured.
      cell: ({ action }) =>
        html`<span class="badge ${looks[action] ?? ""}">${textUnder(actions, action) ?? action}</span>`,
    },
    { name: "details", title: table.details, width: 14, cell: RenderSyncHistoryDetails },
  ];
  // Turns sorting off for all columns in one place. It comes after the spread, so a column can't
  // turn it on again by itself.
  return all.map((column) => ({ ...column, isSortable: false }));
}

interface StageResult {
  progress?: number;
  total?: number;
  error?: string | null;
}

function RenderSyncHistoryDetails({ action, details }: SyncHistoryRow) {
  // `typeof null` is "object" too, hence the second test.
  if (typeof details !== "object" || details === null) return "";
  const texts = LANG_FILE.syncPage.syncHistory.details;
  const told = details as Record<string, unknown>;
  // The prefix covers both SMART and SMART_ERROR. The three extra counts are looked for only
  // there.
  const counted = [
    "identifiers",
    "status",
    ...(action.startsWith("SMART") ? ["written", "deleted", "failed"] : []),
  ];
  // Only absent values are dropped, so a count of 0 is still shown.
  const counts = counted
    .filter((name) => told[name] !== undefined)
    .map((name) => html`<div>${textUnder(texts, name)}: ${told[name]}</div>`);
  // Spreading an absent stage adds nothing. It then has neither total nor error, and both filters
  // below drop it.
  const ofStages = Object.entries(stages()).map(([name, title]) => ({
    name,
    title,
    ...(told[name] as StageResult),
  }));
  const isWhole = action === "SUCCESS" || action === "ERROR";
  // Progress is told only for a finished write, and not for the preparation. A stage with 0 of 0
  // is left out, while 5 of 20 reads "5/20".
  const progress = ofStages
    .filter(
      ({ name, total, progress = 0 }) =>
        isWhole && name !== "preparation" && total !== undefined && total + progress > 0,
    )
    .map(({ title, total, progress = 0 }) => html`<div>${title}: ${progress}/${total}</div>`);
  // Errors of stages are shown whatever the action was, except the code SKIP_ERROR.
  const errors = ofStages
    .filter(({ error }) => error && error !== "SKIP_ERROR")
    .map(({ title, error }) => failure(title, error));
  return [counts, progress, errors, told.error ? failure(texts.error, told.error) : ""];
}

function failure(title: string, text: unknown) {
  return html`<div class="sync-failure">${title}: ${text}</div>`;
}
