/*
 * Checks where the firmware button leads for each model, and how the dialog follows an update
 * until its end is known. Most tests run on canned device lists and a canned status, so that lost
 * answers, errors and restarts can be staged, and the last one updates a simulated converter
 * through the real server. `button` finds the button in a row, and `load` goes on from there to
 * the chosen file, after which the page asks for the status again and again.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, expect, test } from "vitest";
import { answer, controllerRecord, converterRecord, tableOf } from "../support/deviceRecords.ts";
import { holdBack, Pages, root } from "../support/pages.ts";

const PATH = "/device-management.html";
const STATUS = "GET /converter/firmware/status";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

/**
 * Changes a stock record without losing its other fields: `info` and `line` are spread one level
 * down, since a plain spread would replace them whole.
 */
const converter = (id: number, type: string, line: object = {}, firmwareVersion = "3.0") => {
  const record = converterRecord(id);
  return { ...record, info: { ...record.info, type, firmwareVersion }, line: { ...record.line, ...line } };
};
const controller = (id: number, type: string, carrier: object = {}) => {
  const record = controllerRecord(id);
  return { ...record, type, converter: { ...record.converter, address: "192.168.10.20", ...carrier } };
};

/**
 * Rows are found by serial number: converters 1 to 7 show 211 to 217, and controllers 1 to 7 show
 * 4682 to 4688. Version 3.0 or none leads converters of the first model to an upload, and 4.1 to
 * the converter's own page.
 */
const replies = {
  "GET /converters": tableOf([
    converter(1, "K480-WEB"),
    converter(2, "K480-WEB", {}, "4.1"),
    converter(3, "K480-WEB", {}, ""),
    converter(4, "Another", { address: "gate-4.example" }),
    converter(5, "Another", { type: "SERIAL", address: "/dev/ttyUSB0" }),
    converter(6, "W-2T WiFi", { address: "10.0.0.5/?token=1" }),
    { ...converter(7, "K480-WEB"), status: "DISCONNECTED" },
  ]),
  "GET /controllers": tableOf([
    controller(1, "W-2T Net 16000"),
    controller(2, "W-2T Net", { type: "Solvo-II EH WEB" }),
    controller(3, "Solvo-II WiFi", { type: "SERIAL-1", address: "COM3" }),
    controller(4, "Vantel Net"),
    controller(5, "Solvo-VI NFC K Net"),
    controller(6, "V-6 EHT Net"),
    { ...controller(7, "W-2T Net"), busy: { operation: "READ_EVENTS", progress: 1, total: 2 } },
  ]),
  "POST /converter/1/firmware": answer({}, "CONVERTER_FIRMWARE_UPDATE_START"),
};

/**
 * Rows that are out of sight are skipped, so a text can't match in a list that isn't shown.
 */
const button = (page: Page, text: string) =>
  page.locator("tbody tr:visible", { hasText: text }).locator(".j-btn-firmware");
const showControllers = (page: Page) => page.getByRole("radio", { name: "Controllers", exact: true }).check();

/**
 * The content doesn't matter where the server's answer is canned, so zeros will do.
 */
const file = { name: "new.rom", mimeType: "application/octet-stream", buffer: Buffer.alloc(64) };

/** From the button in the row to the choice of the file. */
async function load(page: Page, text: string, chosen = file): Promise<void> {
  await button(page, text).click();
  const choose = page.getByRole("button", { name: "Choose a file" });
  // The wait is set up before the click, or the file chooser could open unheard.
  const [choosing] = await Promise.all([page.waitForEvent("filechooser"), choose.click()]);
  await choosing.setFiles(chosen);
}

const dialog = (page: Page) => page.locator("#firmware-converters-modal");

