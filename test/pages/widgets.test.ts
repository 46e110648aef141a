import { rmSync } from "node:fs";
import type { Page } from "playwright-core";
import { beforeAll, beforeEach, describe, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";
import { buildTrialPage } from "../support/trialPage.ts";

let pages: Pages;
let files: string;

beforeAll(async () => {
  [pages, files] = await Promise.all([Pages.start(), buildTrialPage()]);
  return async () => {
    await pages.stop();
    rmSync(files, { recursive: true });
  };
});

const open = () => pages.open("/trial.html", { login: root, files });

test("the widgets look right", async () => {
  await pages.shoot("widgets", "/trial.html", { login: root, files }, async (page) => {
    await page.locator(".ts-control").first().click();
  });
  await pages.shoot("date-picker", "/trial.html", { login: root, files }, async (page) => {
    await page.getByLabel("Moment").click();
  });
  await pages.shoot("dialog", "/trial.html", { login: root, files }, async (page) => {
    await page.locator("#remove").click();
  });
  expect(pages.faults).toEqual([]);
}, 240_000);

describe("a picker", () => {
  let page: Page;
  const chosen = (place: number) =>
    page.locator(".ts-wrapper").nth(place).locator(".item > span").allTextContents();

  beforeEach(async () => {
    page = await open();
    return () => page.context().close();
  });

  test("keeps the choice of all exclusive, by keyboard alone", async () => {
    expect(await chosen(0)).toEqual(["All"]);
    await page.locator("#persons-ts-control").focus();
    await page.keyboard.type("00042");
    await page.keyboard.press("Enter");
    expect(await chosen(0)).toEqual(["Person 00042"]);
    await page.keyboard.press("Backspace");
    expect(await chosen(0)).toEqual(["All"]);
  });

  test("draws few options, and fetches only the photos in view", async () => {
    const photos: string[] = [];
    page.on("request", (request) => {
      if (request.url().includes("/employees-avatar/")) photos.push(request.url());
    });
    await page.locator(".ts-control").first().click();
    await expect.poll(() => photos.length).toBeGreaterThan(3);
    await expect.poll(() => page.locator(".ts-dropdown").first().locator(".option").count()).toBe(50);
    expect(photos.length).toBeLessThan(25);
  });

  test("of a tree offers nothing below a chosen record", async () => {
    const control = page.locator(".ts-wrapper").nth(1);
    const options = control.locator(".option");
    await control.locator(".ts-control").click();
    await expect.poll(() => options.count()).toBe(3);
    await options.filter({ hasText: "Archive" }).click();
    expect((await chosen(1))[0]).toMatch(/^Office->Archive/);
    await options.filter({ hasText: "Office" }).first().click();
    expect(await chosen(1)).toEqual(["Office"]);
    await control.locator(".remove").click();
    await control.locator(".ts-control").click();
    await expect.poll(() => options.count()).toBe(3);
  });
});

test("the bar of pages says what is shown, and turns to another page", async () => {
  const page = await open();
  const line = page.locator(".number-of-records");
  const turn = (name: string) => page.locator(".pagination").getByRole("button", { name, exact: true });
  expect(await line.textContent()).toContain("11 to 20 of 57");
  await turn("6").click();
  expect(await line.textContent()).toContain("51 to 57 of 57");
  expect(await turn("Next page").isDisabled()).toBe(true);
  for (let back = 0; back < 5; back++) await turn("Previous page").press("Enter");
  expect(await line.textContent()).toContain("1 to 10 of 57");
  expect(await page.evaluate("document.activeElement.textContent")).toBe("Previous page");
  await page.context().close();
});

test("a dialog takes the focus and gives it back, and its toasts stand above it", async () => {
  const page = await open();
  await page.locator("#remove").focus();
  await page.keyboard.press("Enter");
  const button = page.locator("#confirm");
  await page.locator("#word").fill("delete");
  expect(await button.isDisabled()).toBe(true);
  await page.locator("#word").fill(" DELETE ");
  await button.click();
  await page.getByText("The converter is successfully removed").waitFor();
  expect(await page.evaluate("document.activeElement.id")).toBe("remove");
  expect(await page.locator("#removal").isVisible()).toBe(false);
});

test("fields take what they should", async () => {
  const page = await open();
  await page.getByLabel("Blue").check();
  expect(await page.locator("#colour").inputValue()).toBe("#45aaf2");
  const taken = async () => {
    await page.getByRole("button", { name: "Take" }).click();
    return JSON.parse((await page.locator("output").textContent()) || "null");
  };
  await page.getByLabel("Card number").fill("026,11834");
  await page.getByLabel("Moment").fill("2025-02-01 07:15");
  await page.getByLabel("Birthday").fill("5.7.1995");
  await page.getByLabel("Margin").fill("20");
  const { since, ...others } = await taken();
  expect(others).toEqual({
    card: "1A2E3A",
    moment: new Date(2025, 1, 1, 7, 15).getTime(),
    birthday: new Date(1995, 6, 5, 12).getTime(),
    time: 29_100_000,
    margin: 1_200_000,
  });
  expect(await page.getByLabel("Moment").inputValue()).toBe("01/02/2025 07:15");
  expect(pages.faults).toEqual([]);
});

test.each([
  ["Card number", "0001715770 026,11834", "Three digits, a comma and five digits"],
  ["Birthday", "31/02/1995", "Day, month and a year of four digits"],
  ["Birthday", "31/12/27", "Day, month and a year of four digits"],
  ["Birthday", "31/12/2999", "This date is too early or too late"],
  ["Moment", "", "Fill in this field"],
])("%s keeps %j, and says why it can't be taken", async (label, typed, reason) => {
  const page = await open();
  const field = page.getByLabel(label);
  await field.click();
  await field.fill(typed);
  await page.getByRole("button", { name: "Take" }).click();
  await page.locator(".field-problem", { hasText: reason }).waitFor();
  expect([await field.inputValue(), await page.locator("output").textContent()]).toEqual([typed, ""]);
  await page.context().close();
});
