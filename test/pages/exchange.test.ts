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

afterEach(async () => {
  await page?.context().close();
  expect(pages.faults.splice(0)).toEqual([]);
});

const toast = (text: string) => page.locator(".toast-message", { hasText: text }).last().waitFor();
const people = async () =>
  (await send<{ fullName: string }[]>(page, "GET", "/employees/all/short/department/all")).map(
    ({ fullName }) => fullName,
  );

test("an exported database is imported again, after a question", async () => {
  page = await pages.open(PAGE, { login: root });
  await send(page, "POST", "/worker", newPerson("Anna Berg"));
  const exported = page.locator(".j-nuvel .j-export").click();
  const [download] = await Promise.all([page.waitForEvent("download"), exported]);
  const path = await download.path();
  await send(page, "POST", "/worker", newPerson("David Cole"));

  const file = { name: "site.json", mimeType: "application/json", buffer: readFileSync(path) };
  const field = page.locator(".j-nuvel [name=import-file]");
  const questions: string[] = [];
  page.on("dialog", (question) => {
    questions.push(question.message());
    // The first answer is no.
    return questions.length === 1 ? question.dismiss() : question.accept();
  });
  await field.setInputFiles(file);
  expect(await field.inputValue()).toBe("");
  expect(await people()).toEqual(["Anna Berg", "David Cole"]);
  await field.setInputFiles(file);
  await toast("The data is successfully imported");
  expect(questions[1]).toContain("all data in the database will be deleted");
  expect(await people()).toEqual(["Anna Berg"]);
});

test("accountants move people, but no whole database", async () => {
  const login = { login: "anna", password: "anna's" };
  page = await pages.open(PAGE, { login: root });
  await send(page, "POST", "/user", { ...login, role: "accountant" });
  await page.context().close();
  page = await pages.open(PAGE, { login });
  await page.locator(".j-nuvel-workers").waitFor();
  expect(await page.locator(".j-nuvel").count()).toBe(0);
});

test("people of a file come in beside the others, once it's one of theirs", async () => {
  page = await pages.open(PAGE, { login: root });
  const csv = await (await page.request.get("/export/workers/csv")).body();
  const field = page.locator(".j-nuvel-workers .j-import-csv input");
  await field.setInputFiles({ name: "people.csv", mimeType: "text/csv", buffer: csv });
  await toast("Imported data in the background");
  await expect.poll(() => field.inputValue()).toBe("");
  const sheet = page.locator(".j-miravo .j-import-xlsx input");
  await sheet.setInputFiles({ name: "people.csv", mimeType: "text/csv", buffer: csv });
  await toast("Incorrect extension of the file with imports");
  const json = page.locator(".j-nuvel-workers .j-import-json input");
  await json.setInputFiles({ name: "cut.json", mimeType: "application/json", buffer: Buffer.from("[{") });
  await toast("The file is no complete JSON.");
});

test("looks right", () => pages.shoot("exchange", PAGE, { login: root }));
