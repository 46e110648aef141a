/*
 * Drives the employees page in a browser against a running server with an SQLite database and
 * simulated door controllers. The set-up stores the devices, then enters users, zones,
 * departments, cards and people through the server's own interface, and the tests go on from these
 * records. They share one database and one variable for the current page, so a record that one
 * test saves is there for the next, and ids such as worker 1 or department 2 follow from the order
 * of entry. Most checks go through what the page shows; some also ask the server or hold a card to
 * a door.
 */
import { join } from "node:path";
import type { Page, Request } from "playwright-core";
import { afterEach, beforeAll, describe, expect, test } from "vitest";
import { storeDevices } from "../support/devices.ts";
import { holdBack, Pages, root } from "../support/pages.ts";
import { newDepartment, newPerson, newZone, send } from "../support/places.ts";

/* Who works on the site: the people with their cards, their access and their absences. */

const PATH = "/employees.html";
const clerk = { login: "clerk", password: "secret" };
const DAY = 86_400_000;
/**
 * Both the zone "Hall" and the simulated passages use this controller number. If they differed, a
 * passage at the door wouldn't count for the hall.
 */
const DOOR = 2;

interface StoredPerson {
  id: number;
  birthday: number;
  personalRate: number;
  imgDist: string | null;
  accessTypeSource: string;
  /**
   * Card numbers come back as twelve hexadecimal digits with leading zeros: C2448A is read as
   * 000000C2448A.
   */
  identifiers: { number: string }[];
  selectedDepartments: { departmentsId: number }[];
  periodsLockModeQty: number;
}

let pages: Pages;
/**
 * The page that the helpers below work on. They read it when they are called, so a test can put
 * another page here and go on with the same helpers.
 */
let page: Page;

beforeAll(async () => {
  pages = await Pages.start();
  // The server is down while the devices are written straight into its database file, and is
  // started again before the first page is opened.
  await pages.server.stop();
  const storage = join(pages.server.dataDir, "db/database.sqlite");
  const doors = await storeDevices({ dialect: "sqlite", storage }, pages.site);
  await pages.server.start();
  // The requests below are sent by way of this page, which is signed in as root, so it has to be
  // open before them.
  await open();
  await send(page, "POST", "/user", { ...clerk, role: "hrManager" });
  await send(page, "POST", "/reason-lock", { fullTitel: "Vacation", abbreviation: "V" });
  await send(page, "POST", "/object", newZone("Hall", {}, [doors.get(DOOR) ?? 0]));
  await send(page, "POST", "/department", newDepartment("Sales", { comment: "Ground floor" }));
  // Sales was entered first and has id 1, so Export becomes its child with id 2. The tests compare
  // these ids, and another department entered earlier would shift them.
  await send(page, "POST", "/department", newDepartment("Export", { parentId: "1" }));
  // Cards 1 to 6 get the numbers 1a2e3a to 1a2e3f. The page shows the first byte and the other two
  // in decimal: card 3 is 1a2e3c, so 1a gives 026 and 2e3c gives 11836. Odd cards are active, even
  // ones are off, and card 5 ran out one millisecond after the epoch.
  for (let place = 1; place <= 6; place++)
    await send(page, "POST", "/identifier", {
      number: (0x1a2e39 + place).toString(16),
      identifierTypeId: 1,
      validTo: place === 5 ? 1 : null,
      active: place % 2 === 1,
    });
  const belongings = (departmentId: number, ...cards: number[]) => ({
    identifiers: { exist: cards.map((id) => ({ id })), new: [] },
    selectedDepartments: [departmentId],
  });
  // Anna holds cards 1 and 2 and Bertram card 3, which leaves 4 to 6 free for the tests. The tags
  // in Bertram's name have to appear as plain text.
  await send(page, "POST", "/worker", newPerson("Anna Berg", belongings(1, 1, 2)));
  await send(page, "POST", "/worker", newPerson("Bertram <b>Carl</b>", belongings(2, 3)));
  await send(page, "POST", "/worker", newPerson("Greta Gast", { isGuest: true }));
  // Begins a day ago and ends a day from now, so that the absence is running during the tests.
  await send(page, "POST", "/reason-lock-employee/1", {
    reasonId: 1,
    dateFrom: Date.now() - DAY,
    dateTo: Date.now() + DAY,
    status: true,
    isIncludeReport: true,
  });
  await page.context().close();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

/**
 * Puts a new page, signed in as root, into the shared variable. The page before it isn't closed
 * here, which lets a test keep two of them side by side. Entries in replies take the place of the
 * server's answers to those requests.
 */
const open = async (replies = {}) => {
  page = await pages.open(PATH, { login: root, replies });
};
/**
 * The default for box is worked out at each call, so it follows the current page and not the one
 * from the start.
 */
const button = (name: string, box: Page | ReturnType<Page["locator"]> = page) =>
  box.getByRole("button", { name, exact: true });
const dialog = () => page.locator("dialog[open]");
const field = (name: string) => page.locator(`.j-management-worker [name="${name}"]`);
/**
 * A text given to hasText matches any part of the row, so "Bertram" is enough to find the name
 * with the tags.
 */
const row = (name: string) => page.locator("#employees-table tbody tr", { hasText: name });
const edit = (name: string) => button("Edit the employee", row(name)).click();
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).waitFor();
/**
 * Asks the server for what is stored, so a test doesn't have to believe the form.
 */
const personOf = (id: number) => send<StoredPerson>(page, "GET", `/worker/${id}`);

const photo = {
  name: "hanna.png",
  mimeType: "image/png",
  buffer: Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  ),
};

