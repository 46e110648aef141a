import { expect, test } from "vitest";
import { getBrowserData } from "./browser.ts";

const webkit = "Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko)";

test.each([
  [`${webkit} Chrome/120.0.1 Safari/537.36`, "Google Chrome or Chromium", "120.0.1"],
  [`${webkit} Chrome/120.0.1`, "Google Chrome or Chromium", "120.0.1"],
  [`${webkit} Chrome/120.0.1 Safari/537.36 Edg/121.2`, "Microsoft Edge", "121.2"],
  [`${webkit} Chrome/120.0.1 Safari/537.36 OPR/99`, "Opera", "99"],
  [`${webkit} Version/17.1 Safari/605.1`, "Safari", "17.1 Safari/605.1"],
  ["Mozilla/5.0 (X11; rv:115.0) Gecko/20100101 Firefox/115.0", "Mozilla Firefox", "115.0"],
  ["curl/8.0", "Unknown browser", "???"],
  [undefined, "Unknown browser", "???"],
])("%s", (userAgent, name, version) => {
  expect(getBrowserData(userAgent)).toEqual({ name, version });
});
