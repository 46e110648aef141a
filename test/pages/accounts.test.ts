/*
 * Manages accounts and their login links through the users page, in a browser against a real
 * server, and checks what is sent, what is refused and what a colleague's change does to an open
 * form. The setup creates four accounts and deletes the last, and later tests rely on the ids this
 * gives. `open` puts a fresh page into the shared `page`, which most helpers read when they are
 * called, so it comes first in the tests that use them.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, describe, expect, test } from "vitest";
import { holdBack, Pages, root } from "../support/pages.ts";
import { send } from "../support/places.ts";

/* Who may sign in, and the links that need no password. */

const USERS = "/system-users.html";

/**
 * Whatever is in `info` replaces the defaults. The result serves as a body to send and also as the
 * body that a save is expected to send.
 */
const account = (login: string, info: object = {}) => ({
  login,
  password: "some password",
  role: "security",
  lang: "en",
  fullName: "",
  email: "",
  ...info,
});

let pages: Pages;
let page: Page;

beforeAll(async () => {
  pages = await Pages.start();
  const page = await pages.open(USERS, { login: root });
  // The order of these calls settles the ids: Anna Berg gets 2, David Cole 3, and the account
  // deleted below 5. The tests name /user/2, /user/3 and /links/2, so a new account belongs after
  // these.
  await send(page, "POST", "/user", account("a.berg", { fullName: "Anna Berg", email: "anna@example.com" }));
  await send(page, "POST", "/user", account("d.cole", { fullName: "David Cole", role: "accountant" }));
  await send(page, "POST", "/user", account("chief", { role: "administrator" }));
  await send(page, "POST", "/user", account("gone"));
  await send(page, "DELETE", "/user/5");
  await page.context().close();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

const open = async () => {
  page = await pages.open(USERS, { login: root });
};
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * The page is a parameter here because the callbacks of `shoot` get a page of their own, not the
 * shared one.
 */
const inRow = (page: Page, text: string, name: string) =>
  page.getByRole("row", { name: text }).getByRole("button", { name });
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).waitFor();

test("a new guard gets a link to photo verification, and signs in by it where it was made", async () => {
  await open();
  // Links carry this address, so the test moves there. Cookies belong to a host, which is why it
  // logs in once more and sets the language again.
  const { ip, port } = await send<{ ip: string; port: string }>(page, "GET", "/link");
  const address = `http://${ip}:${port}`;
  // There browsers have no clipboard interface.
  await page.goto(`${address}/login.html`);
  await page.locator("[name=login]").fill(root.login);
  await page.locator("[name=password]").fill(root.password);
  await page.keyboard.press("Enter");
  await page.waitForURL("**/index.html");
  await page.context().addCookies([{ name: "lang", value: "en", url: address }]);
  await page.goto(address + USERS);

  await button("Add a user").click();
  // No field is clicked first: the name lands in the right place only if the form has put the
  // focus there itself.
  await page.keyboard.type("wall");
  await page.getByLabel("New password").fill("1234");
  await page.getByLabel("Repeat the password").fill("1234");
  // No role has been chosen yet, so this Enter must mark the role as invalid and leave the form
  // open.
  await page.keyboard.press("Enter");
  const role = page.getByLabel("Role");
  await expect.poll(() => role.getAttribute("aria-invalid")).toBe("true");
  await role.selectOption("Security guard");
  await page.getByRole("textbox", { name: "User name" }).press("Enter");
  await toast("User added");
  await inRow(page, "wall", "Edit").click();
  await button("Create a link").click();
  await page.keyboard.type("  The wall   in the hall ");
  await page.getByLabel("Opens the page").selectOption("Photo verification");
  await page.keyboard.press("Enter");
  const link = page.getByRole("row", { name: "The wall in the hall" });
  await link.getByRole("button", { name: "Check" }).click();
  await toast("The link is valid");
  await link.locator(".link-key").click();
  await toast("Link copied");

  // What was copied comes out where it's pasted.
  await page.getByLabel("Full name").fill("");
  // Pasting into an emptied field shows what the clipboard holds without asking the browser for
  // it.
  await page.keyboard.press("Control+V");
  const copied = await page.getByLabel("Full name").inputValue();
  expect(copied).toMatch(new RegExp(`^${ip}:${port}/login/[a-z0-9]{200}$`));
  // The old session is ended first, so that the link alone signs the user in.
  await page.goto(`${address}/logout`);
  await page.goto(`http://${copied}`);
  expect(page.url()).toBe(`${address}/fotoverification.html`);
  await page.locator(".j-system-user-name", { hasText: "wall" }).waitFor();
});

describe("an account", () => {
  test("is the one that was asked for last, and keeps its password unless one is typed", async () => {
    await open();
    // The answer for Anna Berg is held until David Cole's form stands. When it comes late, it must
    // not replace what the later click asked for.
    const answerFirst = await holdBack(page, /\/user\/2\?/);
    await inRow(page, "Anna Berg", "Edit").click();
    await inRow(page, "David Cole", "Edit").click();
    const name = page.getByLabel("Full name");
    await expect.poll(() => name.inputValue()).toBe("David Cole");
    await answerFirst();
    expect(await name.inputValue()).toBe("David Cole");

    await name.fill("David B. Cole");
    const [request] = await Promise.all([
      page.waitForRequest((request) => request.method() === "PUT"),
      button("Save").click(),
    ]);
    expect(request.url()).toMatch(/\/user\/3$/);
    // An empty password in the request means that none was typed. `kept` is spread last, so it
    // also replaces the default role and password of `account`.
    const kept = { role: "accountant", password: "", avatarUser: null, updatedAt: expect.any(String) };
    expect(request.postDataJSON()).toEqual(account("d.cole", { fullName: "David B. Cole", ...kept }));
    await toast("User saved");
  });

  test("doesn't get a role back that a colleague has taken from it", async () => {
    await open();
    await send(page, "POST", "/user", account("former", { role: "administrator" }));
    await page.reload();
    const former = page.getByRole("row", { name: "former" });
    const id = await former.getAttribute("data-id");
    await inRow(page, "former", "Edit").click();
    await page.getByLabel("Full name").fill("Fred Former");
    // The role is taken away behind the open form, which still holds "administrator". Saving must
    // then offer to load the record instead of writing the old role back.
    await send(page, "PUT", `/user/${id}`, { role: "security" });
    await button("Save").click();
    await button("Load the record").click();
    await former.getByText("Security guard").waitFor();
  });

  test("takes no changes while its picture is still being read", async () => {
    await open();
    await inRow(page, "Anna Berg", "Edit").click();
    // A decode that never settles keeps the picture in the state of being read for the rest of the
    // test.
    await page.evaluate("HTMLImageElement.prototype.decode = () => new Promise(() => {})");
    await page.locator("[type=file]").setInputFiles("web/static/img/default-user-icon.svg");
    await button("Save").click();
    const email = page.locator("[name=email]");
    // The key press must have no effect, so the address stays as it was loaded.
    await email.press("X");
    expect(await email.inputValue()).toBe("anna@example.com");
  });

  test("is refused with the reason beside the field", async () => {
    await open();
    const sent: string[] = [];
    page.on("request", (request) => request.method() === "POST" && sent.push(request.url()));
    await button("Add a user").click();
    const password = page.getByLabel("New password");
    const again = page.getByLabel("Repeat the password");
    const refusals = page.locator(".field-problem");
    await button("Add").click();
    expect(await refusals.allInnerTexts()).toHaveLength(4);
    await page.getByRole("textbox", { name: "User name" }).fill("a.berg");
    await page.getByLabel("Role").selectOption("Accountant");
    await password.fill("123");
    await again.fill("124");
    await button("Add").click();
    // The two passwords differ as well, but both are too short, and that is the reason given at
    // each field. Once both have four characters, only the difference is left to report.
    expect(await refusals.allInnerTexts()).toEqual(
      Array(2).fill("The password must have at least 4 characters"),
    );
    await password.fill("1234");
    await again.fill("1235");
    await button("Add").click();
    expect(await refusals.allInnerTexts()).toEqual(["The passwords do not match"]);
    // Up to here the page has refused by itself and sent nothing. The next attempt passes its
    // checks, and it's the name already in use that marks the login field.
    expect(sent).toEqual([]);
    await again.fill("1234");
    await button("Add").click();
    await page.locator("[name=login].state-invalid:focus").waitFor();
    expect(await password.inputValue()).toBe("1234");
  });
});

test("nobody can take from the built-in administrator what makes it one", async () => {
  await open();
  // The real answer is fetched and an entry for the built-in administrator is put in front. It is
  // copied from the first entry, so the list must not be empty.
  await page.route(/\/users\?/, async (route) => {
    const reply = await (await route.fetch()).json();
    const name = { login: "root", fullName: "", shortName: "" };
    reply.data.unshift({ ...reply.data[0], id: 1, role: "administrator", name });
    await route.fulfill({ json: reply });
  });
  await button("Refresh").click();
  await inRow(page, "root", "Edit").waitFor();
  expect(await inRow(page, "root", "Delete").count()).toBe(0);
  // The deleted account is still listed, but nothing can be done with it.
  expect(await page.getByRole("row", { name: "gone" }).getByRole("button").count()).toBe(0);
  await inRow(page, "root", "Edit").click();
  await page.getByLabel("Role").waitFor();
  expect(await page.getByLabel("Role").isDisabled()).toBe(true);
  expect(await page.getByText("Login links of the user").isVisible()).toBe(false);
  await button("Back").click();
  await button("Add a user").click();
  // The same form serves a new account next, and the locked role of the administrator must not
  // linger in it.
  expect(await page.getByLabel("Role").isEnabled()).toBe(true);
  await page.getByLabel("Full name").fill("A name");
});

describe("looks right:", () => {
  const visit = { login: root };

  test("the accounts", async () => {
    await pages.shoot("accounts", USERS, visit, (page) => page.getByText("Anna Berg").waitFor());
  });

  test("an account with its links", async () => {
    const link = {
      id: 1,
      userId: 2,
      name: "The wall",
      urlLink: "k3".repeat(100),
      redirectPage: "/index.html",
    };
    const links = [link, { ...link, id: 2, name: null, redirectPage: "/fotoverification.html" }];
    const replies = { "GET /links/2": { code: 200, data: { data: links } } };
    await pages.shoot("account", USERS, { ...visit, replies }, async (page) => {
      await inRow(page, "Anna Berg", "Edit").click();
      await page.getByText("The wall").waitFor();
    });
  });

  test("a new link", async () => {
    await pages.shoot("account-link", USERS, visit, async (page) => {
      await inRow(page, "Anna Berg", "Edit").click();
      await page.getByRole("button", { name: "Create a link" }).click();
      // The options of a closed list don't count as visible, so the wait is for their presence in
      // the page.
      await page.locator("option", { hasText: "Photo verification" }).waitFor({ state: "attached" });
    });
  });
});
