/*
 * Drives the page for converters and controllers in a browser. The first group works against a
 * simulated site, and its tests build on each other: what the first adds, the next ones rename,
 * change and finally delete. Nearly all others replace chosen requests with prepared replies. Each
 * test calls open first, which sets the shared page that the small helpers look up anew at each
 * call. Lists reload about every three seconds, so tests that install a clock move it on by 3000
 * to bring about the next reload.
 */
import type { Page, Request } from "playwright-core";
import { afterEach, beforeAll, describe, expect, test } from "vitest";
import { answer, controllerRecord, converterRecord, tableOf } from "../support/deviceRecords.ts";
import { Pages, root } from "../support/pages.ts";

const PATH = "/device-management.html";

let pages: Pages;
let page: Page;

beforeAll(async () => {
  // The complaints of the simulated site are looked at after the server has stopped, so that those
  // of the last requests count too.
  pages = await Pages.start();
  return async () => {
    await pages.stop();
    expect(pages.site.complaints).toEqual([]);
  };
});

afterEach(() => pages.closeAll());

/**
 * The keys of replies are a method and a path, such as "GET /converters". A value is sent as it
 * is, while a function is called for each request and can answer differently over time.
 */
const open = async (replies: Record<string, unknown> = {}) => {
  page = await pages.open(PATH, { login: root, replies });
};
/**
 * The exact name matters: without it "Refresh" would also match "The list has stopped refreshing.
 * Refresh", and a list that has failed would look like one that works.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const textbox = (name: string) => page.getByRole("textbox", { name });
/**
 * The tables of both tabs can be in the page at once, so rows of the hidden one are left out.
 */
const row = (text: string) => page.locator("tbody tr:visible", { hasText: text });
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).waitFor();
const showControllers = () => page.getByRole("radio", { name: "Controllers", exact: true }).check();
const focused = () => page.evaluate("document.activeElement.ariaLabel");

/** Counts what the page sends, and keeps the last body. */
function listen(method: string, path: string) {
  const heard = { times: 0, body: undefined as unknown };
  page.on("request", (request) => {
    // Compares the path alone, so the query of a request plays no part.
    if (request.method() !== method || new URL(request.url()).pathname !== path) return;
    heard.times++;
    heard.body = request.postDataJSON();
  });
  return heard;
}

