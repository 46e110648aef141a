/*
 * Follows fire mode on the device page, from its start through doors that don't confirm to the end
 * of the evacuation. A real server talks to simulated controllers, which the tests take offline or
 * set on fire while they read the page. The tests share these controllers, so each one ends its
 * fire before the next begins. `open` brings up the list of controllers and accepts the questions
 * that the page asks.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeAll, expect, test } from "vitest";
import { storeDevices } from "../support/devices.ts";
import { Pages, root } from "../support/pages.ts";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  const storage = join(pages.server.dataDir, "db", "database.sqlite");
  // The devices are written straight into the database file, so the server is restarted to begin
  // with them.
  await storeDevices({ dialect: "sqlite", storage }, pages.site);
  await pages.restartServer();
  // Complaints of the simulated devices are judged once, after the server has stopped, and so
  // cover the whole run.
  return async () => {
    await pages.stop();
    expect(pages.site.complaints).toEqual([]);
  };
}, 60_000);

afterEach(() => pages.closeAll());

async function open(beforeAnswer = async () => {}): Promise<Page> {
  const page = await pages.open("/device-management.html", { login: root });
  // `beforeAnswer` runs while the question is still open, which lets a test change the world
  // between a click and its confirmation.
  page.on("dialog", (dialog) => beforeAnswer().then(() => dialog.accept()));
  await page.getByRole("radio", { name: "Controllers", exact: true }).check();
  return page;
}

test("the bar tells of doors that don't follow, and locks those that the server has left in a fire", async () => {
  const evacuated = () => pages.site.controllers.filter(({ status }) => status.evacuation).length;
  const gate = pages.site.controller(2);
  const before = await open();
  await expect.poll(() => before.getByText("ONLINE").count(), { timeout: 20_000 }).toBe(4);
  const lobby = before.locator("tr", { hasText: String(pages.site.controller(3).serial) });
  await lobby.getByRole("switch").click();
  await lobby.getByText("SWITCHED OFF").waitFor();
  // Now two controllers can't confirm: the lobby is switched off and the gate is offline.
  // Switching the lobby on again brings the count from 2 to 1, and the gate's return ends it.
  gate.offline();
  await before.getByRole("button", { name: "Activate fire mode" }).click();
  await before.getByText("Fire mode. Not yet confirmed as unlocked: 2").waitFor();
  await lobby.getByRole("switch").click();
  await before.getByText("Fire mode. Not yet confirmed as unlocked: 1").waitFor();
  await before
    .locator("tr", { hasText: String(gate.serial) })
    .getByText("Not confirmed as unlocked")
    .waitFor();
  gate.online();
  await before.getByText("Fire mode: doors and turnstiles are unlocked").waitFor();
  expect(evacuated()).toBe(3);
  await before.context().close();

  // After the restart fire mode itself is off, so the button to activate it is back, but the doors
  // are still open and have to be closed on their own.
  await pages.restartServer();
  const after = await open();
  await after.getByText("Doors open since a fire: 4").waitFor();
  await after.getByRole("button", { name: "Activate fire mode" }).waitFor();
  const end = after.getByRole("button", { name: "End the evacuation" });
  await end.click();
  await expect.poll(evacuated, { timeout: 10_000 }).toBe(0);
  await end.waitFor({ state: "hidden" });
}, 120_000);

test("whoever ends a fire reads of a new one, and which doors their own fire inputs hold open", async () => {
  const gate = pages.site.controller(2);
  const yard = pages.site.controller(4);
  const browser = await pages.server.asRoot();
  // The time of the last change serves as the mark of an alarm: once it differs, the server has
  // taken in a new one.
  const lastAlarm = async () =>
    ((await browser.get("/mode")).body as { data: { updatedAt: number } }).data.updatedAt;
  const page = await open(async () => {
    // The first question finds the yard quiet, starts a fire there and waits until the server
    // knows of it, so the yes that follows is meant for an older fire. At the second question the
    // yard is already open, and nothing is added.
    if (yard.status.evacuation) return;
    const before = await lastAlarm();
    yard.fire(true);
    await expect.poll(lastAlarm, { timeout: 10_000 }).not.toBe(before);
  });
  await expect.poll(() => page.getByText("ONLINE").count(), { timeout: 20_000 }).toBe(4);
  gate.fire(true);
  const end = page.getByRole("button", { name: "Deactivate fire mode" });
  await end.click();
  await page.getByText("Fire mode goes on, for there is a new fire").waitFor();
  await end.click();
  const bar = page.getByText("Doors held open by their own fire input: 2");
  await bar.waitFor();
  // Fire mode is over, yet the inputs of gate and yard still hold their doors, so there is nothing
  // that a button could end.
  expect(await page.getByRole("button", { name: "End the evacuation" }).isVisible()).toBe(false);
  const row = page.locator("tr", { hasText: String(gate.serial) });
  await row.getByRole("button", { name: "Open the door for entry" }).click();
  await page.getByText("Its own fire input holds the door open, so it can't be controlled").waitFor();
  // Only when both inputs are released does the line about the held doors go.
  for (const one of [gate, yard]) one.fire(false);
  await bar.waitFor({ state: "hidden" });
}, 120_000);

test("a fire that somebody has begun, or was told of, can be ended at once, and no other one", async () => {
  const colleague = await pages.server.asRoot();
  const beginAnother = () => colleague.send("POST", "/mode", { mode: "FIRE" });
  const page = await open();
  // All that the page hears of a fire is the answer to what it sends.
  await page.route(/\/mode\?/, () => {});
  const begin = page.getByRole("button", { name: "Activate fire mode" });
  const end = page.getByRole("button", { name: "Deactivate fire mode" });
  // The first click is answered with news of the other fire, and having been told of it, the page
  // can end it with the second. The toast is closed in between, so that a later call can't take it
  // for its own.
  const endAnother = async () => {
    await end.click();
    const news = page.locator(".toast-message", { hasText: "Fire mode goes on, for there is a new fire" });
    await news.getByRole("button", { name: "Close" }).click();
    await end.click();
    await begin.waitFor();
  };
  await begin.click();
  await end.click();

  await begin.click();
  await end.waitFor();
  // The colleague's fire replaces the one that the page has begun, without the page hearing of it.
  await beginAnother();
  await endAnother();

  // This time the other fire is on before the page sends its own. The page still offers to begin
  // one, since it has heard nothing.
  await beginAnother();
  await begin.click();
  await endAnother();
}, 120_000);