/** However long the lists on the way are, a few presses are enough. */
async function tabTo(selector: string): Promise<void> {
  // Tab is pressed before the first look, so the search leaves the present field even if it
  // matches already. After 12 presses without a match the test fails.
  for (let presses = 0; presses < 12; presses++) {
    await page.keyboard.press("Tab");
    // count() doesn't wait; it tells whether the focus is there right after this press.
    if (await page.locator(`${selector}:focus`).count()) return;
  }
  throw new Error(`No way to ${selector}`);
}

test("the list, the editor, its dialogs and the histories look right", async () => {
  const visit = { login: root };
  // Clicks the named buttons one after the other, taking the first match each time. The page is a
  // parameter because shoot hands over its own, not the shared one.
  const click =
    (...names: string[]) =>
    async (page: Page) => {
      for (const name of names) await page.getByRole("button", { name }).first().click();
      // Back to the top, for a click may have scrolled the page and moved what the picture shows.
      await page.evaluate("scrollTo(0, 0)");
    };
  const openEditor = async (page: Page) => {
    await click("Edit the employee")(page);
    // The departments are loaded separately, so the picture waits until one of them is there.
    await page.getByRole("switch", { name: "Export" }).waitFor();
  };
  await pages.shoot("employees", PATH, visit);
  await pages.shoot("employee-editor", PATH, visit, openEditor);
  await pages.shoot("employee-card", PATH, visit, click("Add an employee", "Add a card"));
  await pages.shoot("absence-dialog", PATH, visit, async (page) => {
    await click("Add an employee", "Add an absence")(page);
    await page.getByLabel("Show in reports").check();
  });
  await pages.shoot("absence-removal", PATH, visit, async (page) => {
    await openEditor(page);
    await click("View the absences")(page);
    await page.locator(".absences .j-del-btn").click();
  });
  await pages.shoot("employee-changes", PATH, visit, async (page) => {
    await click("Changes to the employee")(page);
    await page.getByRole("button", { name: "Back" }).waitFor();
  });
  await pages.shoot("employee-movements", PATH, visit, async (page) => {
    await click("Passages of the employee")(page);
    await page.getByRole("button", { name: "Back" }).waitFor();
  });
}, 240_000);

