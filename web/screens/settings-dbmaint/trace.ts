/*
 * Switches the protocol trace on for a number of minutes or off, and shows its state and its
 * files. Each request to start or stop, and the first question, goes through one path that drops
 * outdated answers, draws the status and starts the poll if the trace is on. The poll draws
 * through the same function, and that stops it as soon as a status says the trace is off.
 */
import { html, nothing, render } from "lit-html";
import type { TraceStatus } from "../../../src/routes/protocolTrace.ts";
import { switchOff } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { Form } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { askUntilOk, Poll } from "../../runtime/polls.ts";
import { wholeNumber } from "../../runtime/readers.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { instantText } from "../../runtime/time.ts";
import { downloadLink } from "../../widgets/cells.ts";
import { ShortTable } from "../../widgets/shortTable.ts";

const POLL_MS = 10_000;
/**
 * A whole day: 24 * 60 minutes.
 */
const LONGEST_MINUTES = 1440;
const KILOBYTE = 1024;
const MEGABYTE = KILOBYTE * KILOBYTE;

/**
 * Within this module the name hides the browser's own URL class.
 */
const URL = "protocol-trace";

type TraceFile = TraceStatus["files"][number];

const form = new Form(find(".j-protocol-trace"), {
  "protocol-trace-minutes": wholeNumber(1, LONGEST_MINUTES),
});
const stopButton = find<HTMLButtonElement>(".j-protocol-trace-stop");

/** What goes over the lines to the devices, in files. While one is written, its size is kept up to date. */
export function startTrace(): void {
  const files = fileTable();
  /** Once it has been switched on or off, what was asked before that tells nothing. */
  const answers = new LatestAnswer();
  const show = (status: TraceStatus) => {
    drawState(status);
    files.show(status.files);
    // This also ends the poll when the trace was switched off without this page.
    if (!status.enabled) growth.stop();
  };
  const growth = new Poll(
    async () => {
      // Taken before the request goes out, so a start or stop made meanwhile makes this answer
      // outdated.
      const isNews = answers.poll();
      const { ok, reply } = await QueryAjax<TraceStatus>({ url: URL, method: "GET", isPoll: true });
      if (ok && reply.data && isNews()) show(reply.data);
      return ok;
    },
    () => POLL_MS,
  );
  // The request is already on its way when it is handed in. Opening a new answer before the wait
  // is what outdates the earlier ones: after a start and a quick stop, only the reply to the stop
  // is drawn.
  const follow = async (request: Promise<TraceStatus>) => {
    const isNews = answers.open();
    const status = await request;
    if (!isNews()) return;
    show(status);
    if (status.enabled) void growth.start();
  };
  const change = async (action: "start" | "stop", button: HTMLElement, data?: object) => {
    const reply = await runCommand<TraceStatus>({ url: `${URL}/${action}`, method: "POST", data, button });
    // A command without data in its reply tells nothing about the trace, so the state is asked for
    // instead. Callers thus get a status in either case.
    return reply?.data ?? askUntilOk<TraceStatus>(URL);
  };
  form.onSubmit(({ "protocol-trace-minutes": minutes }, button) =>
    follow(change("start", button, { minutes })),
  );
  stopButton.addEventListener("click", () => follow(change("stop", stopButton)));
  void follow(askUntilOk<TraceStatus>(URL));
}

function drawState({ enabled, until, fileName, bytes }: TraceStatus): void {
  const { protocolTraceOn, protocolTraceOff } = LANG_FILE.backupPage.DbMaint;
  // A missing end time falls back to 0, as the formatter needs a number.
  const state = enabled
    ? html`<span class="dot is-bad"></span>${protocolTraceOn} ${instantText(until ?? 0)}
        (${fileName}, ${formatTraceSize(bytes)})`
    : html`<span class="dot"></span>${protocolTraceOff}`;
  render(state, find(".j-protocol-trace-state"));
  // Stopping is possible only while a trace is on.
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
  // Kilobytes are rounded up, so a file of 1 byte shows 1 KB and only an empty one 0 KB. From
  // 1,048,576 bytes on there is one decimal: 1,572,864 bytes give 1.5 MB.
  return bytes >= MEGABYTE ? `${(bytes / MEGABYTE).toFixed(1)} MB` : `${Math.ceil(bytes / KILOBYTE)} KB`;
}
