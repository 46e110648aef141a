/*
 * Opens each file of web/screens as a page of one running server and resizes it to three windows,
 * from desktop to phone. In each window it fails on sideways overflow and on controls without a
 * name.
 */
import { readdirSync } from "node:fs";
import { afterEach, beforeAll, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

/** Controls as a screen reader tells of them, such as `- button "Add"`: these have no name. */
const nameless =
  /^\s*- (button|link|textbox|searchbox|combobox|listbox|checkbox|radio|switch|spinbutton)(:| \[|$)/;

test.each(readdirSync("web/screens"))(
  "the page %s fits into any window, and names its controls",
  async (name) => {
    const login = name === "login" ? undefined : root;
    const page = await pages.open(`/${name}.html`, { login });
    for (const [width, height] of [
      [1440, 900],
      [1024, 768],
      [390, 844],
    ] as const) {
      await page.setViewportSize({ width, height });
      // Content of 400 pixels in a window of 390 gives 10, and a page that fits gives 0.
      const overhang = await page.evaluate("document.documentElement.scrollWidth - innerWidth");
      expect(overhang, `at ${width} pixels`).toBe(0);
      const controls = (await page.locator("body").ariaSnapshot()).split("\n");
      // Comparing the lines themselves with an empty list makes a failure print the nameless
      // controls.
      expect(controls.filter((control) => nameless.test(control))).toEqual([]);
    }
  },
);
