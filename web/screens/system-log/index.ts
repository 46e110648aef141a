/*
 * Shows the server's journal as a table, coloured by severity, and lets the user clear it. The
 * table is made once the language texts are ready and is handed to the clear button, which deletes
 * on the server and then reloads that same table.
 */
import "./index.css";
import { html } from "lit-html";
import type { JournalEntry } from "../../../src/routes/syslogController.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { instantText } from "../../runtime/time.ts";
import { ChangeQtyEvent } from "../../widgets/eventCount.ts";
import { type Column, PagedTable } from "../../widgets/table.ts";

/**
 * The key type is unknown so that any facility can be looked up, null included. One that isn't
 * listed gives undefined, and its row gets no tint.
 */
const tints = new Map<unknown, string>([
  ["ERROR", "tr-danger"],
  ["WARN", "tr-warning"],
  ["INFO", "tr-success"],
]);

document.addEventListener("lang-ready", () => {
  const table = GetSystemLog();
  onClick(find(".j-clear"), (button) => DeleteSystemLog(button, table));
});

/** What the server has noted of its own work. */
function GetSystemLog(): PagedTable<JournalEntry> {
  return new PagedTable<JournalEntry>(find(".j-table"), {
    url: "syslog",
    columns: columns(),
    key: ({ id }) => id,
    row: ({ facility }) => ({ class: tints.get(facility) }),
    order: [0, "desc"],
    length: 100,
    isJournal: true,
    refreshButton: find(".j-refresh"),
    // Passes the range and the total on to the counter after each draw. Offset and limit are
    // turned into numbers first.
    onDraw: ({ offset, limit, recordsTotal }) => ChangeQtyEvent(Number(offset), Number(limit), recordsTotal),
  });
}

/** The journal is shown anew after a failure too: a part of it may be gone. */
function DeleteSystemLog(button: HTMLElement, table: PagedTable<JournalEntry>): Promise<boolean> {
  // Deletion and reload run under one busy state, so the button isn't released between them.
  return whileBusy(button, async () => {
    // The result is not looked at, so the reload follows a refused deletion as well.
    await runCommand({ url: "syslog", method: "DELETE", message: null });
    return table.reload();
  });
}

function columns(): Column<JournalEntry>[] {
  const { time, module, subModule, facility, user, ip, message } = LANG_FILE.logPage;
  // These names are the column titles. Inside the cells, `time`, `facility` and the like are the
  // entry's own values and hide them.
  return [
    { name: "time", title: time, width: 8, cell: ({ time }) => time && instantText(time, true) },
    {
      name: "module",
      title: module,
      width: 11,
      cell: (entry) => twoLines(entry.module, `${subModule}: ${entry.subModule}`),
    },
    {
      name: "facility",
      title: facility,
      width: 16,
      cell: ({ facility, messageKey }) => twoLines(facility, messageKey),
    },
    { name: "user", title: user, width: 7, cell: ({ user }) => user },
    { name: "ip", title: ip, width: 8, cell: ({ ip }) => ip },
    { name: "message", title: message, class: "log-message", cell: ({ message }) => message },
  ];
}

/**
 * The first line stands out, the second adds detail, such as the message key below the facility.
 */
function twoLines(main: string | null, below: string | null) {
  return html`<div><div class="cell-main">${main}</div><div>${below}</div></div>`;
}
