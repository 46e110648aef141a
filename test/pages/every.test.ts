import { readdirSync } from "node:fs";
import { beforeAll, describe, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

/** Controls as a screen reader tells of them, such as `- button "Add"`: these have no name. */
const nameless =
  /^\s*- (button|link|textbox|searchbox|combobox|listbox|checkbox|radio|switch|spinbutton)(:| \[|$)/;

describe.each(readdirSync("web/screens"))("the page %s", (name) => {
  test.each([1440, 1024, 390])("fits into %i pixels, and names its controls", async (width) => {
    const login = name === "login" ? undefined : root;
    const page = await pages.open(`/${name}.html`, { login, width });
    expect(await page.evaluate("document.documentElement.scrollWidth - innerWidth")).toBe(0);
    const controls = (await page.locator("body").ariaSnapshot()).split("\n");
    expect(controls.filter((control) => nameless.test(control))).toEqual([]);
    await page.context().close();
    expect(pages.faults.splice(0)).toEqual([]);
  });
});
