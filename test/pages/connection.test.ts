/*
 * Checks in a browser what the pages show and keep while the server doesn't answer. A lost
 * connection is made in two ways: routes of the browser abort chosen requests, or the server
 * itself is stopped and started again. The tests share one server, and the pages are closed after
 * each test, so the last test has to leave the server running.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, expect, test } from "vitest";
import { holdBack, Pages, root } from "../support/pages.ts";

let pages: Pages;

// The function returned here runs after the last test.
beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

const DEVICES = "/device-management.html";

const line = (page: Page) => page.locator(".lasting-line");

async function signIn(page: Page): Promise<void> {
  await page.getByLabel("User name").fill(root.login);
  await page.getByLabel("Password").fill(root.password);
  await page.keyboard.press("Enter");
}

test("a switch of the fire mode that nobody answers is told until somebody has read it", async () => {
  const page = await pages.open("/index.html", { login: root });
  await page.route("**/mode", (route) => route.abort("connectionrefused"));
  await page.clock.install();
  page.on("dialog", (dialog) => dialog.accept());
  await page.getByRole("button", { name: "Activate fire mode" }).click();
  const message = page.locator(".toast-message");
  await message.waitFor();
  // A minute passes on the page's clock, so a message that took itself away within it would fail
  // the next check.
  await page.clock.runFor(60_000);
  expect(await message.textContent()).toContain("Activate fire mode: The server does not answer");
  await message.getByRole("button", { name: "Close" }).click();
  expect(await message.count()).toBe(0);
});

test("without a connection nobody takes the last known fire mode for that of now", async () => {
  const page = await pages.open(DEVICES, { login: root });
  await page.getByRole("button", { name: "Activate fire mode" }).waitFor();
  // The list of converters notices it, and the fire mode waits with its next question.
  await page.route(/\/(converters\?|version$)/, (route) => route.abort("connectionrefused"));
  await page.getByRole("button", { name: "The state of fire mode is unknown" }).waitFor();
  await page.unroute(/\/(converters\?|version$)/);
  await page.getByRole("button", { name: "Activate fire mode" }).waitFor();
});

test("a page that loses the connection before it has its texts comes after all", async () => {
  const page = await pages.open("/version", { login: root });
  const answer = await holdBack(page, /\/langs\//);
  // Waiting starts before the page is loaded, or the failure could be over before anybody listens.
  const lost = page.waitForEvent("requestfailed");
  // Only the first request fails, so a later attempt gets through.
  await page.route(/system-settings/, (route) => route.abort("connectionrefused"), { times: 1 });
  await page.goto("/index.html");
  await lost;
  await answer();
  await page.locator("#fakeLoader").waitFor({ state: "detached" });
});

test("a page outlives a restart of the server, and keeps what was typed", async () => {
  // The idle page may go to the login page by itself. The editing one has an open form, so it has
  // to stay and offer a link instead.
  const idle = await pages.open(DEVICES, { login: root });
  const editing = await pages.open(DEVICES, { login: root });
  await editing.getByRole("button", { name: "Add", exact: true }).click();
  await editing.getByLabel("Address").fill("127.0.0.1");
  await editing.getByLabel("Port").fill(String(pages.site.port));

  await pages.server.stop();
  for (const page of [idle, editing])
    await line(page).filter({ hasText: "No connection to the server since" }).waitFor();
  await editing.keyboard.press("Enter");
  await editing.getByText("The server does not answer").first().waitFor();
  // Without a server there is no login page to go to, so the idle page stays where it is.
  expect(new URL(idle.url()).pathname).toBe(DEVICES);

  await pages.server.start();
  // The restart has ended the session.
  await idle.waitForURL("**/login.html?*");
  await signIn(idle);
  await idle.waitForURL(`**${DEVICES}`);

  await line(editing).filter({ hasText: "The session has ended" }).waitFor();
  // The link opens a second page, which leaves the form untouched. The wait for it has to begin
  // before the click.
  const [login] = await Promise.all([
    editing.waitForEvent("popup"),
    line(editing).getByRole("link", { name: "Sign in" }).click(),
  ]);
  await signIn(login);
  await login.waitForURL("**/index.html");
  // The address and port typed before the restart are still in the form, and are sent under the
  // new session.
  await editing.getByRole("dialog").getByRole("button", { name: "Add" }).click();
  await editing.getByText("Converter added").waitFor();
  expect(await line(editing).count()).toBe(0);
}, 120_000);