describe("with a simulated site", () => {
  test("a converter and a controller come into the system, and the keyboard opens the door", async () => {
    await open();
    // The page is loaded again after the clock is installed, so that its timers start on that
    // clock.
    await page.clock.install();
    await page.reload();
    await page.getByText("No converter has been added or found yet").waitFor();
    await button("Add").click();
    await page.getByLabel("Address").fill("127.0.0.1");
    await page.getByLabel("Port").fill(String(pages.site.port));
    await page.keyboard.press("Enter");
    await toast("Converter added");
    await page.locator("tr.tr-success", { hasText: "CONNECTED" }).waitFor();

    await button("Show the controllers").click();
    // Enter is pressed on the button itself, which disappears once the controller is added. The
    // focus has to stay within the row.
    await row("s/n: 4682").getByRole("button", { name: "Add" }).press("Enter");
    await toast("Controller added");
    await row("s/n: 4682").locator(":focus").waitFor();
    await row("s/n: 4682").filter({ hasText: "ONLINE" }).waitFor();
    await expect.poll(() => row("s/n: ").count()).toBe(4);

    const door = row("s/n: 4682").getByRole("button", { name: "Open the door for exit" });
    // A new controller is busy with its cards for a moment.
    await expect.poll(() => door.isEnabled()).toBe(true);
    await door.focus();
    await page.keyboard.press("Enter");
    await toast("4682: The doors are open");
    // One press of Enter has made one event in the controller, so the door was opened once and for
    // real.
    expect(pages.site.controller(4682).events()).toHaveLength(1);
    // Three reloads draw the rows anew. The wait for each response starts together with the clock,
    // or a quick answer would be missed.
    for (let reload = 0; reload < 3; reload++)
      await Promise.all([page.waitForResponse(/\/controllers\?/), page.clock.runFor(3000)]);
    expect(await focused()).toBe("Open the door for exit");
  }, 60_000);

  test("the settings of a controller that hasn't been on line are stored, and its lock times once it has told them", async () => {
    const controller = pages.site.controller(4682);
    // Cut off before the page opens, so the server has never heard the lock times of this
    // controller.
    controller.offline();
    await open();
    await showControllers();
    await row("NO CONNECTION").getByRole("button", { name: "Show the controller" }).click();
    const save = page.locator(".j-save-settings");
    const time = page.getByLabel("Unlock for, sec");
    await time.waitFor();
    // An unknown time can't be edited, yet the name beside it can be saved.
    expect(await time.isDisabled()).toBe(true);
    await textbox("Name").fill("Back door");
    await save.click();
    await toast("Settings of the controller saved");

    await row("Back door").getByRole("button", { name: "Show the controller" }).click();
    controller.online();
    // Once the controller is back, the open card gets the time by itself, without being opened
    // again.
    await expect.poll(() => time.isEnabled(), { timeout: 30_000 }).toBe(true);
    expect(await time.inputValue()).toBe("3");
    const saving = listen("PUT", "/controller/1/params");
    await time.fill("30");
    await save.click();
    // 30 is above the limit of 25.5 seconds. The field is marked, and no request leaves the page.
    expect([await time.getAttribute("aria-invalid"), saving.times]).toEqual(["true", 0]);
    await page.getByText("From 0 to 25.5 seconds").first().waitFor();
    await textbox("Name").fill("<img src=x onerror=alert(1)>");
    // A comma is taken as a decimal point.
    await time.fill("2,5");
    await save.click();
    await toast("Settings of the controller saved");
    await row("<img src=x onerror=alert(1)>").waitFor();
    // The controller holds tenths of a second, so 2.5 seconds arrive as 25.
    expect(controller.memory(0xa0, 0)[0]).toBe(25);
    expect(await focused()).toBe("Show the controller");
  }, 90_000);

  test("an older card puts back nothing that a colleague has changed, and is none by its own saves", async () => {
    await open();
    await showControllers();
    const openCard = () => row("s/n: 4682").getByRole("button", { name: "Show the controller" }).click();
    // This locator stays with the page of this moment, so it still means the older card after the
    // page variable has been changed.
    const mode = page.locator(".j-period-1 [name=mode]");
    const saveHours = async (code: string) => {
      await mode.selectOption(code);
      await page.locator(".j-save-zones").click();
    };
    await openCard();
    // Two saves in a row from the same card. If the card didn't keep up with its own first save,
    // the second would be turned down as outdated. The hours end with mode 0.
    for (const code of ["2", "0"]) {
      const saved = page.waitForResponse(/modeZones\?/);
      await saveHours(code);
      expect((await saved).status()).toBe(200);
    }
    // Opening replaces the shared page, so the older one is kept here and put back once the
    // colleague is done.
    const mine = page;
    await open();
    await showControllers();
    await row("s/n: 4682").getByRole("button", { name: "Show the controller" }).click();
    await textbox("Name").fill("Colleague's door");
    await page.locator(".j-save-settings").click();
    await toast("Settings of the controller saved");
    await page.context().close();
    page = mine;

    // The older card knows nothing of the new name, so its save is refused and mode 1 never
    // reaches the server.
    await saveHours("1");
    await page.getByText("This record has changed").waitFor();
    await page.keyboard.press("Escape");
    // The settings are refused in the same way, and the message offers to load the record.
    await page.locator(".j-save-settings").click();
    await button("Load the record").click();
    await expect.poll(() => textbox("Name").inputValue()).toBe("Colleague's door");
    // Loading replaces the unsaved choice of 1 by the stored 0. After that the card is up to date,
    // and the last save goes through.
    await expect.poll(() => mode.inputValue()).toBe("0");
    await page.locator(".j-save-settings").click();
    await toast("Settings of the controller saved");
  }, 90_000);

  test("nothing is sent to a door during a fire", async () => {
    await open();
    await showControllers();
    page.on("dialog", (dialog) => dialog.accept());
    await button("Activate fire mode").click();
    // The lock of the page has to be in place before the door is tried.
    await page.locator("body.fire-mode-lock").waitFor();
    const doors = listen("POST", "/converter/1/controller/1/door");
    await button("Open the door for entry").click();
    // The button can still be clicked, so that the user gets an explanation. Only the cursor shows
    // beforehand that it won't work.
    const pointer = 'getComputedStyle(document.querySelector(".j-btn-door")).cursor';
    expect(await page.evaluate(pointer)).toBe("not-allowed");
    await toast("Devices can't be controlled while fire mode is active");
    expect(doors.times).toBe(0);
    await button("Deactivate fire mode").click();
    // The fire mode lives in the server. The next test would meet a locked page if this one ended
    // before it is off.
    await button("Activate fire mode").waitFor();
  });

  test("a controller goes only once its model is typed", async () => {
    await open();
    await showControllers();
    const remove = page.getByRole("dialog").getByRole("button", { name: "Delete" });
    await row("ONLINE").getByRole("button", { name: "Delete" }).click();
    // Typed without a click into the field: the dialog has to put the focus there itself.
    await page.keyboard.type("w-2t net");
    // Small letters aren't accepted, but the space after the right name below does no harm.
    expect(await remove.isDisabled()).toBe(true);
    await page.keyboard.press("Control+A");
    await page.keyboard.type("W-2T Net ");
    await page.keyboard.press("Enter");
    await toast("Controller deleted");
    await row("ONLINE").waitFor({ state: "detached" });
  });
});