test("somebody with photo, card and department is entered without a mouse, and then seen in the hall", async () => {
  await open();
  // The browser needs a moment until it tells of one.
  const chooser = page.waitForEvent("filechooser");
  // Sets the starting point of the keyboard; from here to the saved employee there are only key
  // presses, apart from handing over the file.
  await button("Add an employee").focus();
  await page.keyboard.press("Enter");
  await page.locator("[name=full-name]:focus").waitFor();
  await page.keyboard.type("Hanna Hall");
  await tabTo("[name=position]");
  await page.keyboard.type("Clerk");
  await tabTo("#picture");
  // Space on the file input opens the chooser. The wait for it was started before, so the event
  // can't be missed.
  await page.keyboard.press("Space");
  await (await chooser).setFiles(photo);
  await tabTo(".j-add-card");
  await page.keyboard.press("Enter");
  // Typed without moving to a field, so the dialog has to put the focus on the number itself. 194
  // is C2 and 17546 is 448A in hexadecimal, which makes the card C2448A that is looked for below.
  await page.keyboard.type("194,17546");
  await tabTo("[name=active-card]");
  await page.keyboard.press("Space");
  await page.keyboard.press("Enter");
  await toast("Card added");
  await field("selected-department").first().waitFor();
  await tabTo("[name=selected-card]");
  // Past the two buttons of this card alone, and the one above the departments.
  for (let presses = 0; presses < 4; presses++) await page.keyboard.press("Tab");
  // Three buttons lie between, so the fourth press lands on the first department. If the order of
  // the fields changes, the test stops here instead of ticking something else.
  await page.locator("[name=selected-department]:focus").waitFor();
  await page.keyboard.press("Space");
  await tabTo(".j-save-info-worker");
  await page.keyboard.press("Enter");
  await toast("Employee added");

  // The id of the new person isn't known in advance, so it is looked up by name in the short list.
  const { data } = await (await page.request.get("/employees/all/short")).json();
  const { id } = data.find(({ fullName }: { fullName: string }) => fullName === "Hanna Hall");
  // No access rule was chosen by hand, so "department" shows that ticking Sales has set the source
  // of the rules.
  expect(await personOf(id)).toMatchObject({
    imgDist: expect.stringContaining("employees-avatar"),
    accessTypeSource: "department",
    identifiers: [{ number: "000000C2448A" }],
    selectedDepartments: [{ departmentsId: 1 }],
  });

  // After saving, the focus is back on the button that opens the form, so Enter starts the next
  // person. The form must come up empty.
  await page.locator(".j-open-add-box:focus").waitFor();
  await page.keyboard.press("Enter");
  await page.locator("[name=full-name]:focus").waitFor();
  expect(await field("full-name").inputValue()).toBe("");
  // Radio buttons and options are left out, for one of them is chosen even in an empty form.
  expect(await page.locator(".j-management-worker :checked:not([type=radio], option)").count()).toBe(0);
  await button("Back").click();

  const door = pages.site.controller(DOOR);
  door.put("C2448A");
  // The row has to follow the passage without a reload; the wait of 15 seconds leaves time for the
  // event to travel from the door to the page.
  door.badge("C2448A", "in");
  await row("Hanna Hall").locator(".is-inside").waitFor({ timeout: 15_000 });
  // The pattern takes the whole text of the zone name, so a longer name that merely contains
  // "Hall" wouldn't do.
  await row("Hanna Hall")
    .locator(".zone-name", { hasText: /^\s*Hall\s*$/ })
    .waitFor();
  door.badge("C2448A", "out");
  await row("Hanna Hall").getByText("left Hall").waitFor({ timeout: 15_000 });
}, 120_000);

