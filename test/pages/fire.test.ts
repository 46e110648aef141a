import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { storeDevices } from "../support/devices.ts";
import { Pages, root } from "../support/pages.ts";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  const storage = join(pages.server.dataDir, "db", "database.sqlite");
  await storeDevices({ dialect: "sqlite", storage }, pages.site);
  await pages.restartServer();
  return async () => {
    await pages.stop();
    expect([pages.faults, pages.site.complaints]).toEqual([[], []]);
  };
}, 60_000);

async function open(): Promise<Page> {
  const page = await pages.open("/device-management.html", { login: root });
  page.on("dialog", (dialog) => dialog.accept());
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

  await pages.restartServer();
  const after = await open();
  await after.getByText("Doors open since a fire: 4").waitFor();
  await after.getByRole("button", { name: "Activate fire mode" }).waitFor();
  const end = after.getByRole("button", { name: "End the evacuation" });
  await end.click();
  await expect.poll(evacuated, { timeout: 10_000 }).toBe(0);
  await end.waitFor({ state: "hidden" });
}, 120_000);