/** What a click on the button leads to: the address of a page, or the text of a dialog or a toast. */
async function outcome(page: Page, text: string): Promise<string> {
  const told = page.locator("dialog[open] .dialog-title, .toast-message").last();
  // What the button before has said may still be there.
  await page.locator(".toast-message").evaluateAll((toasts) => {
    for (const toast of toasts) toast.remove();
  });
  // The wait for a new page also begins before the click. Whichever loses the race may time out
  // later, but the race has taken that failure over, so it disturbs no other step.
  const popup = page.waitForEvent("popup");
  await button(page, text).click();
  const result = await Promise.race([
    popup.then((opened) => opened.url()),
    told.waitFor().then(() => told.innerText()),
  ]);
  // An open dialog would cover the rows, so it is closed before the next button is tried.
  await page.keyboard.press("Escape");
  return result;
}

test("each model is updated in its own way", async () => {
  const page = await pages.open(PATH, { login: root, replies });
  // Pages of converters are answered with nothing, so no request leaves for these addresses. The
  // route belongs to the context, for one on the page wouldn't cover the first request of a popup.
  await page.context().route(/192\.168|gate-4/, (route) => route.fulfill({ body: "" }));
  const upload = "Update the firmware of the converter";
  expect(await outcome(page, "s/n: 211")).toBe(upload);
  expect(await outcome(page, "s/n: 212")).toBe("http://192.168.10.20/");
  expect(await outcome(page, "s/n: 213")).toBe(upload);
  expect(await outcome(page, "s/n: 214")).toBe("http://gate-4.example/");
  expect(await button(page, "s/n: 215").isDisabled()).toBe(true);
  // What stands there is no address, and opens nothing.
  await button(page, "s/n: 216").click();
  // This converter is disconnected, whereas 215 above hangs on a serial line and has no web page.
  expect(await button(page, "s/n: 217").isDisabled()).toBe(true);

  await showControllers(page);
  expect(await outcome(page, "s/n: 4682")).toBe("Update the firmware of the controller");
  expect(await outcome(page, "s/n: 4683")).toBe("http://192.168.10.20/");
  // This controller hangs on a serial port, so there is no address to open, and a toast says so.
  expect(await outcome(page, "s/n: 4684")).toContain("is unknown");
  expect(await outcome(page, "s/n: 4685")).toBe("Update the firmware of a Vantel Net over USB");
  expect(await outcome(page, "s/n: 4686")).toBe("Update the firmware of a Solvo-VI (NFC K Net)");
  expect(await outcome(page, "s/n: 4687")).toContain("can't be updated over the bus");
  // The controller is busy reading its events.
  expect(await button(page, "s/n: 4688").isDisabled()).toBe(true);
  // The page itself and the three opened from 212, 214 and 4683. A page from 216 would make it
  // five.
  expect(page.context().pages()).toHaveLength(4);
}, 60_000);

test("the update looks right", async () => {
  // A status that stays at 37 percent gives the same picture each time.
  const visit = {
    login: root,
    replies: { ...replies, [STATUS]: answer({ status: "progress", percent: 37 }) },
  };
  await pages.shoot("firmware-question", PATH, visit, (page) => button(page, "s/n: 211").click());
  await pages.shoot("firmware-progress", PATH, visit, async (page) => {
    await load(page, "s/n: 211");
    await page.getByText("37%").waitFor();
  });
  await pages.shoot("firmware-guide", PATH, visit, async (page) => {
    await showControllers(page);
    await button(page, "s/n: 4686").click();
  });
}, 120_000);

test("a file that is refused late closes no question about another device", async () => {
  const page = await pages.open(PATH, { login: root, replies });
  // Takes the place of the canned answer that lets the update start.
  await page.route("**/converter/1/firmware", (route) => route.fulfill({ status: 500, json: { code: 500 } }));
  const refuse = await holdBack(page, /converter\/1\/firmware/);
  await load(page, "s/n: 211");
  // The first dialog is closed while its answer is still held back, and a question about 213 is
  // opened. The late refusal may show a toast, but must leave that question open.
  await page.keyboard.press("Escape");
  await button(page, "s/n: 213").click();
  await refuse();
  await page.locator(".toast-message").waitFor();
  expect(await page.getByRole("button", { name: "Choose a file" }).isVisible()).toBe(true);
});

