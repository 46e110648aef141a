/*
 * Takes pictures of the device page in a browser while scripted replies stand in for the server's
 * lists, so that each state has known contents. Every case gives a name, the replies it changes
 * and a step that brings the page into the wanted state; the one test body merges the replies and
 * hands it all to shoot. The cases share one Pages object, and the pages are closed after each
 * case.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, test } from "vitest";
import { answer, controllerRecord, converterRecord, tableOf } from "../support/deviceRecords.ts";
import { never, Pages, root } from "../support/pages.ts";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  // Vitest runs a function returned from beforeAll once the tests of the file are done.
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

const converters = [
  converterRecord(1),
  converterRecord(2, { status: "DISCONNECTED" }),
  converterRecord(3, { status: "WAITING_FOR_CONNECT", name: null, desc: null }),
  converterRecord(4, {
    status: "DISACTIVE",
    state: "DISACTIVE",
    name: "A name of forty characters and then more",
  }),
  converterRecord(5, { status: "CONNECTING" }),
  converterRecord(6, { status: "WRONGMODE" }),
  converterRecord(70_001, { status: "NOT_IN_SYSTEM", inSystem: false, name: "" }),
];
const modes = {
  blockMode: { code: 1, name: "BLOCK_MODE" },
  doorState: 1,
  doorBlock: 1,
  lockState: 1,
  securMode: 1,
};
/**
 * The first entry has to stay number 1, for the params reply below is built from controllers[0].
 * The second is busy at 120 of 800, which is 15 percent.
 */
const controllers = [
  controllerRecord(1),
  controllerRecord(2, { busy: { operation: "IDENTIFIERS_WRITE", progress: 120, total: 800 }, modes }),
  controllerRecord(3, {
    status: "OFFLINE",
    desc: "Turnstile",
    name: "A name of forty characters and then more",
  }),
  controllerRecord(4, { status: "DISACTIVE", state: "DISACTIVE", time: null }),
  controllerRecord(5, {
    status: "ERROR",
    errorMsg: "It doesn't answer",
    subFlags: { hasExtendedRequest: true },
  }),
  controllerRecord(300, { status: "NOT_IN_SYSTEM", inSystem: false, name: "" }),
  controllerRecord(301, { status: "NOT_IN_SYSTEM", inSystem: false, name: "", flags: {}, subFlags: {} }),
];
const lockTimeParams = { lockOpenTime: 3, waitForOpenTime: 2.5, waitForLoseTime: 3 };
const zone = { days: 31, from: 28_800_000, to: 64_800_000, active: true, mode: 1 };
/**
 * Only the list of controllers goes without answer(). A case that replaces a reply keeps the
 * wrapping used here.
 */
const replies = {
  "GET /converters": answer(tableOf(converters)),
  "GET /controllers": tableOf(controllers),
  "GET /controller/1/params": answer({ ...controllers[0], lockTimeParams }),
  "GET /controller/1/modeZones": answer([1, 2].map((number) => ({ ...zone, number }))),
};
const tab = (page: Page) => page.getByRole("radio", { name: "Controllers", exact: true }).check();
/**
 * Gives back the click as a function of the page, so that press("Add") can stand in the table as a
 * step.
 */
const press = (name: string) => (page: Page) =>
  page.getByRole("button", { name, exact: true }).first().click();

test.each([
  ["converters", {}, async () => {}],
  ["converters-empty", { "GET /converters": answer(tableOf([])) }, async () => {}],
  ["converters-loading", { "GET /converters": never }, async () => {}],
  ["converter-form", {}, press("Add")],
  [
    "converter-form-refused",
    {},
    async (page: Page) => {
      await press("Add")(page);
      // 256 is one more than a part of an IPv4 address can hold, so the entry isn't valid.
      await page.getByLabel("Address").fill("192.168.1.256");
      await page.keyboard.press("Enter");
    },
  ],
  [
    "converter-removal",
    {},
    (page: Page) =>
      page.locator("tr", { hasText: "NO CONNECTION" }).getByRole("button", { name: "Delete" }).click(),
  ],
  ["controllers", {}, tab],
  ["controllers-empty", { "GET /controllers": tableOf([]) }, tab],
  ["controllers-loading", { "GET /controllers": never }, tab],
  [
    "controller-card",
    {},
    async (page: Page) => {
      await tab(page);
      // The controllers have to be on show first, so this comes after the tab.
      await press("Show the controller")(page);
      await page.locator(".j-controller-card").waitFor();
    },
  ],
])(
  "the pictures of %s",
  async (name, changed, prepare) => {
    // The replies of the case are spread last and so win over the common ones.
    await pages.shoot(
      name,
      "/device-management.html",
      { login: root, replies: { ...replies, ...changed } },
      prepare,
    );
  },
  60_000,
);