describe("the form of a converter", () => {
  const line = { type: "TCP", address: "10.0.0.5", port: 1000 };
  // The further fields come last, so a line given there replaces the default one as a whole.
  const stored = (id: number, type: string, fields: object = {}) =>
    converterRecord(id, { status: "DISCONNECTED", line: { ...line, type }, ...fields });
  // One converter of each kind of line, since the form shows different fields for them and each
  // has to come back unchanged.
  const list = [
    stored(1, "TCP"),
    stored(2, "SERVER"),
    stored(3, "PROXY", { line: { ...line, type: "PROXY", authKeySet: true } }),
    stored(4, "SERIAL", { line: { type: "SERIAL", address: "/dev/ttyUSB0", port: 115_200 } }),
  ];
  const replies = { "GET /converters": answer(tableOf(list)) };

  test("sends the line back when only the name changes", async () => {
    const updates = list.map(({ id }) => [`PUT /converter/${id}`, answer({}, "CONVERTER_UPDATE_OK")]);
    await open({ ...replies, ...Object.fromEntries(updates) });
    for (const { id, name, line } of list) {
      const update = listen("PUT", `/converter/${id}`);
      await row(name).getByRole("button", { name: "Edit" }).click();
      await textbox("Name").fill("Gate");
      await page.keyboard.press("Enter");
      await page.locator("#add-converter").waitFor({ state: "hidden" });
      // The form is hidden only after the answer, so the body is there by now. It has to repeat
      // the whole line, for the proxy also the mark that a key is set.
      expect(update.body).toMatchObject({ name: "Gate", line });
    }
  });

  test("takes a proxy key alone, and then the next one", async () => {
    await open({ ...replies, "POST /converter": answer({}, "CONVERTER_ADD_OK") });
    const adding = listen("POST", "/converter");
    await button("Add").click();
    // Three of four parts aren't an address, and the port is still empty, so both fields are
    // marked and nothing is sent.
    await page.getByLabel("Address").pressSequentially("10.0.0");
    await page.keyboard.press("Enter");
    expect(await page.getByLabel("Address").getAttribute("aria-invalid")).toBe("true");
    expect(await page.getByLabel("Port").getAttribute("aria-invalid")).toBe("true");
    // A proxy needs neither address nor port, so the errors of those fields must no longer block
    // the form.
    await page.getByLabel("Type of connection").selectOption("PROXY");
    await page.getByLabel("Keep this window open").check();
    // Spaces are dropped and letters made capital, so the key goes out as 1A2B.
    await page.getByLabel("Authorization key").pressSequentially("1a 2b");
    await page.keyboard.press("Enter");
    await toast("Converter added");
    const proxy = { type: "PROXY", address: "error", port: "error", authorizationKey: "1A2B" };
    // The count of one includes the first attempt, which must not have sent anything.
    expect([adding.times, adding.body]).toMatchObject([1, { line: proxy }]);
    // The form stays open for the next converter: the tick is kept while the address is emptied.
    expect(await page.getByLabel("Keep this window open").isChecked()).toBe(true);
    expect(await page.getByLabel("Address").inputValue()).toBe("");
  });
});

