/*
 * Tests the start page and the system journal in a browser, for root and for a guard whom the
 * set-up creates. Tests put their page into the shared `page`, which `button`, `status` and
 * `schemeOfFrame` read. Where the page repeats something after a while, its clock is replaced and
 * moved on by hand, so nobody waits for real minutes. The server keeps its settings between the
 * tests, so the test that changes the time zone puts the defaults back.
 */
import type { Page } from "playwright-core";
import { afterEach, describe, expect, test } from "vitest";
import { never, Pages, root } from "../support/pages.ts";
import { newDepartment, send } from "../support/places.ts";
import { setUp } from "../support/setUp.ts";

/* The state of the installation: the start page and the journal of the server's own work. */

const guard = { login: "guard", password: "some password" };

let pages: Pages;
let page: Page;

setUp(async () => {
  pages = await Pages.start();
  // This page serves only to create the guard with root's rights. It's a local one that hides the
  // shared `page`, and its context is closed so that no login is left over.
  const page = await pages.open("/index.html", { login: root });
  await send(page, "POST", "/user", { ...guard, role: "security", lang: "en" });
  await page.context().close();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Entry 0 is the page itself and entry 1 its first frame. The result is undefined as long as the
 * frame isn't there, so the first look at it has to be repeated.
 */
const schemeOfFrame = () =>
  page.frames()[1]?.evaluate("getComputedStyle(document.documentElement).colorScheme");

/** It counts the requests, so that no two are alike. */
const status = () => page.frameLocator("#monitor-iframe").getByRole("row", { name: "Requests" }).innerText();

/**
 * Needs a page whose clock was installed before it loaded. Five seconds of that clock set off the
 * next request, and its higher count makes the text differ from the one before.
 */
async function nextStatus(): Promise<void> {
  const before = await status();
  await page.clock.runFor(5000);
  await expect.poll(status).not.toBe(before);
}

describe("the start page", () => {
  test("tells what the server runs on, and copies it where there is no clipboard interface", async () => {
    page = await pages.open("/index.html", { login: root });
    const link = page.locator(".j-program-link a");
    const { ip, port } = await send<{ ip: string; port: string }>(page, "GET", "/link");
    // The address has to be made of what the server itself says about its host and port.
    await expect.poll(() => link.getAttribute("href")).toBe(`http://${ip}:${port}`);
    await page.getByRole("row", { name: "Converters (on / online):" }).getByText("0 / 0").waitFor();
    // Takes the clipboard interface away, so the button has to copy in another way.
    await page.evaluate("Object.defineProperty(navigator, 'clipboard', { value: undefined })");
    await button("Click to copy").click();
    await page.locator(".is-tip", { hasText: "Copied" }).waitFor();
    // The pointer has to leave first. Only then does coming back count as a new hover, which shows
    // what the button does and no longer "Copied".
    await page.mouse.move(0, 0);
    await button("Click to copy").hover();
    await page.locator(".is-tip", { hasText: "Click to copy" }).waitFor();
    // Nobody has named the maker's host.
    await button("Send to the developers").click();
    await page.locator(".toast-message", { hasText: "Send to the developers: An error" }).waitFor();
  });

  test("goes on telling how much there is while it stays open", async () => {
    page = await pages.open("/index.html", { login: root });
    await page.clock.install();
    // The clock was installed in the open page, so the page loads again to make its timers with
    // it.
    await page.reload();
    const departments = page.getByRole("row", { name: "Departments:" });
    await departments.getByText("0", { exact: true }).waitFor();
    await send(page, "POST", "/department", newDepartment("Night shift"));
    // The department was made behind the page's back. Its count changes only if the page asks
    // again within this minute.
    await page.clock.runFor(60_000);
    await departments.getByText("1", { exact: true }).waitFor();
  });

  test("says that something was sent, also for the second time, and then what the button does", async () => {
    page = await pages.open("/index.html", { login: root, replies: { "GET /sysinfosend": { code: 200 } } });
    const tip = (text: string) => page.locator(".is-tip", { hasText: text }).waitFor();
    // The second round shows that the tip appears again and isn't used up by the first.
    for (const _time of [1, 2]) {
      // The key leaves the pointer away from the button, so the hover further down is the first
      // one.
      await button("Send to the developers").press("Enter");
      await tip("Sent");
    }
    // Moves the focus off the button, so that the next tip comes from the pointer alone.
    await page.keyboard.press("Tab");
    await button("Send to the developers").hover();
    await tip("Send to the developers");
  });

  test("has its frame in the chosen colours, also with the next status", async () => {
    page = await pages.open("/index.html", { login: root, theme: "dark" });
    await page.clock.install();
    await page.reload();
    await expect.poll(schemeOfFrame).toBe("dark");
    await page.locator("#j-dark-toggle").dispatchEvent("click");
    // Read once and not polled: the frame has to change together with the page, and not with its
    // next status.
    expect(await schemeOfFrame()).toBe("light");
    // The next status must not bring the dark colours back.
    await nextStatus();
    expect(await schemeOfFrame()).toBe("light");
  });

  test("keeps the status through a loss of the connection, and then goes on", async () => {
    page = await pages.open("/index.html", { login: root });
    await page.clock.install();
    await page.reload();
    await status();
    await page.route("**/status", (route) => route.abort("connectionrefused"));
    // Waits for the failure while the clock moves on, since the request may fail before a later
    // wait begins.
    await Promise.all([page.waitForEvent("requestfailed"), page.clock.runFor(5000)]);
    // The row can still be read although the request has failed.
    await status();
    await page.unroute("**/status");
    // The connection is back. A changed text shows that the page didn't stop asking after the
    // failure.
    await nextStatus();
  });

  test("says that the doors have another time than the browser, and leads to the setting", async () => {
    page = await pages.open("/index.html", { login: root });
    // UTC, as on most servers.
    await send(page, "PUT", "/system-settings", { time_zone_value: 15 });
    await page.context().close();
    // A new page with another time zone, because the browser's zone is set when it's opened.
    page = await pages.open("/index.html", { login: root, timeZone: "Asia/Yekaterinburg" });
    const notice = page.getByText("The doors' clocks go by UTC, this computer's by GMT +05:00.");
    await notice.getByRole("link", { name: "Choose the time zone of the doors" }).click();
    // Set up before the choice is made, so that its answer can't be missed. Leaving the page
    // before the zone is stored could lose it.
    const stored = page.waitForResponse((reply) => reply.request().method() === "PUT");
    await page.locator("select[data-timezone]").selectOption("GMT +05:00");
    await stored;
    // The notice depends on this answer. `isVisible` doesn't wait, so looking earlier would find
    // no notice whether or not one was coming.
    const zones = page.waitForResponse(/utcTimeZones/);
    await page.goto("/index.html");
    await zones;
    await page.getByText("0 / 0").first().waitFor();
    // The days of a leave still follow the server.
    await page.getByText("The server's own clock goes by UTC. ").waitFor();
    expect(await notice.isVisible()).toBe(false);
    // The server goes on to serve the next tests, which expect the usual settings.
    await send(page, "POST", "/system-settings/default");
  });

  test("greets a guard without an error", async () => {
    page = await pages.open("/index.html", { login: guard });
    await page.locator(".j-program-link a").waitFor();
    await page.frameLocator("#monitor-iframe").getByText("Uptime").waitFor();
    // These two look only once, so they come after the link and the frame have been filled.
    expect(await page.getByText("System information").isVisible()).toBe(false);
    expect(await page.locator(".toast-message").count()).toBe(0);
  });
});

test("the journal is emptied at once, and goes on", async () => {
  page = await pages.open("/system-log.html", { login: root });
  const rows = page.locator("tbody tr[data-num]");
  // The rows are counted after a click on "Refresh", so polling this asks for the newest entries
  // every time.
  const refreshed = async () => {
    await button("Refresh").click();
    return rows.count();
  };
  const goesOn = () => expect.poll(refreshed, { interval: 500 }).toBeGreaterThan(0);
  await goesOn();
  const last = async () => Number(await page.locator(".j-last-event").innerText());
  // Waits until the number of the last event equals the number of rows, so that the rows read next
  // are the whole journal.
  await expect.poll(async () => (await last()) - (await rows.count())).toBe(0);
  // The texts are kept because the journal fills again at once. An empty table may never be seen,
  // but these rows have to be gone.
  const before = await rows.allInnerTexts();
  await button("Clear the events").click();
  // The next entries may be there as soon as these have gone.
  await expect
    .poll(async () => (await rows.allInnerTexts()).filter((row) => before.includes(row)))
    .toEqual([]);
  await goesOn();
});

describe("looks right:", () => {
  test("the start page", async () => {
    await pages.shoot("monitoring", "/index.html", { login: root }, async (page) => {
      await page.getByText("0 / 0").first().waitFor();
      await page.frameLocator("#monitor-iframe").getByText("Uptime").waitFor();
    });
  });

  test("the start page while it loads, and that of a guard", async () => {
    // This request gets no answer, which keeps the page in its loading state for the picture.
    const replies = { "GET /sysinfo": never };
    await pages.shoot("monitoring-loading", "/index.html", { login: root, replies }, undefined, [1440]);
    await pages.shoot("monitoring-guard", "/index.html", { login: guard });
  });

  test("the journal", async () => {
    const entry = { id: 1, time: 1767083696123, user: "root", ip: "192.168.1.24", module: "CONVERTER" };
    // An error, an information and a warning, so that the three kinds can be compared. The first
    // message has two lines.
    const entries = [
      {
        ...entry,
        subModule: "SCAN",
        facility: "ERROR",
        messageKey: "CONVERTER_OPEN_ERROR",
        message: "Line 1\nLine 2",
      },
      {
        ...entry,
        id: 2,
        subModule: "RUN",
        facility: "INFO",
        messageKey: "CONVERTER_CONNECT_OK",
        message: "Connected",
      },
      {
        ...entry,
        id: 3,
        subModule: "RUN",
        facility: "WARN",
        messageKey: "CONTROLLER_BUSY_ERROR",
        message: "Busy",
      },
    ];
    // The journal claims 420 entries while three are given, so the page has to show that there are
    // more.
    const data = { recordsTotal: 420, recordsFiltered: 420, offset: "0", limit: "100", data: entries };
    const replies = { "GET /syslog": { code: 200, data } };
    await pages.shoot("system-log", "/system-log.html", { login: root, replies }, (page) =>
      page.getByText("Connected").waitFor(),
    );
  });
});