describe("the editor", () => {
  test("shows the person who was asked for last, with cards and department", async () => {
    // Only a placeholder to satisfy the type. The function given to the promise runs at once and
    // puts the real resolve here before anything can call it.
    let answerFirst = () => {};
    const late = new Promise<void>((resolve) => {
      answerFirst = resolve;
    });
    await open({
      "GET /worker/1": async (request: Request) => {
        // Anna's answer waits here until the test lets it go. Then the real one is fetched with
        // page.request, which Playwright doesn't send through the routes of the page.
        await late;
        return (await page.request.get(request.url())).json();
      },
    });
    await edit("Anna Berg");
    await edit("Bertram");
    // Export is in the editor now, so Bertram is on show before the older answer is let go.
    await page.getByRole("switch", { name: "Export" }).waitFor();
    // Listening starts before the answer is released, and finished() waits for its whole body.
    // Without that the checks could run before the late answer had a chance to overwrite Bertram.
    const answer = page.waitForResponse("**/worker/1?*");
    answerFirst();
    await (await answer).finished();
    expect(await field("full-name").inputValue()).toBe("Bertram <b>Carl</b>");
    // Card 3, the one given to Bertram in the set-up.
    expect(await page.locator(".free-card:has(:checked)").allInnerTexts()).toEqual([
      expect.stringContaining("026,11836"),
    ]);
    expect(await page.getByRole("switch", { checked: true }).getAttribute("value")).toBe("2");
  });

  test("keeps what was ticked when the lists come anew", async () => {
    await open();
    await edit("Anna Berg");
    const card = page.getByLabel("026,11837");
    await card.check();
    await page.getByRole("switch", { name: "Export" }).check();
    for (const box of [".j-free-card", ".j-departments-list"]) {
      // One pattern covers both lists, since each round presses a single refresh button and waits
      // for its own answer.
      const answer = page.waitForResponse(/identifiers\/free|departments/);
      await page.locator(`${box} .j-refresh`).click();
      await (await answer).finished();
    }
    expect(await card.isChecked()).toBe(true);
    expect(await page.getByRole("switch", { name: "Export" }).isChecked()).toBe(true);
    // Anna is stored with Sales. One ticked switch means that Export has replaced it, and that the
    // fresh list hasn't brought it back.
    expect(await page.getByRole("switch", { checked: true }).count()).toBe(1);
  });

  test("takes no card that a colleague has handed out meanwhile", async () => {
    await open();
    await button("Add an employee").click();
    await field("full-name").fill("Ludwig Late");
    await field("position").fill("Clerk");
    await page.getByLabel("026,11838").check();
    // Card 5 is 026,11838, the one just ticked. Emil gets it past the open page, which therefore
    // still offers it.
    const identifiers = { exist: [{ id: 5 }], new: [] };
    await send(page, "POST", "/worker", newPerson("Emil Early", { identifiers }));
    await button("Save").click();
    await toast("026,11838: Somebody has this card already");
    // The form has stayed open with its entries, so without the card the same person can be saved.
    await page.getByLabel("026,11838").uncheck();
    await button("Save").click();
    await toast("Employee added");
  });

  test("says at once which cards are off, also one that somebody had before", async () => {
    await open();
    const { id } = await send<{ id: number }>(page, "POST", "/identifier", {
      number: "B00009",
      identifierTypeId: 1,
      active: true,
    });
    await send(
      page,
      "POST",
      "/worker",
      newPerson("Rita Return", { identifiers: { exist: [{ id }], new: [] } }),
    );
    // The card tells who holds it, which gives the id needed for deleting and restoring.
    const { employeeId } = await send<{ employeeId: number }>(page, "GET", `/identifier/${id}`);
    // The card was entered as active, yet the message below lists it as switched off. Deleting and
    // restoring its holder is what lies between.
    await send(page, "DELETE", `/worker/${employeeId}`);
    await send(page, "PUT", `/employee/restore/${employeeId}`, { comment: "Back again" });
    await send(page, "POST", "/identifier", { number: "B0000A", identifierTypeId: 1, active: false });
    // The cards and the person were entered past the page, so it has to load its lists anew.
    await page.reload();
    await edit("Rita Return");
    for (const number of ["176,00009", "176,00010"]) await page.getByLabel(number).check();
    await button("Save").click();
    await toast("176,00009; 176,00010: It is switched off and opens no doors");
  });

  test("stays away when the person can't be loaded, and saves no rules that it hasn't seen", async () => {
    // Read at each request to /objects: the zones fail until the test clears it, and from then on
    // the server's own answer is passed on.
    let isBroken = true;
    const failure = { code: 500, messageCode: "DEFAULT_MESSAGE" };
    await open({
      "GET /worker/2": failure,
      "GET /objects": async (request: Request) =>
        isBroken ? failure : (await page.request.get(request.url())).json(),
    });
    await edit("Bertram");
    await toast("The server can't be reached, or has refused the request");
    expect(await row("Bertram").isVisible()).toBe(true);

    const sent: string[] = [];
    // Gathers each PUT from here on. The list must still be empty after the first press of Save,
    // for the access rules haven't been loaded by then.
    page.on("request", (request) => {
      if (request.method() === "PUT") sent.push(request.url());
    });
    await edit("Anna Berg");
    await button("Try again").waitFor();
    await button("Save").click();
    expect(sent).toEqual([]);
    isBroken = false;
    await button("Try again").click();
    await page.getByLabel("By department").first().waitFor();
    await button("Save").click();
    await toast("Employee saved");
    // The save after the retry has to keep the rule "allow" and not put the source "department" in
    // its place.
    expect((await personOf(1)).accessTypeSource).toBe("allow");
  });

  test("follows a department that was chosen before the stored rules have come", async () => {
    await open();
    // Holds the answers with the zones until letZonesGo is called. It has to be in place before
    // the editor asks for them.
    const letZonesGo = await holdBack(page, /\/objects\?/);
    await edit("Bertram");
    await page.getByRole("switch", { name: "Sales" }).check();
    await button("Save").click();
    // Save was pressed while the zones were held. The request is awaited before they are released,
    // so it is caught however soon it follows.
    const [request] = await Promise.all([
      page.waitForRequest((request) => request.method() === "PUT"),
      letZonesGo(),
    ]);
    // Sales has id 1. The stored rules arrive after the tick and must not undo the choice that
    // came with it.
    expect(request.postDataJSON()).toMatchObject({
      selectedDepartments: [1],
      personalSettings: { accessType: "department" },
    });
    await toast("Employee saved");
  });

  test("leaves the rules of somebody new as they were chosen when the departments come", async () => {
    await open();
    await button("Add an employee").click();
    // This first visit brings the departments, so the second editor can show them while its own
    // request for them is held back.
    await page.getByRole("switch", { name: "Export" }).waitFor();
    await button("Back").click();
    const letDepartmentsGo = await holdBack(page, /\/departments\?/);
    await button("Add an employee").click();
    await page.getByRole("switch", { name: "Export" }).check();
    const everywhere = page.locator('[name=access-type][value="allow"]');
    await everywhere.check();
    await letDepartmentsGo();
    // An option in a closed list doesn't count as visible, so the test waits for it to be
    // attached. Its arrival shows that the department's answer has been worked in.
    await page.locator("[name=object-list] option", { hasText: "Hall" }).waitFor({ state: "attached" });
    expect(await everywhere.isChecked()).toBe(true);
  });

  test("saves the next one while an answer is still to come", async () => {
    await open();
    await edit("Anna Berg");
    await page.getByRole("switch", { name: "Export" }).waitFor();
    // Two answers are held at different stages: the cards, which are needed before the request is
    // sent, and then the reply to the request itself. The second pattern ends after the id, so
    // loading the person, which has a query behind it, doesn't match.
    const letCardsGo = await holdBack(page, /\/identifier\/\d+\?/);
    const letAnswerGo = await holdBack(page, /\/worker\/1$/);
    await button("Save").click();
    await page.locator(".j-save-info-worker.btn-loading").waitFor();
    // It would be lost with the editor.
    await field("full-name").press("X");
    expect(await field("full-name").inputValue()).toBe("Anna Berg");
    // So would the card be that is added now.
    await button("Add a card").click();
    // count() looks at once, so this fails if the press has opened a dialog by then.
    expect(await page.locator("dialog[open]").count()).toBe(0);
    await button("Back").click();
    await button("Add an employee").click();
    await field("full-name").fill("Nils Next");
    await field("position").fill("Clerk");
    // What is saved is sent once its cards have come.
    await Promise.all([page.waitForRequest(/\/worker\/1$/), letCardsGo()]);
    // Anna's answer is still held here. The new person has to be saved without waiting for it, and
    // the toast belongs to this second save.
    await button("Save").click();
    await toast("Employee added");
    await letAnswerGo();
  });

  test("looks for a birthday some decades back", async () => {
    await open();
    await button("Add an employee").click();
    await field("birthday").click();
    const year = await page.locator(".flatpickr-calendar.open").getByLabel("Year").inputValue();
    // The calendar has to open more than 20 years back, so that a birthday isn't sought from the
    // current month.
    expect(new Date().getFullYear() - Number(year)).toBeGreaterThan(20);
  });

  test("takes dates and rates as a whole or not at all", async () => {
    await open();
    await edit("Anna Berg");
    // February 1995 has 28 days, and a plain Date would turn the 31st into 3 March. The entry must
    // be refused and left as it was typed.
    await field("birthday").fill("31/02/1995");
    await field("personal-rate").fill("1 234,50");
    await button("Save").click();
    await page.getByText("Day, month and four-digit year").waitFor();
    expect(await field("birthday").inputValue()).toBe("31/02/1995");
    // What is wrong stays beside the field that is left, or the page would move under the pointer.
    await button("Add a card").click();
    await dialog().waitFor();
    await page.keyboard.press("Escape");
    // Dots and single digits are accepted too. The rate isn't typed again: it has to survive the
    // refused save.
    await field("birthday").fill("5.7.1995");
    await button("Save").click();
    await toast("Employee saved");
    // Months count from 0, so 6 is July. The birthday is stored as noon in local time, and "1
    // 234,50" as 1234.5, with the space dropped and the comma read as the decimal point.
    const noon = new Date(1995, 6, 5, 12).getTime();
    expect(await personOf(1)).toMatchObject({ birthday: noon, personalRate: 1234.5 });
  });
});