describe("a list", () => {
  test("shows that its reloads fail, and goes on by itself", async () => {
    // Read at each request, so a new value changes what the next reload gets.
    let reply: unknown = answer(tableOf([converterRecord(1)]));
    await open({ "GET /converters": () => reply });
    await page.clock.install();
    await page.reload();
    await row("Converter 1").waitFor();
    reply = { code: 500, messageCode: "UNEXPTED_ERROR" };
    await page.clock.runFor(3000);
    await button("The list has stopped refreshing. Refresh").waitFor();
    // A failed reload leaves the rows that were there.
    expect(await row("Converter 1").count()).toBe(1);
    reply = answer(tableOf([converterRecord(1, { name: "Gate" })]));
    await page.clock.runFor(6000);
    await row("Gate").waitFor();
    // The plain name is back, which shows that the failure is no longer reported.
    expect(await button("Refresh").isVisible()).toBe(true);
  });

  test("opens a door once at a double click, or while Enter is held down, however quick the answer is", async () => {
    const path = "/converter/1/controller/1/door";
    await open({ "GET /controllers": tableOf([controllerRecord(1)]), [`POST ${path}`]: answer(null, "1") });
    await showControllers();
    const opening = listen("POST", path);
    await row("Door 1").getByRole("button", { name: "Open the door for exit" }).click();
    // The first click has been answered by now, so a button that is merely disabled while it waits
    // would take the second one.
    await toast("The doors are open");
    // The second half of a double click: the browser reports a click count of 2, by which the page
    // can tell it from a new click.
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    // Waits for the next reload, so that a second request would have been counted by then.
    await page.waitForResponse(/\/controllers\?/);
    expect(opening.times).toBe(1);

    const door = row("Door 1").locator(":focus");
    // Pressing down again without letting go counts as a held key. Each round waits until the
    // button is free, so it isn't being busy that holds the repeats back.
    for (let press = 0; press < 5; press++) {
      await page.keyboard.down("Enter");
      await expect.poll(() => door.getAttribute("aria-disabled")).toBe(null);
    }
    // One from the click and one from the first press of Enter. The four repeats add nothing.
    expect(opening.times).toBe(2);
  });

  test("moves nothing under the pointer while it sorts itself anew", async () => {
    const doors = [1, 2, 3, 4].map((id) => controllerRecord(id));
    const offline = { ...controllerRecord(1), status: "OFFLINE" };
    let reply = tableOf(doors);
    await open({ "GET /controllers": () => reply });
    await page.clock.install();
    await page.reload();
    await showControllers();
    const names = () => page.locator("#table-controllers .cell-name .cell-main").allInnerTexts();
    const door = row("Door 3").getByRole("button", { name: "Open the door for entry" });
    // While the pointer rests on a button, rows must not move, or a click would open the wrong
    // door.
    await door.hover();
    const place = await door.boundingBox();
    // The server now puts Door 1 last, but the page may only change its status and has to keep its
    // place.
    reply = tableOf([...doors.slice(1), offline]);
    await page.clock.runFor(3000);
    await row("Door 1").filter({ hasText: "NO CONNECTION" }).waitFor();
    expect([await names(), await door.boundingBox()]).toEqual([
      ["Door 1", "Door 2", "Door 3", "Door 4"],
      place,
    ]);
    // One that is gone leaves its place free.
    reply = tableOf([...doors.slice(2), offline]);
    await page.clock.runFor(3000);
    await row("Door 2").waitFor({ state: "detached" });
    // Door 2 is gone from above, and Door 3 still hasn't moved up.
    expect(await door.boundingBox()).toEqual(place);
    await page.mouse.move(0, 0);
    // Once the pointer has left, the order of the server takes effect and the free place closes.
    await expect.poll(names).toEqual(["Door 3", "Door 4", "Door 1"]);
  });

  test("shows no former record where a save has moved one to another page", async () => {
    // The total of 12 is more than the rows given, which makes the list one with further pages.
    const firstPage = (...ids: number[]) => ({
      ...tableOf(ids.map((id) => converterRecord(id))),
      recordsFiltered: 12,
    });
    let reply = firstPage(1, 2);
    await open({
      "GET /converters": () => answer(reply),
      "PUT /converter/1": () => {
        // The new name sorts the converter out of the first page, so the reload after the save
        // brings 2 and 3 instead.
        reply = firstPage(2, 3);
        return answer({}, "CONVERTER_UPDATE_OK");
      },
    });
    await row("Converter 1").getByRole("button", { name: "Edit" }).click();
    await textbox("Name").fill("Yard");
    await page.keyboard.press("Enter");
    await row("Converter 3").waitFor();
    expect(await row("Converter 1").count()).toBe(0);
  });

  test("shows what comes from the server as text", async () => {
    const markup = "<img src=x onerror=alert(1)>";
    await open({
      "GET /converters": answer(tableOf([converterRecord(1, { name: markup, desc: markup })])),
      "GET /controllers": tableOf([controllerRecord(1, { inSystem: false, name: markup, errorMsg: markup })]),
      "GET /converter/1/controllers/inSystem": answer([{ id: 1, name: markup, desc: markup, type: markup }]),
    });
    await row(markup).waitFor();
    await showControllers();
    // The dialog lists the controllers already in the system, which come from another request and
    // are drawn elsewhere, so they are checked as well.
    await row(markup).getByRole("button", { name: "Replace" }).click();
    await page.getByRole("dialog").getByText(markup).first().waitFor();
    // Had the markup been taken as HTML anywhere, an image element would be in the page.
    expect(await page.locator("img[src=x]").count()).toBe(0);
  });

  test("keeps the tab that was chosen", async () => {
    await open();
    await showControllers();
    await page.reload();
    await page.locator("#table-controllers").waitFor();
    expect(await page.locator(".j-converters-list").isVisible()).toBe(false);
  });
});

