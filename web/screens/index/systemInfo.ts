/*
 * Shows facts about the server and the counts of its records, and lets the user copy or send them.
 * startInfo draws the tables empty, waits for the first answer, draws again and then starts a poll
 * that redraws them. Everything goes through draw, which rebuilds the rows from host and records,
 * and the copied text is taken from the page as drawn. The box, found when the module loads, is
 * shared by all of these.
 */
import { html, render } from "lit-html";
import type { SystemInfo } from "../../../src/routes/systemInfo.ts";
import { runCommand } from "../../runtime/command.ts";
import { copyText } from "../../runtime/copying.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { askUntilOk, Poll } from "../../runtime/polls.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { tell } from "../../runtime/tips.ts";

/**
 * 1,073,741,824 bytes.
 */
const GIGABYTE = 1024 ** 3;

const RELOAD_MS = 60_000;

/**
 * A platform that isn't a key here is shown under the name the server gave.
 */
const systems = new Map([
  ["darwin", "MacOS | iOS"],
  ["linux", "Linux"],
  ["Windows_NT", "Windows"],
  ["WindowsNT", "Windows"],
  ["win32", "Windows"],
  ["aix", "IBM AIX"],
]);

/**
 * The label is known at once, but the reader needs an answer, so draw calls it only when there is
 * one.
 */
type Fact = [label: string, read: (info: SystemInfo) => string];

/**
 * Looked up as soon as the module runs, so the element must already be in the document.
 */
const box = find(".j-system-info");

/** What the server runs on, and how much it manages. */
export async function startInfo(): Promise<SystemInfo> {
  box.hidden = false;
  onClick(find(".j-copy", box), CopyToClipboard);
  onClick(find(".j-send", box), sendInfo);
  // The first drawing has no values: it shows the labels with progress bars and keeps the copy
  // button disabled.
  draw();
  const info = await askUntilOk<SystemInfo>("sysinfo", { defaultMessage: "MESSAGE_GET_SYSTEM_INFO" });
  draw(info);
  // Polling begins only after the first answer, so the two don't ask side by side. It isn't
  // awaited, as the caller needs the info now.
  void new Poll(keepUp, () => RELOAD_MS).start();
  return info;
}

/** The page stays open for days, and tells how many doors answer. */
async function keepUp(): Promise<boolean> {
  // When this fails, the last values stay on the page instead of turning back into progress bars.
  // The result tells the poll whether the server answered.
  const { ok, reply } = await QueryAjax<SystemInfo>({ url: "sysinfo", method: "GET", isPoll: true });
  if (ok && reply.data) draw(reply.data);
  return ok;
}

/** Until the values have come, each place shows that they are on their way. */
function draw(info?: SystemInfo): void {
  const bar = html`<div class="progress progress-sm"><div class="progress-bar progress-bar-indeterminate"></div></div>`;
  const row = ([label, read]: Fact) => html`
    <tr><th scope="row">${label}:</th><td>${info ? read(info) : bar}</td></tr>
  `;
  const facts = html`
    <table class="system-facts"><tbody>${host().map(row)}</tbody></table>
    <table class="system-facts"><tbody>${records().map(row)}</tbody></table>
  `;
  render(facts, find(".j-facts", box));
  // Until there are values, copying would yield labels with nothing after them.
  find<HTMLButtonElement>(".j-copy", box).disabled = !info;
  find(".j-machine-id", box).textContent = info ? processBigNumbers(info.id) : "";
}

function host(): Fact[] {
  const texts = LANG_FILE.systemInfo;
  // Rounded down: 8,000,000,000 bytes are about 7.45 and show as 7, and anything below one
  // gigabyte shows as 0.
  const gigabytes = (bytes: number) => `${Math.floor(bytes / GIGABYTE)}${texts.Gi}`;
  return [
    [
      texts.cpu,
      ({ fpInfo: { cpuManufacturer, brand, arch, cores } }) =>
        `${cpuManufacturer} ${brand} (${arch}); ${texts.CoreCount}: ${cores} ${texts.pcs}`,
    ],
    [texts.kernelInformation, ({ osInfo }) => osInfo.version],
    [
      texts.ram,
      ({ osInfo: { totalmem, freemem } }) =>
        `${texts.Overall}: ${gigabytes(totalmem)}; ${texts.free}: ${gigabytes(freemem)};`,
    ],
    [texts.disk, ({ fpInfo }) => fpInfo.hdds.join(",\n")],
    [texts.Platform, ({ osInfo }) => `${systems.get(osInfo.platform) ?? osInfo.platform} ${osInfo.release}`],
    [texts.browserInformation, ({ browser }) => `${browser.name} ${browser.version}`],
  ];
}

function records(): Fact[] {
  const texts = LANG_FILE.systemInfo;
  return [
    [texts.converterCount, ({ dbInfo }) => formatDevicesCount(dbInfo.cvtActive, dbInfo.cvtOnline)],
    [texts.controllerCount, ({ dbInfo }) => formatDevicesCount(dbInfo.ctrActive, dbInfo.ctrOnline)],
    [texts.cardCount, ({ dbInfo }) => processBigNumbers(dbInfo.idnum)],
    [texts.employeeCount, ({ dbInfo }) => processBigNumbers(dbInfo.empnum)],
    [texts.departmentCount, ({ dbInfo }) => processBigNumbers(dbInfo.depnum)],
    [texts.logEntryCount, ({ dbInfo }) => processBigNumbers(dbInfo.evnum)],
  ];
}

/**
 * With 1200 active and 950 online this gives "1 200 / 950".
 */
function formatDevicesCount(active: number, online: number): string {
  return `${processBigNumbers(active)} / ${processBigNumbers(online)}`;
}

/** "1 234 567" */
function processBigNumbers(count: number): string {
  // A space goes wherever the digits left to the end make up whole groups of three: in 1234567
  // that is after the 1 and after the 4. The \B rules out the very start, or 123456 would begin
  // with a space.
  return String(count).replace(/\B(?=(\d{3})+$)/g, " ");
}

function CopyToClipboard(button: HTMLElement): void {
  const { systemInformation, copied } = LANG_FILE.systemInfo;
  // Read from the page, so the copy has the same grouping of digits and the same language as what
  // the user sees.
  const head = `${systemInformation} ${find(".j-machine-id", box).textContent}`;
  // Each table row becomes one line, its label and value joined by a space. The rows of both
  // tables are taken, in the order of the page.
  const rows = [...box.querySelectorAll("tr")].map(({ cells }) =>
    Array.from(cells, ({ textContent }) => textContent).join(" "),
  );
  // The tip appears only if copyText reports success.
  if (copyText([head, ...rows].join("\n"))) tell(button, copied);
}

/**
 * The command's own message is turned off with null, and success is told by a tip at the button
 * instead.
 */
async function sendInfo(button: HTMLElement): Promise<void> {
  const { successSent, sendToDevs } = LANG_FILE.systemInfo;
  const sent = await runCommand({
    url: "sysinfosend",
    method: "GET",
    button,
    about: sendToDevs,
    message: null,
    defaultMessage: "MESSAGE_GET_SEND_SYSTEM_INFO",
  });
  if (sent) tell(button, successSent);
}
