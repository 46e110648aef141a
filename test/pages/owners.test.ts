/*
 * Types names with the keyboard into the employee fields of the card dialog, the guest card dialog
 * and the reports page, and learns from the server or from the request whom the page took them
 * for. The people are made once, and the map of names links their ids to the texts that the tests
 * use. Opening the list of cards makes a new card and sets the shared page and id, on which
 * typing, saving and asking for the holder depend, so it has to come first in a card test.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, expect, test } from "vitest";
import { holdBack, Pages, root } from "../support/pages.ts";
import { newPerson, send } from "../support/places.ts";

/* Who is typed is who is meant, with pointer and keys alone. */

/** Their numbers tell people of one name apart. */
const people = [
  "Смирнов Александр",
  "Смирнов Александр Иванович",
  "Иван Иванов",
  "Иванов Иван",
  "Иванова Ия",
  "Иванов Иван Петрович",
  "Жуков Пётр",
  "Berg, Anna 1",
  "Петров Олег 12",
  "Петров Олег 34",
];

let pages: Pages;
let page: Page;
/** By their ids. */
const names = new Map<number, string>();
/** Each test has a card of its own, which belongs to the second of them at first. */
let card = 0xb00000;
/**
 * The card that is edited and asked about. A test that makes another card has to set it anew, or
 * the holder of the former card would be compared.
 */
let id: number;