test("who may only read absences sees no button that would change them", async () => {
  page = await pages.open(PATH, { login: clerk });
  await edit("Anna Berg");
  await button("View the absences").click();
  // evaluateAll reads the buttons once without waiting, so this is a function that expect.poll can
  // call until the list fits.
  const labels = () =>
    page
      .locator(".j-absence-time-list button")
      .evaluateAll((buttons) => buttons.map(({ ariaLabel }) => ariaLabel));
  await expect.poll(labels).toEqual(["Full screen"]);
  await page.getByRole("cell", { name: "Vacation" }).waitFor();
});

test("an accountant is offered only what the server takes, and is refused nothing on opening the page", async () => {
  const accountant = { login: "accountant", password: "secret" };
  await open();
  await send(page, "POST", "/user", { ...accountant, role: "accountant" });
  await page.context().close();
  // Another page comes first, so that the listener below is in place before the employees page
  // sends its first request.
  page = await pages.open("/profile.html", { login: accountant });
  const refused: string[] = [];
  page.on("response", (reply) => reply.status() === 403 && refused.push(reply.url()));
  await page.goto(PATH);
  const names = () =>
    row("Anna Berg")
      .getByRole("button")
      .evaluateAll((buttons) => buttons.map((one) => one.getAttribute("aria-label")));
  // The comparison covers the whole list in its order, so one button more for this role would
  // fail.
  await expect.poll(names).toEqual(["Edit the employee", "Delete the employee"]);
  await edit("Anna Berg");
  await button("Save").waitFor();
  expect(refused).toEqual([]);
});