describe("the card of a controller", () => {
  const lockTimeParams = { lockOpenTime: 3, waitForOpenTime: 3, waitForLoseTime: 3 };
  const parameters = (id: number) => answer({ ...controllerRecord(id), lockTimeParams }, "CONTROLLER_GET_OK");
  // Times are milliseconds since midnight: 28,800,000 is 08:00 and 86,340,000 is 23:59. Each day
  // is one bit of days, so 31 stands for five days.
  const zone = { days: 31, from: 28_800_000, to: 86_340_000, active: true, mode: 1 };
  const replies = {
    "GET /controllers": tableOf([controllerRecord(1), controllerRecord(2)]),
    "GET /controller/1/modeZones": answer([
      { ...zone, number: 1 },
      { ...zone, number: 2, active: false },
    ]),
    "GET /controller/2/modeZones": answer([]),
    "GET /controller/1/params": parameters(1),
    "GET /controller/2/params": parameters(2),
  };
  const openCard = (name: string) => row(name).getByRole("button", { name: "Show the controller" }).click();

  test("is that of the controller that was asked for last", async () => {
    // Does nothing until the promise below puts its own function here, which happens at once when
    // it is made.
    let answerFirst = (_reply: unknown) => {};
    const first = new Promise((resolve) => {
      answerFirst = resolve;
    });
    // The reply for the first door is held back until the card of the second one is shown.
    await open({ ...replies, "GET /controller/1/params": () => first });
    await showControllers();
    await openCard("Door 1");
    await openCard("Door 2");
    await page.getByText("controller #2").waitFor();
    answerFirst(parameters(1));
    // Gives the late answer the time of one reload to do its damage before the card is looked at.
    await page.waitForResponse(/controllers\?/);
    expect(await page.getByText("controller #2").isVisible()).toBe(true);
    expect(await textbox("Name").inputValue()).toBe("Door 2");
  });

  // A colleague may have changed the door since: only what is chosen here is sent.
  test.each([
    ["settings", "7", "2"],
    ["lock times", "7", undefined],
    ["modes", undefined, "2"],
  ])("says so when the controller hasn't taken the %s, and stays open", async (refused, time, mode) => {
    // The reply confirms neither lock times nor modes. The message therefore depends on what was
    // sent: both together are called the settings, one alone goes by its own name.
    await open({ ...replies, "PUT /controller/1/params": answer({}, "CONTROLLER_PARAMS_UPDATE_OK") });
    await showControllers();
    await openCard("Door 1");
    await textbox("Description").fill("Back door");
    if (time) await textbox("Unlock for, sec").fill(time);
    if (mode) await page.locator("[name=blockMode]").selectOption(mode);
    // The wait starts before the click, since the request may leave at once.
    const saving = page.waitForRequest((request) => request.method() === "PUT");
    await page.locator(".j-save-settings").click();
    const { lockTimeParams: times, modes } = (await saving).postDataJSON();
    // The part that wasn't touched is undefined here, so it is missing from the request.
    expect([times?.lockOpenTime, modes?.blockMode]).toEqual([time, mode]);
    await toast(`The controller did not take the ${refused}`);
    // The card stays open with what was typed, so the user can try again.
    expect(await textbox("Description").inputValue()).toBe("Back door");
  });

  test("sends a mode again that the controller hasn't taken, also while it is away, and once it is put back", async () => {
    let list = replies["GET /controllers"];
    // Confirms the lock times but says nothing of modes, so the page has to report the modes as
    // not taken.
    const saved = answer({ lockTimeParams }, "CONTROLLER_PARAMS_UPDATE_OK");
    await open({ ...replies, "GET /controllers": () => list, "PUT /controller/1/params": saved });
    await showControllers();
    await page.clock.install();
    await openCard("Door 1");
    const saving = listen("PUT", "/controller/1/params");
    // The second round goes back to 0 after 1 was refused. It has to be sent as well, not dropped
    // as if nothing had changed.
    for (const [status, blockMode] of [
      ["OFFLINE", "1"],
      ["ONLINE", "0"],
    ] as const) {
      await page.locator("[name=blockMode]").selectOption(blockMode);
      list = tableOf([controllerRecord(1, { status })]);
      // The card has to show the new status before the save, or the round would test the former
      // one.
      await page.clock.runFor(3000);
      await page.locator(".j-controller-settings").getByText(status, { exact: true }).waitFor();
      await page.locator(".j-save-settings").click();
      await toast("The controller did not take the modes");
      await expect.poll(() => saving.body).toMatchObject({ modes: { blockMode } });
    }
  });

  test("shows the modes that the door has now, but for one that is chosen, and saves only that", async () => {
    let list = replies["GET /controllers"];
    await open({ ...replies, "GET /controllers": () => list, "PUT /controller/1/params": answer({}) });
    await showControllers();
    await page.clock.install();
    await openCard("Door 1");
    const mode = page.locator("[name=blockMode]");
    // Changes both modes at once. The security mode is never touched by the user, so its checkbox
    // shows when the card has taken in the reload.
    const tell = async (code: number, securMode: boolean) => {
      list = tableOf([controllerRecord(1, { modes: { blockMode: { code }, securMode } })]);
      await page.clock.runFor(3000);
      await expect.poll(() => page.getByLabel("Security mode").isChecked()).toBe(securMode);
    };
    await tell(1, true);
    // Nothing is chosen yet, so the field follows the door.
    expect(await mode.inputValue()).toBe("1");
    await mode.selectOption("0");
    await tell(2, false);
    // The door reports 2, but the choice of 0 stands until it is saved.
    expect(await mode.inputValue()).toBe("0");
    const saving = listen("PUT", "/controller/1/params");
    await page.locator(".j-save-settings").click();
    // Compares the modes as a whole, so a security mode sent along would fail here.
    await expect.poll(() => saving.body).toHaveProperty("modes", { blockMode: "0" });
  });

  test("tells what is so now, and leaves alone what is typed", async () => {
    let list = replies["GET /controllers"];
    await open({ ...replies, "GET /controllers": () => list });
    await showControllers();
    await page.clock.install();
    await openCard("Door 1");
    await textbox("Description").fill("Back door");
    // The list brings new numbers for the card, while the description exists only in the field and
    // has to survive the reload.
    list = tableOf([controllerRecord(1, { cardsMemorySize: 512, cardsQty: 77 })]);
    await page.clock.runFor(3000);
    await page.getByText("512 / 77").waitFor();
    expect(await textbox("Description").inputValue()).toBe("Back door");
  });

  test("follows its controller, also on another page of the list", async () => {
    const lost = controllerRecord(1, { status: "OFFLINE" });
    let shown = [controllerRecord(1), controllerRecord(2)];
    // A search for the serial number finds the lost controller, and the plain list gives what is
    // on the current page. The card has to ask in the first way once its controller is missing
    // from the second.
    const list = (request: Request) => {
      const { searchParams } = new URL(request.url());
      return tableOf(searchParams.get("search[value]") === lost.serial ? [lost] : shown);
    };
    await open({ ...replies, "GET /controllers": list });
    await showControllers();
    await page.clock.install();
    await openCard("Door 1");
    const head = page.locator(".j-controller-info");
    await head.getByText("ONLINE").waitFor();
    // Door 1 leaves the page of the list. The card must not take this for a deletion, nor go on
    // showing the former status.
    shown = [controllerRecord(2)];
    await page.clock.runFor(3000);
    await head.getByText("NO CONNECTION").waitFor();
  });

  test("asks again for the lock times without a message for each time", async () => {
    // A reply without lock times, so the card keeps asking for them.
    let parameters: object = answer(controllerRecord(1));
    const asked = { times: 0 };
    // Counts the request and then gives the current reply, since the count is never zero after the
    // increment.
    await open({ ...replies, "GET /controller/1/params": () => ++asked.times && parameters });
    await showControllers();
    await page.clock.install();
    await openCard("Door 1");
    await page.locator(".j-save-settings").waitFor();
    parameters = { code: 500, messageCode: "UNEXPTED_ERROR" };
    // The first question came when the card was opened, so the failing ones begin with the second.
    for (let times = 2; times < 4; times++) {
      await page.clock.runFor(3000);
      await expect.poll(() => asked.times).toBeGreaterThanOrEqual(times);
    }
    expect(await page.locator(".toast-message").count()).toBe(0);
  });

  test("clears the memory only when the user means it", async () => {
    await open({ ...replies, "POST /controller/1/clearMemory": answer(null, "CLEAR_CONTROLLER_OK") });
    await showControllers();
    await openCard("Door 1");
    const clearing = listen("POST", "/controller/1/clearMemory");
    // Each handler serves one dialog, so the refusal doesn't carry over to the second click.
    page.once("dialog", (dialog) => dialog.dismiss());
    await button("Clear the memory").first().click();
    // The refused question must not have sent anything.
    expect(clearing.times).toBe(0);
    page.once("dialog", (dialog) => dialog.accept());
    await button("Clear the memory").first().click();
    await toast("The controller is being cleared. Its settings stay");
  });

  test("saves changed hours together with the settings, and says when only they weren't taken", async () => {
    // The reply says nothing of the hours, which the page has to take as not saved although the
    // settings were.
    const saved = answer({ lockTimeParams }, "CONTROLLER_PARAMS_UPDATE_OK");
    await open({ ...replies, "PUT /controller/1/params": saved });
    await showControllers();
    await openCard("Door 1");
    const saving = listen("PUT", "/controller/1/params");
    const save = page.locator(".j-save-settings");
    const from = page.locator("[name=from-1]");
    // The hours come by a request of their own. Typing before they arrive would be overwritten.
    await expect.poll(() => from.inputValue()).toBe("08:00");
    await from.click();
    await page.keyboard.press("Control+A");
    await page.keyboard.type("late");
    await save.click();
    await page.getByText("A time such as 08:30").waitFor();
    expect(saving.times).toBe(0);
    // Works without a click because the focus has gone back to the field with the mistake.
    await page.keyboard.press("Control+A");
    // Four digits are enough: 0930 becomes 09:30, which is sent as 34,200,000 ms.
    await page.keyboard.type("0930");
    await save.click();
    await toast("The hours for switching the mode could not be saved");
    // Both periods are sent, also the one that wasn't changed, since the hours are stored as a
    // set.
    expect(saving.body).toMatchObject({
      modeZones: [
        { ...zone, number: 1, from: 34_200_000 },
        { ...zone, number: 2, active: false },
      ],
    });
    // The new time stays in the field, ready for another attempt.
    expect(await from.inputValue()).toBe("09:30");
  });

  test("edits the times at which the mode of the door changes", async () => {
    await open({ ...replies, "PUT /controller/1/modeZones": answer(null, "UPDATE_MODE_TIME_ZONES_OK") });
    await showControllers();
    await openCard("Door 1");
    const saving = listen("PUT", "/controller/1/modeZones");
    const second = page.locator(".j-period-2");
    await expect.poll(() => page.locator("[name=from-1]").inputValue()).toBe("08:00");
    // The fields of a period can't be changed while it is switched off.
    expect(await second.getByLabel("Mon").isDisabled()).toBe(true);
    await second.getByLabel("On/Off").check();
    await second.getByLabel("Sun").uncheck();
    await page.locator("[name=from-2]").fill("09:30");
    await page.locator("[name=to-2]").fill("late");
    await page.locator(".j-save-zones").click();
    await page.getByText("A time such as 08:30").waitFor();
    expect(saving.times).toBe(0);
    // An hour alone counts as a full hour, so 18 becomes 64,800,000 ms.
    await page.locator("[name=to-2]").fill("18");
    await page.locator(".j-save-zones").click();
    await toast("Hours for switching the mode saved");
    // The second period goes out with 63, all seven days (127) less Sunday (64), and not with the
    // 31 it came with: one that was off starts with every day when it is switched on.
    expect(saving.body).toEqual([
      { ...zone, number: 1 },
      { ...zone, number: 2, days: 63, from: 34_200_000, to: 64_800_000 },
    ]);
  });
});

