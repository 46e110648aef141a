import { beforeAll, expect, test } from "vitest";
import { Pages, root } from "../support/pages.ts";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

test("pictures", async () => {
  await pages.shoot("login", "/login.html");
  await pages.shoot("index", "/index.html", { login: root });
  expect(pages.faults).toEqual([]);
}, 60_000);