test("absences of somebody new are checked before they are stored with the person", async () => {
  await open();
  // The second click of a double click doesn't take the focus from the form that the first has opened.
  await button("Add an employee").dblclick();
  // Typed without choosing a field, so the text lands in the name only if the form has kept the
  // focus there.
  await page.keyboard.type("Nora Neu");
  await field("position").fill("Clerk");
  // Opens the dialog only if none is open. A refused entry leaves it open, and the next call then
  // corrects the fields in place.
  const add = async (from: string, to: string) => {
    if (!(await dialog().count())) await button("Add an absence").click();
    await dialog().locator("[name=valid-from]").fill(from);
    await dialog().locator("[name=valid-to]").fill(to);
    await dialog().getByRole("button", { name: "Add" }).click();
  };
  await add("01/07/2999 00:00", "");
  await dialog().getByText("Fill in this field").waitFor();
  await add("01/07/2999 00:00", "01/06/2999 00:00");
  await dialog().getByText("The end must be after the start").waitFor();
  await dialog().getByLabel("Block the cards").check();
  await add("01/07/2999 00:00", "15/07/2999 00:00");
  await page.locator(".absences tr").waitFor();
  // Starts at the very moment the first absence ends, 15 July at midnight. A shared boundary
  // counts as an overlap.
  await add("15/07/2999 00:00", "20/07/2999 00:00");
  await dialog().getByText("There is an absence at this time already").waitFor();
  // The first one closes the calendar.
  for (const _ of ["calendar", "dialog"]) await page.keyboard.press("Escape");
  const [request] = await Promise.all([
    page.waitForRequest((request) => request.method() === "POST"),
    button("Save").click(),
  ]);
  // toMatchObject also compares the length of an array, so the refused entries must not be among
  // those sent. "Block the cards" was ticked and gives status true; the tick for the reports was
  // left out.
  expect(request.postDataJSON().periodsLockMode).toMatchObject([
    { reasonId: 1, reasonName: "Vacation", status: true, isIncludeReport: false },
  ]);
  await toast("Employee added");
  // The person is stored now, so from here on the absence is read from the server and deleting it
  // asks for a reason.
  await edit("Nora Neu");
  await page.locator(".absences tr", { hasText: "Vacation" }).waitFor();
  await button("View the absences").click();
  await page.locator(".absences .j-del-btn").click();
  await dialog().getByLabel("Why the absence is deleted").fill("Stays here");
  await page.keyboard.press("Enter");
  await page.getByText("There is no absence").waitFor();
});

