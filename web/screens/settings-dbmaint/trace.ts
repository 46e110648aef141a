import { html, nothing, render } from "lit-html";
import type { TraceStatus } from "../../../src/routes/protocolTrace.ts";
import { switchOff } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { Form } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { Poll } from "../../runtime/polls.ts";
import { wholeNumber } from "../../runtime/readers.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { instantText } from "../../runtime/time.ts";
import { downloadLink } from "../../widgets/cells.ts";
import { ShortTable } from "../../widgets/shortTable.ts";

const POLL_MS = 10_000;
const LONGEST_MINUTES = 1440;
const KILOBYTE = 1024;
const MEGABYTE = KILOBYTE * KILOBYTE;

const status = { url: "protocol-trace", method: "GET" } as const;

type TraceFile = TraceStatus["files"][number];

const form = new Form(find(".j-protocol-trace"), {
  "protocol-trace-minutes": wholeNumber(1, LONGEST_MINUTES),
});
const stopButton = find<HTMLButtonElement>(".j-protocol-trace-stop");

/** What goes over the lines to the devices, in files. While one is written, its size is kept up to date. */
export function startTrace(): void {
  const files = fileTable();
  const show = (status: TraceStatus) => {
    drawState(status);
    files.show(status.files);
    if (!status.enabled) growth.stop();
  };
  const growth = new Poll(
    async () => {
      const { ok, reply } = await QueryAjax<TraceStatus>({ ...status, isPoll: true });
      if (ok && reply.data) show(reply.data);
      return ok;
    },
    () => POLL_MS,
  );
  const follow = (status: TraceStatus | null | undefined) => {
    if (!status) return;
    show(status);
    if (status.enabled) void growth.start();
  };
  form.onSubmit(async ({ "protocol-trace-minutes": minutes }, button) => {
    const start = { url: "protocol-trace/start", method: "POST", data: { minutes }, button } as const;
    follow((await runCommand<TraceStatus>(start))?.data);
  });
  stopButton.addEventListener("click", async () => {
    const stop = { url: "protocol-trace/stop", method: "POST", button: stopButton } as const;
    follow((await runCommand<TraceStatus>(stop))?.data);
  });
  void QueryAjax<TraceStatus>(status).then(({ ok, reply }) => follow(ok ? reply.data : undefined));
}

function drawState({ enabled, until, fileName, bytes }: TraceStatus): void {
  const { protocolTraceOn, protocolTraceOff } = LANG_FILE.backupPage.DbMaint;
  const state = enabled
    ? html`<span class="dot is-bad"></span>${protocolTraceOn} ${instantText(until ?? 0)}
        (${fileName}, ${formatTraceSize(bytes)})`
    : html`<span class="dot"></span>${protocolTraceOff}`;
  render(state, find(".j-protocol-trace-state"));
  switchOff(stopButton, !enabled);
}

function fileTable(): ShortTable<TraceFile> {
  const texts = LANG_FILE.backupPage.DbMaint;
  return new ShortTable(find(".j-protocol-trace-files"), {
    columns: [
      {
        title: texts.protocolTraceFile,
        cell: ({ name, active }) =>
          html`${name} ${active ? html`<span class="badge is-bad">REC</span>` : nothing}`,
      },
      { title: texts.protocolTraceDate, width: 12, cell: ({ mtime }) => instantText(mtime) },
      { title: texts.protocolTraceSize, width: 8, cell: ({ size }) => formatTraceSize(size) },
      {
        title: LANG_FILE.backupPage.files.download,
        width: 7,
        cell: ({ name }) => downloadLink(`/protocol-trace-file/${encodeURIComponent(name)}`),
      },
    ],
    emptyText: texts.protocolTraceNoFiles,
  });
}

function formatTraceSize(bytes: number): string {
  return bytes >= MEGABYTE ? `${(bytes / MEGABYTE).toFixed(1)} MB` : `${Math.ceil(bytes / KILOBYTE)} KB`;
}