test("a controller can be added as soon as it has been read, also an old one without further abilities", async () => {
  // Both controllers lack further abilities, and the second has no flags at all, which is how one
  // looks that hasn't been read yet.
  const found = { inSystem: false, status: "NOT_IN_SYSTEM", subFlags: {} };
  await open({
    "GET /controllers": tableOf([
      controllerRecord(300, found),
      controllerRecord(301, { ...found, flags: {} }),
    ]),
  });
  await showControllers();
  // Waiting for the first button proves that the table is drawn. Counting at once would find no
  // button in an empty table either.
  await row("Door 300").getByRole("button", { name: "Add" }).waitFor();
  expect(await row("Door 301").getByRole("button", { name: "Add" }).count()).toBe(0);
});

test("a new controller that is busy at once keeps the focus in its cell", async () => {
  let list = [controllerRecord(300, { inSystem: false, status: "NOT_IN_SYSTEM" })];
  await open({
    "GET /controllers": () => tableOf(list),
    "POST /converter/1/controller": () => {
      // The list changes before the answer is sent, so the reload that follows already finds the
      // controller busy. The Add button is gone then, and the focus has to go to a button that can
      // still be used.
      list = [controllerRecord(300, { busy: { operation: "WRITE_IDENTIFIERS" } })];
      return answer({}, "CONTROLLER_CONVERTER_ADD_OK");
    },
  });
  await showControllers();
  await row("Door 300").getByRole("button", { name: "Add" }).press("Enter");
  await expect.poll(focused).toBe("Show the controller");
});