describe("whoever has opened a record before somebody else has changed it reads so", () => {
  const CARDS = "/identifiers-management.html";
  const question = "This record has changed";

  /** Enters somebody whose card opens the door. */
  async function admit(fullName: string, number: string) {
    const { id } = await send<{ id: number }>(page, "POST", "/identifier", { number, active: true });
    const access = { accessType: "allow", workZone: "no", access: "ever" };
    const held = { identifiers: { exist: [{ id }] }, personalSettings: access };
    await send(page, "POST", "/worker", newPerson(fullName, held));
    // Holds the card to the door and gives back the controller's verdict. It is returned to the
    // tests, which ask again after each change.
    const badge = () => pages.site.controller(DOOR).badge(number, "in");
    // A new card takes a while to reach the controller, so the question is repeated for up to 30
    // seconds.
    await expect.poll(badge, { timeout: 30_000 }).toBe("admitted");
    return { id, badge };
  }

  test("and a blocked card stays blocked", async () => {
    await open();
    const { id, badge } = await admit("Lotte Lost", "B00001");

    await page.goto(CARDS);
    // Takes the page as a parameter because two pages show this list at the same time.
    const lost = (where: Page) => where.locator("tbody tr", { hasText: "Lotte Lost" });
    await lost(page).locator(".j-btn-edit").click();
    const end = dialog().getByLabel("Valid to", { exact: true });
    await end.fill("31/12/2999");

    // A second session switches the card off while the first still has the old record open with a
    // new end date.
    const other = await pages.open(CARDS, { login: root });
    await lost(other).getByRole("switch").uncheck();
    // Waits until the door has stopped admitting the card, so the later check can show that the
    // stale save hasn't opened it again.
    await expect.poll(badge, { timeout: 30_000 }).not.toBe("admitted");
    await other.context().close();

    await page.locator(".j-save-card").click();
    await page.getByText(question).waitFor();
    // Escape closes the question but not the form, and the typed date must still be there for a
    // second try.
    await page.keyboard.press("Escape");
    expect(await end.inputValue()).toContain("31/12/2999");
    await page.locator(".j-save-card").click();
    await button("Load the record").click();
    // The other session hasn't set an end, so the loaded record shows none and the typed date is
    // gone.
    await expect.poll(() => end.inputValue()).toBe("");
    expect(await dialog().locator("[name=active-card]").isChecked()).toBe(false);
    expect(await send(page, "GET", `/identifier/${id}`)).toMatchObject({ active: 0 });
    expect(badge()).not.toBe("admitted");
  }, 120_000);

  test("and an absence that was prolonged stays so, while its beginning is no change", async () => {
    await open();
    const { id, badge } = await admit("Lina Leave", "B00002");
    const { employeeId } = await send<{ employeeId: number }>(page, "GET", `/identifier/${id}`);
    const absence = {
      reasonId: 1,
      status: true,
      isIncludeReport: false,
      dateFrom: Date.now() + 15_000,
      dateTo: Date.now() + DAY,
    };
    const added = await send<{ id: number }>(page, "POST", `/reason-lock-employee/${employeeId}`, absence);
    const path = `/reason-lock-employee/${added.id}`;

    const editAbsence = async () => {
      await edit("Lina Leave");
      await button("View the absences").click();
      await button("Edit", page.locator(".absences")).click();
    };
    const prolong = async (to: string) => {
      await dialog().locator("[name=valid-to]").fill(to);
      await dialog().getByRole("button", { name: "Save" }).click();
    };
    const shown = (to: string) => page.locator(".absences tr", { hasText: to }).waitFor();
    await page.reload();
    await editAbsence();
    // Once the absence has begun, the card is taken from the controller, which then answers
    // "unknown". The editor was opened before that moment, and saving must still go through
    // without a question.
    await expect.poll(badge, { timeout: 60_000 }).toBe("unknown");
    await prolong("31/12/2997 18:00");
    await shown("31/12/2997");

    await button("Edit", page.locator(".absences")).click();
    await dialog().waitFor();
    // Keeps the page with the open dialog. open() then puts a second one into the shared variable,
    // so the helpers change the same absence from there.
    const mine = page;
    await open();
    await editAbsence();
    await prolong("31/12/2999 18:00");
    await shown("31/12/2999");
    await page.context().close();
    // Back to the first page, whose dialog still holds the end of 2997 while 2999 is stored by
    // now.
    page = mine;
    await prolong("31/12/2998 18:00");
    await page.getByText(question).waitFor();
    await button("Load the record").click();
    await shown("31/12/2999");
    expect(badge()).toBe("unknown");

    // The same goes for the bin, and for an absence that is gone.
    await send(page, "PUT", path, { ...absence, dateTo: new Date(2996, 5, 1).getTime() });
    // The page still lists 2999, while the end stored last is 1 June 2996, as month 5 is June.
    // Deleting must ask first and then show the newer end.
    await button("Delete", page.locator(".absences")).click();
    await dialog().getByLabel("Why the absence is deleted").fill("Back early");
    await page.keyboard.press("Enter");
    await button("Load the record").click();
    await shown("01/06/2996");
    await send(page, "DELETE", path, { deleteDescription: "Back early" });
    await button("Edit", page.locator(".absences")).click();
    // The absence has been deleted on the server, so loading the record leaves nothing to edit and
    // the list becomes empty.
    await prolong("31/12/2998 18:00");
    await button("Load the record").click();
    await page.getByText("There is no absence").waitFor();
  }, 180_000);

  test("and finds the person as they are by then", async () => {
    await open();
    // The same person with another comment, used once to enter and once to change the record past
    // the open editor.
    const stored = (comment: string) => newPerson("Paula Past", { comment });
    await send(page, "POST", "/worker", stored(""));
    await page.reload();
    await edit("Paula Past");
    await field("comment").fill("Typed");
    const people = await send<{ id: number; fullName: string }[]>(page, "GET", "/employees/all/short");
    const paula = people.find(({ fullName }) => fullName === "Paula Past");
    await send(page, "PUT", `/worker/${paula?.id}`, stored("Stored"));
    await page.locator(".j-save-info-worker").click();
    await page.getByText(question).waitFor();
    expect(await field("comment").inputValue()).toBe("Typed");
    await button("Load the record").click();
    await expect.poll(() => field("comment").inputValue()).toBe("Stored");
    // The editor now rests on the loaded record, so saving again raises no question.
    await page.locator(".j-save-info-worker").click();
    await toast("Employee saved");
  });
});

