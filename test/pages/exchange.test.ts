/*
 * Drives the export and import page in a browser, against one server that the tests share. Files
 * go through the page's own fields, and the outcome is read from toasts, from the result dialog or
 * back from the server. Each test sets the shared `page` before it calls `toast` or `people`,
 * which read that variable when they run. `importSheets` takes its page as an argument, since the
 * screenshots hand it a page of their own.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterEach, beforeAll, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";
import { newPerson, send } from "../support/places.ts";

/* People and whole databases, out of the system and back into it. */

const PAGE = "/export-and-import.html";

let pages: Pages;
let page: Page;

beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

/**
 * Several toasts may be on the page at once, so the newest one with this text is waited for.
 */
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).last().waitFor();
const people = async () =>
  (await send<{ fullName: string }[]>(page, "GET", "/employees/all/short/department/all")).map(
    ({ fullName }) => fullName,
  );

test("an exported database is imported again, after a question", async () => {
  page = await pages.open(PAGE, { login: root });
  await send(page, "POST", "/worker", newPerson("Anna Berg"));
  // The click is only begun here and awaited together with the event, so the listener is in place
  // before a download can come.
  const exported = page.locator(".j-nuvel .j-export").click();
  const [download] = await Promise.all([page.waitForEvent("download"), exported]);
  const path = await download.path();
  // David comes after the export, so the import must remove him again, while Anna is in the file.
  await send(page, "POST", "/worker", newPerson("David Cole"));

  const file = { name: "site.json", mimeType: "application/json", buffer: readFileSync(path) };
  const field = page.locator(".j-nuvel [name=import-file]");
  const questions: string[] = [];
  // With a listener in place Playwright no longer answers dialogs by itself, so each question has
  // to be dismissed or accepted here.
  page.on("dialog", (question) => {
    questions.push(question.message());
    // The first answer is no.
    return questions.length === 1 ? question.dismiss() : question.accept();
  });
  await field.setInputFiles(file);
  // A browser reports no change when a user picks the same file twice in a row, unless the field
  // was emptied in between.
  expect(await field.inputValue()).toBe("");
  expect(await people()).toEqual(["Anna Berg", "David Cole"]);
  await field.setInputFiles(file);
  await toast("Data imported");
  // The second question is the one that gets a yes. The first was refused and left both people in
  // place.
  expect(questions[1]).toContain("deletes all data in the database");
  expect(await people()).toEqual(["Anna Berg"]);
});

test("accountants move people, but no whole database", async () => {
  const login = { login: "anna", password: "anna's" };
  page = await pages.open(PAGE, { login: root });
  await send(page, "POST", "/user", { ...login, role: "accountant" });
  await page.context().close();
  page = await pages.open(PAGE, { login });
  // Waiting for the part about people first makes sure that the zero below doesn't come from a
  // page that is still being built.
  await page.locator(".j-nuvel-workers").waitFor();
  expect(await page.locator(".j-nuvel").count()).toBe(0);
});

/**
 * Each row has eight fields in the order of the titles, so ";;Ode;Eva;;31.02.1980;;" is a last
 * name, a first name and a birthday. Without rows the file holds the titles alone.
 */
const csv = (name: string, ...rows: string[]) => {
  const titles = "Department;Position;Last name;First name;Middle name;Birthday;Comment;Card";
  return { name, mimeType: "text/csv", buffer: Buffer.from([titles, ...rows].join("\r\n")) };
};

/**
 * Imports two files in a row, closing the first result but leaving the second open, so that the
 * caller can read or photograph it.
 */