test("what a new controller holds can be read at once", async () => {
  // With offerMaintenance set, the page offers to read what the controller holds right after
  // adding it.
  const added = { id: 7, serial: "4682", type: "W-2T Net", offerMaintenance: true };
  await open({
    "GET /controllers": tableOf([controllerRecord(300, { inSystem: false, status: "NOT_IN_SYSTEM" })]),
    "POST /converter/1/controller": answer(added, "CONTROLLER_CONVERTER_ADD_OK"),
    "POST /controller/7/import": answer(null, "IMPORT_DATA_START_OK"),
  });
  await showControllers();
  await row("Door 300").getByRole("button", { name: "Add" }).click();
  await button("Read data").click();
  const dialog = page.getByRole("dialog", { name: "Read data from the controller #7 s/n: 4682" });
  const reading = listen("POST", "/controller/7/import");
  // With neither cards nor events chosen there is nothing to read, so the dialog has to refuse.
  await dialog.getByLabel("Cards").uncheck();
  await dialog.getByLabel("Events").uncheck();
  await button("Read").click();
  await toast("Fill in the required fields");
  await dialog.getByLabel("Events").check();
  await button("Read").click();
  await toast("The import has started");
  // One request in all: the refused attempt sent nothing, and the second carries the choice as it
  // stands.
  expect([reading.times, reading.body]).toEqual([1, { cards: false, events: true }]);
  await dialog.waitFor({ state: "hidden" });
});

test("the events of a controller, which can be cleaned", async () => {
  // Months count from 0, so 2 is March. The last number is milliseconds, which the row shows with
  // three digits, as .007.
  const event = {
    id: 1,
    time: Date.UTC(2026, 2, 12, 10, 30, 5, 7),
    type: "Passage",
    direction: 1,
    code: "0A",
  };
  let events = [event];
  await open({
    "GET /controllers": tableOf([controllerRecord(1)]),
    "GET /controller/1/events": () => answer(tableOf(events)),
    "DELETE /controller/1/events": () => {
      // Empties what the next request for the list gets, so the row vanishes only if the page asks
      // again after the deletion.
      events = [];
      return answer([], "CONTROLLER_DELETE_EVENT_OK");
    },
  });
  await showControllers();
  await button("Show the events").click();
  await row("12/03/2026 10:30:05.007").waitFor();
  await button("Clear the events").click();
  await page.getByText("There is no data").waitFor();
  await button("Back").click();
  // Going back returns the focus to the button that opened the events, so a keyboard user doesn't
  // start from the top.
  expect(await focused()).toBe("Show the events");
});
