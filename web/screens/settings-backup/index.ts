/*
 * Sets up the backup page once the texts of the language are ready: the schedule, the table of
 * copies and the button that forces a new one. One function that follows the latest copy is shared
 * by the button and the table's refresh, so both bring its state up to date. The table and the
 * button are wired without waiting for the server, while the schedule appears only after the
 * server has said that backups are supported.
 */
import "./index.css";
import type { BackupFile, BackupProgress } from "../../../src/routes/backupSystemController.ts";
import type { Settings } from "../../../src/routes/SysytemSettingsController.ts";
import { runCommand } from "../../runtime/command.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { instantText } from "../../runtime/time.ts";
import { downloadLink } from "../../widgets/cells.ts";
import { Schedule } from "../../widgets/schedule.ts";
import { type Column, PagedTable } from "../../widgets/table.ts";
import { formatSize } from "./fileSize.ts";
import { watchLatestCopy } from "./latestCopy.ts";

document.addEventListener("lang-ready", () => {
  void GetSettingsBackup();
  const followCopy = watchLatestCopy();
  listFiles(followCopy);
  onClick(find(".j-start-backup"), (button) =>
    runCommand({ url: "backup/forceStart", method: "POST", button, refresh: followCopy }),
  );
});

async function GetSettingsBackup(): Promise<void> {
  const schedule = new Schedule(find(".j-backup-config"), {
    name: "time",
    schedule: "backup_system_schedule",
    state: "backup_system_state",
    validation: "backup/validate",
    isQuiet: true,
  });
  // Both requests run side by side, but nothing is shown or hidden before both have answered.
  const [settings, { isSupported }] = await Promise.all([
    askUntilOk<Settings>("system-settings"),
    askUntilOk<BackupProgress>("backup/progress"),
  ]);
  find(".j-backup-config").hidden = !isSupported;
  find(".j-not-copied").hidden = isSupported;
  find(".j-start-backup").hidden = !isSupported;
  if (isSupported) schedule.show(settings);
}

/** The copies of the database, newest first. */
function listFiles(followCopy: () => Promise<void>): void {
  const table: PagedTable<BackupFile> = new PagedTable(find(".j-table"), {
    id: "system-backup-table",
    url: "backup/fileList",
    columns: columns(),
    key: ({ file }) => file,
    length: 25,
    hasSearch: false,
    refreshButton: find(".j-refresh"),
    // The table is named inside its own options. That works because this function runs only later,
    // when the constant has its value.
    refresh: () => Promise.all([followCopy(), table.reload()]),
    emptyText: LANG_FILE.backupPage.files.empty,
  });
}

function columns(): Column<BackupFile>[] {
  const { id, date, size, download } = LANG_FILE.backupPage.files;
  // The number shown is one higher than the id, so id 0 appears as 1.
  const texts = [
    { name: "id", title: id, width: 6, cell: ({ id }: BackupFile) => id + 1 },
    { name: "date", title: date, cell: ({ stats }: BackupFile) => instantText(stats.birthtimeMs) },
    { name: "size", title: size, cell: ({ stats }: BackupFile) => formatSize(stats.size) },
    {
      name: "download",
      title: download,
      width: 7,
      // Encoding keeps a name with a space, a slash or a # within one segment of the path.
      cell: ({ file }: BackupFile) => downloadLink(`/backup-file/${encodeURIComponent(file)}`),
    },
  ];
  return texts.map((column) => ({ ...column, isSortable: false }));
}