beforeAll(async () => {
  pages = await Pages.start();
  page = await pages.open("/profile.html", { login: root });
  for (const person of people) {
    // Splits just the two who share a name: "Петров Олег 12" gives the full name "Петров Олег" and
    // the number "12". For the others exec returns null, and the defaults keep the whole text as
    // the name, so "Berg, Anna 1" keeps its digit.
    const [, fullName = person, personalNumber = ""] = /^(Петров .*) (\d+)$/.exec(person) ?? [];
    await send(page, "POST", "/worker", newPerson(fullName, { shortName: personalNumber, personalNumber }));
  }
  type Person = { id: number; fullName: string; personalNumber: string | null };
  // The ids come from the server. The number is put behind the name again, so "Петров Олег" with
  // "34" is known as "Петров Олег 34", and trim drops the space where there is no number.
  for (const person of await send<Person[]>(page, "GET", "/employees/all/short"))
    names.set(person.id, `${person.fullName} ${person.personalNumber ?? ""}`.trim());
  await page.context().close();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

/**
 * Searches the map by its values, and gives undefined for a name that nobody has.
 */
const idOf = (name: string) => [...names].find(([, known]) => known === name)?.[0];
const button = (name: string) => page.getByRole("button", { name, exact: true });
const owner = () => page.locator("#select-employees-ts-control");
const problem = () => page.locator("dialog .field-problem", { hasText: "Choose one from the list" });
/**
 * A card without an employee has null here, which is looked up as 0 and comes out as undefined.
 * Tests that expect nobody rely on that.
 */
const holder = async () => {
  const { employeeId } = await send<{ employeeId: number | null }>(page, "GET", `/identifier/${id}`);
  return names.get(employeeId ?? 0);
};

async function open(): Promise<void> {
  page = await pages.open("/identifiers-management.html", { login: root });
  const employeeId = idOf("Смирнов Александр Иванович");
  // Counted up before it is used, so the first card is "b00001" and no two tests share a number.
  const number = (++card).toString(16);
  const terms = { number, identifierTypeId: 1, modeType: 5, active: true, employeeId };
  ({ id } = await send<{ id: number }>(page, "POST", "/identifier", terms));
  // The card was made behind the back of the page, which was already open, so its row has to be
  // fetched before it can be edited.
  await button("Refresh").click();
}

/**
 * Opens the editor of the card and types into the owner field, without choosing or saving
 * anything. An empty text just puts the focus there.
 */
async function type(text: string): Promise<void> {
  await page.locator(`tr[data-id="${id}"]`).getByRole("button", { name: "Edit" }).click();
  await owner().click();
  await page.keyboard.type(text);
}

/**
 * Returns when the dialog has closed, so that the holder is asked for after the saving. If the
 * page refuses to save, the wait times out and the test fails.
 */
async function save(): Promise<void> {
  await button("Save").click();
  await page.locator("dialog[open]").waitFor({ state: "detached" });
}

/** What is typed, and who it is. The list of a text that fits more people hides the button. */
const few = { "Смирнов Александр": "Смирнов Александр", "жуков петр": "Жуков Пётр" };
/**
 * These run in turn on one card, so each text replaces the person before it. "Иванов Иван" is also
 * how "Иванов Иван Петрович" begins, and still has to mean the shorter name. "no" fits nobody and
 * leaves the card without an owner.
 */
const whole = {
  ...few,
  "Иванов Иван": "Иванов Иван",
  "Иван Иванов": "Иван Иванов",
  "Иванова Ия": "Иванова Ия",
  "Петров Олег 34": "Петров Олег 34",
  no: undefined,
};

test.each([
  ["Enter", whole],
  ["Tab", whole],
  ["a click on Save", few],
])("a whole name is enough, with %s", async (key, typed) => {
  await open();
  for (const [text, expected] of Object.entries(typed)) {
    await type(text);
    // The third row of the table has words instead of a key, and its shorter list keeps it from
    // being pressed.
    if (typed === whole) await page.keyboard.press(key);
    await save();
    // The text stands on both sides so that a failure tells which of them went wrong.
    expect([text, await holder()]).toEqual([text, expected]);
  }
});

test("a text that is nobody's, or several people's, stays and is not saved", async () => {
  await open();
  for (const text of ["Смирнов Алекс", "Петров Олег"]) {
    await type(text);
    await button("Save").click();
    await problem().waitFor();
    // Takes the focus elsewhere, so that the wait for it below proves that the second attempt to
    // save has brought it back.
    await page.getByLabel("Card type").focus();
    await button("Save").click();
    await page.locator("#select-employees-ts-control:focus").waitFor();
    expect(await owner().inputValue()).toBe(text);
    // Enter chooses none of those who share the name, and the arrows do.
    await page.keyboard.press("Enter");
    // Two steps down reach the second of the two, hence the number 34 at the end. For "Смирнов
    // Алекс" the Enter before has to be enough for the dialog to close.
    if (text === "Петров Олег")
      for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
    await save();
  }
  expect(await holder()).toBe("Петров Олег 34");
});

test("a text that stayed in the field is completed after a click on it", async () => {
  await open();
  await type("Жуков");
  // A click on the heading takes the focus out of the field while "Жуков" is unfinished.
  await page.locator("dialog[open] h2").click();
  await problem().waitFor();
  await owner().click();
  // Continues the text that is still there to "Жуков Петр", which has to find "Жуков Пётр"
  // although it is written with another letter.
  await page.keyboard.type(" Петр");
  await page.keyboard.press("Enter");
  await save();
  expect(await holder()).toBe("Жуков Пётр");
});

test("whoever is taken out of the field has the card no longer, and a text that is taken back changes nothing", async () => {
  await open();
  await type("Иванов");
  // One Backspace for each of the six letters empties the text and goes no further. One more, in a
  // field without text, is what removes the owner, as the second half shows.
  for (const _ of "Иванов") await page.keyboard.press("Backspace");
  await page.keyboard.press("Tab");
  await save();
  expect(await holder()).toBe("Смирнов Александр Иванович");
  await type("");
  await page.keyboard.press("Backspace");
  await save();
  expect(await holder()).toBeUndefined();
});

test("a name is pasted as it stands", async () => {
  await open();
  // The search box serves to get the name onto the clipboard, and cutting leaves it empty again.
  // Neither the comma in the name nor the spaces around it may keep the person from being found.
  await page.getByPlaceholder("Search...").click();
  await page.keyboard.type(" Berg, Anna 1 ");
  for (const key of ["Control+A", "Control+X"]) await page.keyboard.press(key);
  await type("");
  for (const key of ["Control+V", "Tab"]) await page.keyboard.press(key);
  await save();
  expect(await holder()).toBe("Berg, Anna 1");
});

test("what is pasted with the mouse counts, not what comes to lie under it", async () => {
  await open();
  await type("");
  const third = page.locator("#select-employees-ts-dropdown .option").nth(2);
  await third.hover();
  // Sends the input without any key events, as pasting with the mouse would. The list then changes
  // under the resting pointer, and Enter must take the pasted person, not the option there.
  await page.keyboard.insertText("Иванов Иван");
  // The pointer stays where it was.
  await third.hover();
  await page.keyboard.press("Enter");
  await save();
  expect(await holder()).toBe("Иванов Иван");
});

test("whoever types faster than the people come is waited for", async () => {
  await open();
  // Set before the reload, so that the request for the people is caught when the page loads again.
  const letPeopleGo = await holdBack(page, /employees\/all\/short/);
  await page.reload();
  await button("Add a card").click();
  await page.keyboard.type("200,00001");
  await owner().click();
  await page.keyboard.type("Иванов Иван");
  await button("Add").click();
  // The people are let go after the click on "Add", so the request can carry the right id only if
  // the page has waited for them.
  const [request] = await Promise.all([
    page.waitForRequest((request) => request.method() === "POST"),
    letPeopleGo(),
  ]);
  expect(request.postDataJSON()).toMatchObject({ employeeId: String(idOf("Иванов Иван")) });
});

test("Enter in the untouched field leaves the card to its owner", async () => {
  await open();
  await type("");
  // The first Enter is for the list and the second for the dialog, which closes without a click on
  // "Save".
  for (const _ of ["the list", "the dialog"]) await page.keyboard.press("Enter");
  await page.locator("dialog[open]").waitFor({ state: "detached" });
  expect(await holder()).toBe("Смирнов Александр Иванович");
});

test.each(["offered", "still to come"])(
  "a guest card is lent to whoever was typed, with the list %s",
  async (state) => {
    await open();
    const lent = { number: (++card).toString(16), identifierTypeId: 1 };
    // From here on the id is that of the guest card, and the holder is asked for that one.
    ({ id } = await send<{ id: number }>(page, "POST", "/identifier/guest", lent));
    await page.goto("/guests-management.html");
    const letPeopleGo = await holdBack(page, /employeesActive\/short/);
    if (state === "offered") void letPeopleGo();
    await page
      .locator(`tr[data-id="${id}"]`)
      .getByRole("button", { name: "Give the card to an employee" })
      .click();
    await page.locator("#employee-list-ts-control").click();
    await page.keyboard.type("Жуков Петр");
    await page
      .locator("#employee-list-ts-dropdown", { hasText: state === "offered" ? "Жуков Пётр" : "Loading" })
      .waitFor();
    // It's disabled while nobody is chosen, and has to hear the click all the same.
    const { x = 0, y = 0, width = 0, height = 0 } = (await button("Give out the card").boundingBox()) ?? {};
    // A click through the locator would wait until the button is enabled. The mouse clicks the
    // middle of its box at once.
    await page.mouse.click(x + width / 2, y + height / 2);
    if (state !== "offered") await letPeopleGo();
    await page.locator("dialog[open]").waitFor({ state: "detached", timeout: 10_000 });
    expect(await holder()).toBe("Жуков Пётр");
  },
);

test("a report is about those who were typed, or isn't made", async () => {
  page = await pages.open("/reports.html", { login: root });
  const reports: { selectedPersons: string[] }[] = [];
  page.on("request", (request) => {
    if (request.method() === "POST") reports.push(request.postDataJSON());
  });
  const persons = page.locator("#report-employees-ts-control");
  await persons.click();
  // An entry with a space is typed as text, and the others are pressed as keys.
  for (const key of ["Иванов Иван", "Enter", "Жуков Петр", "Tab"])
    if (key.includes(" ")) await page.keyboard.type(key);
    else await page.keyboard.press(key);
  await button("Report").click();
  await expect.poll(() => reports).toHaveLength(1);
  expect(reports[0]?.selectedPersons).toEqual(["Иванов Иван", "Жуков Пётр"].map(idOf).map(String));
  await button("Filter").click();
  await persons.click();
  await page.keyboard.type("Смирнов");
  await button("Filter").click();
  await button("Report").click();
  await page.getByText("Choose one from the list").waitFor();
  // The message has been waited for, so the click has had its effect, and the count still being 1
  // means that no second report was asked for.
  expect(reports).toHaveLength(1);
});

test.each([
  ["Movements", "report-events", "Timesheet"],
  ["Timesheet", "report-employees", "Traffic"],
])("what was typed for %s into %s doesn't hold back %s", async (kind, field, other) => {
  page = await pages.open("/reports.html", { login: root });
  await page.getByText(kind, { exact: true }).first().click();
  await page.locator(`#${field}-ts-control`).click();
  await page.keyboard.type("nothing such");
  await page.getByText(other, { exact: true }).first().click();
  // The unfinished text belongs to a kind of report that is no longer chosen. That a request goes
  // out at all is the proof.
  await Promise.all([page.waitForRequest(/reports\/(timesheet|traffic)/), button("Report").click()]);
});