async function importSheets(page: Page) {
  const field = page.locator(".j-nuvel-workers .j-import-csv input");
  const result = page.locator("#import-result");
  // Rows are counted with the titles as row 1, so Eva is row 2 and Ben row 3. There is no 31
  // February, and the bare card number is listed as well, while the second file writes it as
  // [](171,52719).
  await field.setInputFiles(csv("first.csv", ";;Ode;Eva;;31.02.1980;;", ";;Ode;Ben;;;;171,52719"));
  await result.getByText("Row 2, Birthday").waitFor();
  expect(await result.locator("dl").innerText()).toMatch(/31\.02\.1980\s+Row 3, Card\s+171,52719/);
  await result.locator(".dialog-foot button").click();

  // Eva and Ben are added. Both rows bear one card, which goes to Eva, so a single card is added
  // and Ben's is listed. The last row names Eva again and is left out.
  const rows = ["Yard;;Ode;Eva;;28.02.1980;;[](171,52719)", ";;Ode;Ben;;;;[](171,52719)", ";;Ode;Eva;;;;"];
  await field.setInputFiles(csv("second.csv", ...rows));
  await result.getByText("second.csv").waitFor();
  return result;
}

test("people of a file come in beside the others, and whoever doesn't is listed", async () => {
  page = await pages.open(PAGE, { login: root });
  const result = await importSheets(page);
  expect(await result.innerText()).toMatch(
    /added: 2\s+People left out: 1\s+Cards added: 1\s+Columns left out: Department/,
  );
  expect(await result.locator("dt").allInnerTexts()).toEqual(["Ode Ben, 171,52719", "Ode Eva"]);
  // Others may be in the shared database already, so only the presence of these two is checked.
  expect(await people()).toEqual(expect.arrayContaining(["Ode Ben", "Ode Eva"]));
  await result.locator(".dialog-foot button").click();

  const group = Buffer.from('<Export><Base><Group Name="Yard"/></Base></Export>');
  const departments = { name: "yard.xml", mimeType: "text/xml", buffer: group };
  await page.locator(".j-miravo .j-import input").setInputFiles(departments);
  await result.getByText("may pass everywhere until you set their access: Yard").waitFor();
  await result.locator(".dialog-foot button").click();

  // The spread keeps the name and type of a CSV file, and only the content is replaced by titles
  // that lack the required columns.
  const other = { ...csv("other.csv"), buffer: Buffer.from("Name;Card") };
  await page.locator(".j-nuvel-workers .j-import-csv input").setInputFiles(other);
  await result.getByText("Department, Position, Last name").waitFor();
  await result.locator(".dialog-foot button").click();
  // In UTF-8 the byte 0xcf opens a sequence of two bytes, so alone it can't be decoded.
  const russian = { ...other, buffer: Buffer.from([0xcf]) };
  await page.locator(".j-nuvel-workers .j-import-csv input").setInputFiles(russian);
  await result.getByText("encoding UTF-8").waitFor();
  await result.locator(".dialog-foot button").click();
  // The same CSV file goes into the field for spreadsheets, where it is refused for its type.
  await page.locator(".j-miravo .j-import-xlsx input").setInputFiles(other);
  await toast("This type of file can't be imported");
  const json = page.locator(".j-nuvel-workers .j-import-json input");
  await json.setInputFiles({ name: "cut.json", mimeType: "application/json", buffer: Buffer.from("[{") });
  await toast("The file is no complete JSON.");
});

test("an import that is refused for another reason tells it until somebody closes it", async () => {
  const refusal = { code: 423, messageCode: "FIRE_MODE_CONTROL_LOCKED", data: { fireLock: true } };
  // The answer is canned, so no fire mode has to be started on the server for it.
  const replies = { "POST /import/workers/csv": refusal };
  page = await pages.open(PAGE, { login: root, replies });
  await page.locator(".j-nuvel-workers .j-import-csv input").setInputFiles(csv("a.csv"));
  await page.locator(".toast-message .btn-close").waitFor();
  // This refusal has no rows to list, so it must not open the result dialog.
  expect(await page.locator("#import-result").count()).toBe(0);
});

test("looks right", async () => {
  await pages.shoot("exchange", PAGE, { login: root });
  await pages.shoot("exchange-result", PAGE, { login: root }, importSheets, [1440, 390]);
});