test("the dialog stays through lost answers until the end is known", async () => {
  // The reply is a function that reads this variable at each request, so an assignment below
  // changes what the page hears next.
  let status: object = answer({ status: "progress", percent: 0 });
  const page = await pages.open(PATH, { login: root, replies: { ...replies, [STATUS]: () => status } });
  await load(page, "s/n: 211");
  await dialog(page).getByText("Starting the bootloader").waitFor();
  // Browsers may close a dialog on a repeated Escape even if the page has prevented the first, so
  // one press would prove too little.
  for (let time = 0; time < 4; time++) await page.keyboard.press("Escape");
  status = { code: 500, messageCode: "DEFAULT_MESSAGE" };
  // Without this wait the status could change again before the page has met the failure at all.
  await page.waitForResponse((response) => response.status() === 500);
  status = answer({ status: "progress", percent: 41 });
  await dialog(page).getByText("do not turn off the power").waitFor();
  expect(await dialog(page).getByRole("button", { name: "OK" }).isDisabled()).toBe(true);
  status = answer({ status: "error", percent: null, message: "No answer" });
  await dialog(page).getByText("No answer The system log tells more.").waitFor();
  // Enter must reach the button, which the error has enabled, and closing the dialog loads the
  // list anew.
  const refreshed = page.waitForRequest(/\/converters\?/);
  await page.keyboard.press("Enter");
  await refreshed;
  expect(await dialog(page).isVisible()).toBe(false);
});

test("an update that a restart of the server has cut off before it began ends as failed", async () => {
  // Idle is what a server says that knows of no update, though the page has just started one.
  const idle = answer({ status: "idle", percent: 0 });
  const page = await pages.open(PATH, { login: root, replies: { ...replies, [STATUS]: idle } });
  // With a clock of its own the page can be taken through the seconds without waiting for them.
  await page.clock.install();
  await load(page, "s/n: 211");
  const ok = dialog(page).getByRole("button", { name: "OK" });
  // One second on the page's clock has to bring the next question, and the wait for its answer is
  // set up first.
  const askAgain = () => Promise.all([page.waitForResponse(/firmware\/status/), page.clock.runFor(1000)]);
  await askAgain();
  await askAgain();
  // Two idle answers don't count as a failure yet, for the update may still be about to begin.
  expect(await ok.isDisabled()).toBe(true);
  await page.clock.runFor(15_000);
  // Each try moves the clock by another second, so the page can go on asking until it gives up and
  // enables the button.
  await expect.poll(() => page.clock.runFor(1000).then(() => ok.isEnabled())).toBe(true);
  await dialog(page).getByText("The system log tells more.").waitFor();
});

test("a simulated converter gets its next firmware", async () => {
  const browser = await pages.server.asRoot();
  // The converter is a simulated one that listens on this machine, so the file travels the whole
  // way through the server.
  const line = { type: "TCP", address: "127.0.0.1", port: pages.site.port };
  await browser.send("POST", "/converter", { info: {}, line });
  const page = await pages.open(PATH, { login: root });
  // Kept from before the update, as the site's own value changes with it.
  const version = pages.site.firmware.version;
  // It tells its model a moment after it has connected, and the button goes by that.
  await page.locator("tr.tr-success", { hasText: `Firmware: ${version}` }).waitFor();
  // Here the content counts, so the site makes the image that its converter will accept.
  await load(page, "CONNECTED", { ...file, buffer: Buffer.from(pages.site.rom(2000)) });
  await dialog(page).getByText("The firmware has been updated").waitFor({ timeout: 90_000 });
  await dialog(page).getByRole("button", { name: "OK" }).click();
  // The device is asked first and the page afterwards, so a page that merely claims success would
  // fail.
  expect(pages.site.firmware.version).not.toBe(version);
  await page.getByText(`Firmware: ${pages.site.firmware.version}`).waitFor();
}, 150_000);