/** The last one, for the restart ends all sessions. */
test("the editor outlives a lost connection and a restart of the server", async () => {
  await open();
  await button("Add an employee").click();
  await field("full-name").fill("Oskar Offline");
  await field("position").fill("Clerk");
  await page.context().setOffline(true);
  await page.locator(".lasting-line", { hasText: "No connection to the server since" }).waitFor();
  // The line doesn't cover it.
  await button("Save").click({ trial: true });
  await page.context().setOffline(false);
  await pages.server.stop();
  await pages.server.start();
  // The link opens a window of its own. Listening for it starts before the click, and the editor
  // stays open behind it.
  const [login] = await Promise.all([
    page.waitForEvent("popup"),
    page.locator(".lasting-line").getByRole("link", { name: "Sign in" }).click(),
  ]);
  await login.getByLabel("User name").fill(root.login);
  await login.getByLabel("Password").fill(root.password);
  await login.keyboard.press("Enter");
  // Signing in has to be complete before the window closes. Both windows share one browser
  // context, so the editor can use the new session.
  await login.waitForURL("**/index.html");
  await login.close();
  // The editor wasn't reloaded at any point, so what is saved here was typed before the connection
  // was lost.
  await button("Save").click();
  await toast("Employee added");
  await row("Oskar Offline").waitFor();
}, 120_000);
