/*
 * Works through the pages for cards and guest cards in a browser against a real server: adding,
 * editing, lending, taking back, deleting and restoring, along with late answers, lost requests
 * and a second desk. The setup creates two people and nine cards whose numbers follow from their
 * places, and the tests find rows by these numbers. Changes stay in that server, so a test that
 * needs a card of its own takes a number far from the first nine. `open` sets the shared `page`
 * that the helpers read at each call.
 */
import type { Page, Request } from "playwright-core";
import { afterEach, describe, expect, test } from "vitest";
import { holdBack, Pages, root } from "../support/pages.ts";
import { newPerson, send } from "../support/places.ts";
import { setUp } from "../support/setUp.ts";

/* The cards of the site, and those that are lent to guests. */

const CARDS = "/identifiers-management.html";
const GUESTS = "/guests-management.html";

let pages: Pages;
let page: Page;

// `open` and `addCard` are constants defined further down, which works because this callback runs
// after the whole module has been evaluated.
setUp(async () => {
  pages = await Pages.start();
  await open(CARDS);
  // The second name contains tags, which show as plain text only where a page escapes names.
  for (const fullName of ["Anna Berg", "Bertram <b>Carl</b>"])
    await send(page, "POST", "/worker", newPerson(fullName));
  // Card 1 is sent as 1a2e3a: 0x1a is 26 and 0x2e3a is 11834, so its row reads 026,11834. Places 3
  // and 6 get employee 0, which is nobody, the odd places are active, and card 1 expired one
  // millisecond into 1970.
  for (const place of [1, 2, 3, 4, 5, 6])
    await addCard(place, { employeeId: place % 3, validTo: place === 1 ? 1 : null, active: place % 2 === 1 });
  // Card 7, 026,11840, is a guest card that nobody holds. Card 8 is lent until the year 3000, so
  // it doesn't run out under the tests.
  await addCard(7, { isGuest: true, active: true });
  await addCard(8, {
    isGuest: true,
    active: true,
    employeeId: 2,
    validFrom: 1_750_000_000_000,
    validTo: 32_503_680_000_000,
  });
  // Card 9, 026,11842, is deleted at once, so that the list of deleted cards has an entry from the
  // start.
  const { id } = await addCard(9);
  await send(page, "DELETE", `/identifier/${id}`);
  await page.context().close();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

const open = async (path: string, replies = {}) => {
  page = await pages.open(path, { login: root, replies });
};

/** Its EM-Marine number is that of the first card and as many more as its place says. */
const addCard = (place: number, terms = {}) =>
  send<{ id: number }>(page, "POST", "/identifier", {
    number: (0x1a2e39 + place).toString(16),
    identifierTypeId: 1,
    modeType: 5,
    isGuest: false,
    ...terms,
  });

const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * The search is confined to the open dialog and takes whole labels, so a field of the page behind
 * with the same label isn't hit.
 */
const field = (label: string) => page.locator("dialog[open]").getByLabel(label, { exact: true });
const row = (number: string) => page.locator("tbody tr", { hasText: number });
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).waitFor();

const visit = { login: root };
/**
 * Makes a callback for `shoot` that clicks the named buttons in turn, in each case the first that
 * matches. It uses the page it is given, not the shared one.
 */
const click =
  (...names: string[]) =>
  async (page: Page) => {
    for (const name of names) await page.getByRole("button", { name, exact: true }).first().click();
  };

test("the cards and their dialogs look right", async () => {
  await pages.shoot("cards", CARDS, visit);
  await pages.shoot("card-dialog", CARDS, visit, click("Edit"));
  await pages.shoot("card-history", CARDS, visit, async (page) => {
    await click("Show the events")(page);
    await page.getByRole("button", { name: "Back" }).waitFor();
  });
  await pages.shoot("card-restoration", CARDS, visit, async (page) => {
    await page.getByLabel("Deleted cards").check();
    await click("Restore the card")(page);
  });
  await pages.shoot("card-removal", CARDS, visit, async (page) => {
    await page.getByLabel("Deleted cards").check();
    await page.locator(".j-btn-full-delete").click();
  });
}, 240_000);

test("the guest cards and their dialogs look right", async () => {
  await pages.shoot("guest-cards", GUESTS, visit);
  await pages.shoot("guest-card-dialog", GUESTS, visit, click("Add a guest card", "Add"));
  await pages.shoot("guest-card-to-employee", GUESTS, visit, click("Give the card to an employee"));
  await pages.shoot("guest-card-to-guest", GUESTS, visit, async (page) => {
    await click("Give the card to a guest")(page);
    await page.locator('[value="adding-guest"]').check();
  });
  await pages.shoot("guest-card-terms", GUESTS, visit, click("Edit the visit"));
  await pages.shoot("guest-card-return", GUESTS, visit, click("Take the card back"));
}, 240_000);

test("a calendar stays in the window, and off its field", async () => {
  await open(GUESTS);
  await button("Edit the visit").click();
  const calendar = page.locator(".flatpickr-calendar.open");
  for (const [width, height] of [
    [1366, 640],
    [1024, 600],
    [390, 844],
  ] as const) {
    // The dialog stays open through all three sizes, so the calendar has to find its place anew
    // each time it opens.
    await page.setViewportSize({ width, height });
    for (const label of ["Valid from", "Valid to"]) {
      // The second click wouldn't reach a field that is covered.
      for (let clicks = 0; clicks < 2; clicks++) await field(label).click();
      const box = await calendar.boundingBox();
      if (!box) throw new Error("There is no calendar");
      // The smaller of the two coordinates stands for both the left and the upper edge; the next
      // two lines check the right and the lower one.
      expect(Math.min(box.x, box.y)).toBeGreaterThanOrEqual(0);
      expect(box.x + box.width).toBeLessThanOrEqual(width);
      expect(box.y + box.height).toBeLessThanOrEqual(height);
      // Escape must close the calendar and leave the dialog, whose fields the next round clicks.
      await page.keyboard.press("Escape");
    }
  }
});

describe("the cards", () => {
  test("are added by their whole numbers only", async () => {
    await open(CARDS);
    const added: unknown[] = [];
    page.on("request", (request) => {
      if (request.method() === "POST") added.push(request.postDataJSON());
    });
    // The dialog is opened from the keyboard, so the button has the focus beforehand and must have
    // it again after the card is added.
    await button("Add a card").focus();
    await page.keyboard.press("Enter");
    const number = field("Card number");
    await page.locator("[name=number]:focus").waitFor();
    // Two numbers in one field, parts too big for one and two bytes (at most 255 and 65535), zeros
    // and nothing at all are refused. The text stays as typed so that it can be corrected.
    for (const typed of ["0001715770 026,11834", "999,99999", "000,00000", ""]) {
      await number.fill(typed);
      await page.keyboard.press("Enter");
      await page.locator("dialog .field-problem").waitFor();
      expect(await number.inputValue()).toBe(typed);
    }
    expect(added).toEqual([]);
    // The last day counts whole.
    await field("Valid to").fill("31/12/2999");
    await number.fill("026,11900");
    await page.keyboard.press("Enter");
    await toast("Card added. It is switched off and opens no doors");
    // 26 is 0x1A and 11900 is 0x2E7C. The end is the last millisecond of 31/12/2999 in local time,
    // so the browser and the test must agree on the time zone.
    expect(added).toMatchObject([
      { number: "1A2E7C", identifierTypeId: 1, validTo: new Date(3000, 0, 1).getTime() - 1, employeeId: "0" },
    ]);
    expect(await page.locator(":focus").textContent()).toContain("Add a card");
  });

  test("can be typed before their types have come, and wait for them", async () => {
    await open(CARDS);
    // The page is loaded again after this, since the types of the first load may already have
    // come.
    const letTypesGo = await holdBack(page, /identifiers\/types/);
    await page.reload();
    await button("Add a card").click();
    await page.keyboard.type("026,11901");
    await page.keyboard.press("Enter");
    // The card is sent only after the types are let go, and the wait for the request is in place
    // before that happens.
    const [request] = await Promise.all([
      page.waitForRequest((request) => request.method() === "POST"),
      letTypesGo(),
    ]);
    expect(request.postDataJSON()).toMatchObject({ number: "1A2E7D", identifierTypeId: 1 });
    await toast("Card added");
  });

  test("keep what nobody has changed", async () => {
    // With an empty list of people the dialog can't find the holder of the card, yet saving must
    // send the same employee.
    await open(CARDS, { "GET /employees/all/short": { code: 200, data: [] } });
    // The 123 milliseconds don't fit into a field that shows minutes. They survive only if an
    // untouched start is sent as it was stored.
    const terms = { employeeId: 1, modeType: 2, validFrom: 1_750_000_000_123 };
    const { id } = await addCard(300, { ...terms, active: true });
    await button("Refresh").click();
    await row("026,12133").getByRole("button", { name: "Edit" }).click();
    await field("Valid to").fill("31/12/2999 10:00");
    const [request] = await Promise.all([
      page.waitForRequest(`**/identifier/${id}`),
      page.locator("dialog").getByRole("button", { name: "Save" }).click(),
    ]);
    expect(request.postDataJSON()).toMatchObject(terms);
    await toast("Card saved");
  });

  test("of two that are asked for only the second one opens", async () => {
    let answerFirst = () => {};
    // The reply for card 1 waits on this promise, so card 2, asked for later, is answered first.
    const late = new Promise<void>((resolve) => {
      answerFirst = resolve;
    });
    await open(CARDS, {
      "GET /identifier/1": async (request: Request) => {
        await late;
        return (await page.request.get(request.url())).json();
      },
    });
    await row("026,11834").getByRole("button", { name: "Edit" }).click();
    await row("026,11835").getByRole("button", { name: "Edit" }).click();
    await field("Card number").waitFor();
    const answer = page.waitForResponse("**/identifier/1?*");
    answerFirst();
    // Once the late answer has arrived in full, the dialog must still show the second card.
    await (await answer).finished();
    expect(await field("Card number").inputValue()).toBe("026,11835");
  });

  test("leave nothing in the dialog when it's opened anew before the page has drawn it closed", async () => {
    await open(CARDS);
    await button("Edit").first().click();
    await field("Card number").waitFor();
    const add = await page.locator(".j-add-card").boundingBox();
    if (!add) throw new Error("There is no button");
    // The page's only thread is kept busy for 300 ms. Escape and the click queue up meanwhile and
    // are handled with no drawing between them.
    const busy = page.evaluate("for (const end = performance.now() + 300; performance.now() < end; );");
    // The click goes to coordinates measured beforehand, because a click through a locator would
    // first have to ask the busy page.
    await Promise.all([busy, page.keyboard.press("Escape"), page.mouse.click(add.x + 9, add.y + 9)]);
    await page.keyboard.type("026");
    expect(await field("Card number").inputValue()).toBe("026");
  });

  test("of another list can't be taken for those that were asked for", async () => {
    await open(CARDS);
    const letCardsGo = await holdBack(page, /identifiers-removed/);
    await row("026,11835").waitFor();
    await page.getByLabel("Deleted cards").check();
    // Until the deleted cards come, the old rows stay in view but inert, so none of them can be
    // clicked as if it were on the new list.
    await page.locator("tbody[inert]", { hasText: "026,11835" }).waitFor();
    await letCardsGo();
    await row("026,11842").waitFor();
  });

  test("stay closed when somebody types elsewhere by the time they come", async () => {
    await open(CARDS);
    const letCardGo = await holdBack(page, /identifier\/2\?/);
    await row("026,11835").getByRole("button", { name: "Edit" }).click();
    const search = page.getByPlaceholder("Search...");
    await search.click();
    await letCardGo();
    // The loading mark goes once the answer has been dealt with. A dialog opened by it would have
    // taken the focus, and the typing below would miss the search field.
    await page.locator(".btn-loading").waitFor({ state: "detached" });
    await page.keyboard.type("026,11836");
    expect(await search.inputValue()).toBe("026,11836");
  });

  test("can be given to people whose list was lost at first", async () => {
    await open(CARDS);
    // Just the first request for the people is broken off, the one the reload makes. Opening the
    // choice in the dialog must then fetch them again.
    await page.route(/employees\/all\/short/, (route) => route.abort(), { times: 1 });
    await page.reload();
    await button("Add a card").click();
    await page.locator("dialog[open] .ts-control").click();
    await page.getByRole("option", { name: "Anna Berg" }).waitFor();
  });

  test("go one by one, also under a double click, come back with a reason, and go for good", async () => {
    await open(CARDS);
    const bins = page.getByRole("button", { name: "Delete" });
    await bins.first().waitFor();
    const before = await bins.count();
    await bins.first().dblclick();
    await toast("Card deleted");
    // Exactly one row is gone, so the second click of the double click didn't delete the card that
    // moved up.
    await expect.poll(() => bins.count()).toBe(before - 1);

    await page.getByLabel("Deleted cards").check();
    await row("026,11834").getByRole("button", { name: "Restore the card" }).click();
    const reason = field("Why the card is restored");
    // One letter between spaces isn't reason enough, so the button stays disabled.
    await reason.fill("    x    ");
    expect(await button("Restore").isDisabled()).toBe(true);
    await reason.fill("A mistake");
    await page.keyboard.press("Enter");
    await toast("Card restored");

    // The restored card is looked for among the inactive ones: restoring it doesn't switch it on
    // again.
    await page.getByLabel("Inactive cards").check();
    await row("026,11834").getByRole("button", { name: "Delete" }).click();
    await page.getByLabel("Deleted cards").check();
    await row("026,11834").locator(".j-btn-full-delete").click();
    // This is the same card written as one decimal number, 26 × 65536 + 11834 = 1715770, but the
    // confirmation wants it in the form that is shown.
    await page.locator(".j-input-number").fill("0001715770");
    expect(await page.locator("dialog[open]").getByRole("button", { name: "Delete" }).isDisabled()).toBe(
      true,
    );
    await page.locator(".j-input-number").fill("026,11834");
    await page.keyboard.press("Enter");
    await page.getByRole("heading", { name: "Card deleted: 026,11834" }).waitFor();
  });

  test("come from a reader on the desk, which is opened once", async () => {
    await open(CARDS);
    // An init script takes effect from the next load on, hence the reload. The port it provides is
    // already permitted, so the page connects without a click.
    await page.addInitScript(FAKE_READER);
    await page.reload();
    await button("Add a card").click();
    const connected = page.getByRole("button", { name: "Connected: R-8 USB No. 4682" });
    await connected.waitFor();
    await page.evaluate('sendLine("Em-Marine[5A00] 090,12345")');
    await expect.poll(() => field("Card number").inputValue()).toBe("090,12345");
    // The same reading is now written as a whole number: 90 × 65536 + 12345 = 5910585, filled up
    // to ten digits.
    await page.locator("[name=card-type]").selectOption("DECIMAL");
    await page.evaluate('sendLine("Em-Marine[5A00] 090,12345")');
    await expect.poll(() => field("Card number").inputValue()).toBe("0005910585");
    await page.keyboard.press("Escape");
    await button("Edit").first().click();
    const stored = await field("Card number").inputValue();
    // A card held to the reader must not change the number of a stored card that is being edited.
    await page.evaluate('sendLine("Em-Marine[5A00] 090,12345")');
    expect(await field("Card number").inputValue()).toBe(stored);
    await page.keyboard.press("Escape");
    await button("Add a card").click();
    // Closing and reopening dialogs has not opened the port again. A click on the connected reader
    // does so on purpose, and the count goes to 2.
    expect(await page.evaluate("openings")).toBe(1);
    await connected.click();
    await expect.poll(() => page.evaluate("openings")).toBe(2);
    await page.evaluate("unplug()");
    await button("Connect a desktop reader").waitFor();
  });
});

/** A serial port with a reader that answers the hello with its banner. */
const FAKE_READER = `
  let lines;
  globalThis.openings = 0;
  globalThis.sendLine = (text) => lines.enqueue(new TextEncoder().encode(text + "\\r\\n"));
  globalThis.unplug = () => lines.close();
  const port = {
    async open({ baudRate }) {
      if (this.readable || baudRate !== 9600) throw new Error("The port is open");
      openings++;
      this.readable = new ReadableStream({ start: (controller) => { lines = controller; } });
      this.writable = new WritableStream({
        write: (bytes) => { if (String(bytes) === "105,19,16") sendLine("R-8 USB ADAPTER S/N:4682 "); },
      });
    },
    async close() { this.readable = undefined; },
  };
  Object.defineProperty(navigator, "serial", {
    value: { getPorts: async () => [port], requestPort: async () => port },
  });
`;

test("whoever is being chosen stays so when the people come anew", async () => {
  await open(GUESTS);
  const lend = row("026,11840").getByRole("button", { name: "Give the card to an employee" });
  const person = (name: string) => page.getByRole("option", { name }).waitFor();
  // The first visit to the dialog loads the list of people. One Escape closes the list, the other
  // the dialog.
  await lend.click();
  await person("Anna Berg");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await send(page, "POST", "/worker", newPerson("Bea Bach"));
  // The old list is offered while the new one is held back, so the arrow key marks somebody from
  // the old one. When Bea Bach joins the options, the mark has to stay on Anna Berg.
  const letPeopleGo = await holdBack(page, /employeesActive/);
  await lend.click();
  await page.keyboard.type("B");
  await page.keyboard.press("ArrowDown");
  await letPeopleGo();
  await person("Bea Bach");
  await page.keyboard.press("Enter");
  expect(await page.locator("dialog[open] .item").innerText()).toBe("Anna Berg");
});

test("a guest card is lent, prolonged and taken back, and its history tells so", async () => {
  await open(GUESTS);
  await button("Add a guest card").click();
  await field("Card number").fill("100,00001");
  await page.keyboard.press("Enter");
  const card = row("100,00001");
  await card.getByRole("button", { name: "Give the card to a guest" }).click();
  await field("Add").check();
  await page.getByText("Without a department the card opens no door").waitFor();
  const issue = button("Give out the card");
  // Spaces alone don't count as a name.
  await field("Full name").fill("   ");
  expect(await issue.isDisabled()).toBe(true);
  await field("Full name").fill("  Greta   Gast ");
  // The warning stands until a later end is set, and then it must be gone.
  const warning = page.getByText("A card that ends now opens no door");
  await warning.waitFor();
  await page.getByRole("textbox", { name: "Valid to" }).fill("31/12/2998 18:00");
  expect(await warning.count()).toBe(0);
  const leaving = field("Block the card when its holder leaves the zone");
  await leaving.check();
  await issue.click();
  await toast("Card given to the guest");
  // Whoever comes again is in the list.
  await row("026,11840").getByRole("button", { name: "Give the card to a guest" }).click();
  // The same guest is entered again with plain spaces. The earlier name had more of them, and it
  // must still be recognised as the one already in the list.
  await field("Add").check();
  await field("Full name").fill("Greta Gast");
  await page.getByRole("textbox", { name: "Valid to" }).fill("31/12/2998 18:00");
  await issue.click();
  await page.getByText("Choose them there, or add something to the name").waitFor();
  await page.keyboard.press("Escape");
  await row("Greta Gast").getByRole("button", { name: "Edit the visit" }).click();
  expect(await leaving.isChecked()).toBe(true);
  await field("Valid to").fill("31/12/2999 18:00");
  await button("Save").click();
  await toast("Guest card saved");
  // The row is found by its new end date, so the saved visit must have reached the list before the
  // card is taken back.
  await row("31/12/2999").getByRole("button", { name: "Take the card back" }).click();
  await button("Confirm").click();
  await toast("Guest card taken back");
  await card.getByText("Inactive").waitFor();

  await page.goto(CARDS);
  await page.getByLabel("Guest cards").check();
  await card.getByText("Ordinary").waitFor();
  await card.getByRole("button", { name: "Show the events" }).click();
  await page.getByRole("heading", { name: "Card: 100,00001" }).waitFor();
  const steps = await page.locator("tbody .cell-main").allTextContents();
  // The history lists the newest step first, so it is turned round to read in the order of events.
  expect(steps.reverse()).toEqual([
    "Card added",
    "Card saved",
    "Card given to the guest",
    "Guest card saved",
    "Guest card taken back",
  ]);
});

test("a guest card that another desk has lent anew stays as it is", async () => {
  await open(GUESTS);
  const { id } = await addCard(400, { isGuest: true, active: true, employeeId: 1 });
  await button("Refresh").click();
  // This locator belongs to the first page and keeps to it, even while `page` stands for the other
  // desk below.
  const card = row("026,12233");
  await card.getByRole("button", { name: "Edit the visit" }).click();
  await page.getByRole("textbox", { name: "Valid to" }).fill("31/12/2999 18:00");

  // `button` and `row` use whatever `page` holds, so swapping it lets the same helpers act at the
  // second desk. It is swapped back before the first desk goes on.
  const mine = page;
  page = await pages.open(GUESTS, { login: root });
  await row("026,12233").getByRole("button", { name: "Take the card back" }).click();
  await button("Confirm").click();
  await row("026,12233").getByRole("button", { name: "Give the card to an employee" }).click();
  await page.locator("dialog[open] .ts-control").click();
  await page.getByRole("option", { name: "Bertram" }).click();
  await page.getByRole("textbox", { name: "Valid to" }).fill("31/12/2998 18:00");
  await button("Give out the card").click();
  await row("026,12233").getByText("Bertram").waitFor();
  // The record as the second desk left it is what the first desk must not alter.
  const lent = await send(page, "GET", `/identifier/${id}`);
  await page.context().close();
  page = mine;

  const question = page.getByText("This record has changed");
  await button("Save").click();
  await question.waitFor();
  // The first Escape closes the question, the second the visit behind it.
  for (const _ of ["the question", "the visit"]) await page.keyboard.press("Escape");
  // The first desk still shows the old row. Taking the card back from there must raise the same
  // question as saving did, since somebody else holds the card by now.
  await card.getByRole("button", { name: "Take the card back" }).click();
  await button("Confirm").click();
  await question.waitFor();
  await button("Load the record").click();
  await card.getByText("Bertram").waitFor();
  expect(await send(page, "GET", `/identifier/${id}`)).toEqual(lent);
});
