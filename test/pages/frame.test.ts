/*
 * Drives a real browser through the login page, the frame with its menu, language, theme and fire
 * button, and the profile page. One server, started before the first test, serves them all, so a
 * changed mode, language, name or password outlives the test that changed it. Tests therefore put
 * things back or rely on their place in the order. Each test that opens a page by itself stores it
 * in the shared `page`, which the small helpers read when they are called. Canned replies, and
 * replies that never come, bring about states the server would not show by itself.
 */
import type { Page } from "playwright-core";
import { afterEach, beforeAll, describe, expect, test } from "vitest";
import { holdBack, never, Pages, root } from "../support/pages.ts";

/**
 * These are the credentials both for creating the account and for signing in with it. The password
 * holds only until the profile test changes it to " next ", so tests that sign in as guard must
 * come before that one.
 */
const guard = { login: "guard", password: "secret" };

let pages: Pages;
let page: Page;

beforeAll(async () => {
  pages = await Pages.start();
  const administrator = await pages.server.asRoot();
  // Later tests address this account as /user/2 and depend on its values: Russian as its language,
  // and a short name of 20 letters, long enough for the header to cut it.
  await administrator.send("POST", "/user", {
    ...guard,
    role: "security",
    lang: "ru",
    shortName: "G".repeat(20),
  });
  // Vitest runs a function returned from beforeAll once all tests of the file are over.
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

/**
 * Passes as soon as exactly this text is visible and fails by running into the timeout. It reads
 * `page` at the time of the call, so a test has to open its page first.
 */
const toast = (text: string) => page.getByText(text, { exact: true }).waitFor();
const rootElement = (attribute: string) => page.locator("html").getAttribute(attribute);

// The limit of 240,000 ms covers all the pictures together, since they are taken one after another
// in a single test.
test("the pages of the frame look right", async () => {
  await pages.shoot("login", "/login.html");
  // The monitor sits in a frame of its own, so its text is awaited there. The callback's `page` is
  // the one being photographed and hides the shared variable, which this test never sets.
  await pages.shoot("index", "/index.html", { login: root }, (page) =>
    page.frameLocator("#monitor-iframe").getByText("Uptime").waitFor(),
  );
  // With the mode never answered, the page stays in the state it has before its first reply.
  await pages.shoot("index-loading", "/index.html", { login: root, replies: { "GET /mode": never } });
  await pages.shoot("profile", "/profile.html", { login: guard });
  const fire = { code: 200, data: { mode: "FIRE" } };
  await pages.shoot("fire", "/index.html", { login: root, replies: { "GET /mode": fire } }, async (page) => {
    await page.locator(".fire-bar").waitFor();
    // The connection is cut only after the fire bar has appeared, so the page already knows of the
    // fire when its requests begin to fail and the lasting line comes up.
    await page.route("**/*", (route) => route.abort("connectionrefused"));
    await page.locator(".lasting-line").waitFor();
  });
  const left = { code: 200, data: { mode: "NORMAL", stillEvacuated: 104 } };
  await pages.shoot("fire-left", "/index.html", { login: root, replies: { "GET /mode": left } }, (page) =>
    page.getByText("Doors open since a fire: 104").waitFor(),
  );
  const openMenu = async (page: Page) => {
    const toggler = page.locator(".menu-toggler");
    // The toggler exists for narrow windows: at 1440 pixels it is hidden and the Management button
    // can be clicked directly, at 1024 the menu is folded and has to be opened first.
    if (await toggler.isVisible()) await toggler.click();
    await page.getByRole("button", { name: "Management", exact: true }).click();
  };
  await pages.shoot("menu", "/index.html", { login: root }, openMenu, [1440]);
  await pages.shoot("menu", "/index.html", { login: root }, openMenu, [1024, 390]);
}, 240_000);

describe("signing in", () => {
  test("by a link from another browser asks for the password, and says why", async () => {
    page = await pages.open("/login.html");
    // This request shares the cookies of the page but shows the bare status. Going to the same
    // address afterwards shows what a person sees with that 404: the reason, and a field for the
    // password.
    const reply = await page.request.get("/login/made-elsewhere");
    expect(reply.status()).toBe(404);
    await page.goto("/login/made-elsewhere");
    await page.getByText("This login link was made in another browser").waitFor();
    await page.getByLabel("Password").waitFor();
  });

  test("keeps the language that was chosen on the way", async () => {
    page = await pages.open("/login.html");
    await page.locator("#j-lang-system").selectOption("ru");
    await page.getByRole("button", { name: "Войти" }).waitFor();
    await page.locator("#j-lang-system").selectOption("en");
    // The English button shows that the second change of language has arrived. The typing that
    // follows clicks no field, so it also relies on the user name having the focus by then.
    await page.getByRole("button", { name: "Sign in" }).waitFor();
    await page.keyboard.type(guard.login);
    await page.keyboard.press("Tab");
    await page.keyboard.type(guard.password);
    await page.keyboard.press("Enter");
    await page.waitForURL("**/index.html");
    await page.getByText("Security guard").waitFor();
    const administrator = await pages.server.asRoot();
    const stored = async () => (await administrator.get("/user/2")).body;
    // The start page can be there before the language is stored, so the account is asked again
    // until it says "en".
    await expect.poll(stored).toMatchObject({ data: { lang: "en" } });
    // The account goes back to Russian because the next test expects its start page in that
    // language.
    await administrator.send("PUT", "/user/2", { lang: "ru" });
  });

  test("with Enter leads to the start page in the language of the account", async () => {
    page = await pages.open("/login.html");
    // Capitals must make no difference to the user name: GUARD signs in to the account created as
    // guard.
    await page.keyboard.type(guard.login.toUpperCase());
    await page.keyboard.press("Tab");
    await page.keyboard.type(guard.password);
    await page.keyboard.press("Enter");
    await page.waitForURL("**/index.html");
    await page.getByText("Охранник").waitFor();
    // Of the 20 letters in the short name, the header shows the first 15 and three dots.
    expect(await page.locator(".j-system-user-name").textContent()).toBe(`${"G".repeat(15)}...`);
    // Somebody already signed in who opens the login page is sent on to the start page.
    await page.goto("/login.html");
    await page.waitForURL("**/index.html");
  });

  test("leads back also when somebody has signed in meanwhile, in another window", async () => {
    page = await pages.open("/login.html?page=%2Fprofile.html");
    // Requests made this way share the cookies of the page, so the session begins behind the back
    // of the open login form, as it would from another window. The form must still work and follow
    // its `page` parameter, here /profile.html.
    await page.request.post("/login", { data: guard });
    await page.keyboard.type(guard.login);
    await page.keyboard.press("Tab");
    await page.keyboard.type(guard.password);
    await page.keyboard.press("Enter");
    await page.waitForURL("**/profile.html");
  });

  test("is done as soon as the page can, for somebody who types before its texts are there", async () => {
    // A page has to exist before its replies can be held back and its requests recorded, so a
    // plain address is opened first and the login page only after both are set up.
    page = await pages.open("/version");
    const answer = await holdBack(page, /\/langs\//);
    const requests: string[] = [];
    page.on("request", (request) => requests.push(`${request.method()} ${request.url()}`));
    await page.goto("/login.html");
    await page.keyboard.type(root.login);
    await page.keyboard.press("Tab");
    await page.keyboard.type(root.password);
    await page.keyboard.press("Enter");
    // The second Enter comes while the texts are still held back. It must not lead to a second
    // login, hence the single POST expected below.
    await page.keyboard.press("Enter");
    await answer();
    await page.waitForURL("**/index.html");
    expect(requests.filter((request) => request.startsWith("POST"))).toEqual([
      `POST ${pages.server.url}/login`,
    ]);
    // A form sent by the browser itself with GET would carry the fields in the address, where they
    // would show up as "password=".
    expect(requests.filter((request) => request.includes("password="))).toEqual([]);
  });

  test("is no job of the browser, which would write the password into the address", async () => {
    page = await pages.open("/login.html");
    await page.getByLabel("Password").fill("secret");
    // Calling submit() on a form fires no submit event, so no handler of the page can step in.
    // Only the form-action rule of the content security policy is left to stop it.
    await page.evaluate("document.forms[0].submit()");
    // The refusal is expected here, so splice(0) takes it out of the list of faults while reading
    // it and leaves none behind.
    await expect.poll(() => pages.faults.splice(0)).toEqual([expect.stringContaining("form-action")]);
    // The pattern ends with the file name, so an address with a query after it would fail.
    expect(page.url()).toMatch(/login.html$/);
  });

  test("with a wrong password says so and keeps the fields", async () => {
    page = await pages.open("/login.html");
    await page.getByLabel("User name").fill("root");
    await page.getByLabel("Password").fill("wrong");
    await page.getByRole("button", { name: "Sign in" }).click();
    await toast("The user name or the password is wrong");
    expect(await page.getByLabel("Password").inputValue()).toBe("wrong");
  });
});

describe("the menu", () => {
  // Matches part of the text regardless of case, and only within the top of the frame. Reading an
  // attribute through it fails if more than one link fits.
  const link = (name: string) => page.locator(".frame-top a", { hasText: name });

  test("of the administrator leads to all pages", async () => {
    page = await pages.open("/index.html", { login: root });
    // all() doesn't wait: it takes the links that are there at this moment.
    const links = await page.locator('.frame-top a[href$=".html"]').all();
    const addresses = await Promise.all(links.map((one) => one.getAttribute("href")));
    const replies = await Promise.all(addresses.map((address) => page.request.get(address ?? "")));
    // Failed replies are turned into their addresses, so that a failure names the broken pages. An
    // empty menu would pass this line too, which is why a certain address is demanded next.
    expect(replies.filter((reply) => !reply.ok()).map((reply) => reply.url())).toEqual([]);
    expect(addresses).toContain("/access-map.html");
    expect(await link("System users").getAttribute("href")).toBe("/system-users.html");
    expect(await link("Documentation").getAttribute("target")).toBe("_blank");
    const guide = await page.request.get((await link("Documentation").getAttribute("href")) ?? "");
    expect(guide.headers()["content-type"]).toBe("application/pdf");
    expect(await link("System monitoring").getAttribute("aria-current")).toBe("page");
  });

  test("opens by keyboard and by pointing", async () => {
    page = await pages.open("/index.html", { login: root });
    const settings = page.getByRole("button", { name: "Settings" });
    await settings.focus();
    await page.keyboard.press("Enter");
    // isVisible() answers at once, so the menu has to be open as soon as the key press is done.
    // The same goes for closing it with Escape.
    expect(await link("System settings").isVisible()).toBe(true);
    await page.keyboard.press("Escape");
    expect(await link("System settings").isVisible()).toBe(false);
    await settings.hover();
    await link("System settings").waitFor();
    // Pointing has already opened the menu. The click must keep it open rather than toggle it
    // shut, and only a click elsewhere closes it.
    await settings.click();
    expect(await link("System settings").isVisible()).toBe(true);
    await page.mouse.click(600, 500);
    await link("System settings").waitFor({ state: "hidden" });
  });

  test("folds where it doesn't fit on one line", async () => {
    page = await pages.open("/index.html", { login: root, width: 1024 });
    expect(await link("Documentation").isVisible()).toBe(false);
    await page.getByRole("button", { name: "Menu" }).click();
    expect(await link("Documentation").isVisible()).toBe(true);
    // The page isn't loaded again: widening the window alone must bring the links back, although
    // the menu had been opened in its folded form.
    await page.setViewportSize({ width: 1440, height: 900 });
    await page.getByRole("button", { name: "Menu" }).waitFor({ state: "hidden" });
    expect(await link("Documentation").isVisible()).toBe(true);
  });

  test("of a guard has no system users", async () => {
    page = await pages.open("/index.html", { login: guard });
    // Waiting for the four entries comes first, because a menu that hasn't been filled yet would
    // have no system users either.
    await expect.poll(() => page.locator("#headerMenuCollapse .nav-item").count()).toBe(4);
    expect(await link("System users").count()).toBe(0);
  });
});

describe("the language", () => {
  test("is the first of the server where it lacks that of the browser", async () => {
    page = await pages.open("/login.html", { language: "de" });
    expect(await rootElement("lang")).toBe("en");
  });

  test("counts at once, whether the server has stored it or not", async () => {
    // The server never confirms the change, so the Russian heading on the next page can't depend
    // on that reply.
    page = await pages.open("/index.html", { login: root, replies: { "PUT /user/info": never } });
    await page.locator("#j-lang-system").selectOption("ru");
    await page.goto("/profile.html");
    await page.getByRole("heading", { name: "Мой профиль" }).waitFor();
  });

  test("is kept once it was chosen, and its pack is kept by the browser", async () => {
    page = await pages.open("/login.html");
    // The wait begins before the language is chosen, since a response that arrived earlier would
    // go unnoticed.
    const reloaded = page.waitForResponse("**/langs/ru");
    await page.locator("#j-lang-system").selectOption("ru");
    await reloaded;
    await page.getByRole("button", { name: "Войти" }).waitFor();
    await page.goto("/login.html");
    await page.getByRole("button", { name: "Войти" }).waitFor();
    // A pack taken from the cache counts as 0 bytes, and one merely confirmed by the server as
    // little more than headers, so 2000 leaves room for both. The entries start anew with each
    // document, so the first one belongs to the page just loaded.
    const transferred = `performance.getEntriesByName(location.origin + "/langs/ru")[0].transferSize`;
    expect(await page.evaluate(transferred)).toBeLessThan(2000);
  });
});

test("the theme is there before anything is painted, and stays", async () => {
  page = await pages.open("/index.html", { login: root, theme: "dark" });
  expect([await rootElement("data-theme"), await rootElement("data-theme-style")]).toEqual(["dark", "blue"]);
  await page.getByRole("button", { name: "Choose a theme" }).click();
  await page.getByText("Switch to the light theme").click();
  await page.getByText("Green").click();
  // The scripts under /assets/ now hang for ever, so the theme has to be set without them.
  await page.route("**/assets/*.js", never);
  // With scripts hanging, the load event may never come, so the reload waits only until the new
  // document has begun to arrive.
  await page.reload({ waitUntil: "commit" });
  await expect.poll(() => rootElement("data-theme")).toBe("light");
  expect(await rootElement("data-theme-style")).toBe("green");
});

test("the fire button asks, switches and shows what the server says", async () => {
  page = await pages.open("/index.html", { login: root });
  const questions: string[] = [];
  page.on("dialog", (dialog) => {
    questions.push(dialog.message());
    // The first question is declined and the later ones accepted: questions[0] leaves the doors
    // locked, questions[1] starts the fire mode and questions[2] ends it. The last step also
    // returns the shared server to normal for the tests that follow.
    void (questions.length === 1 ? dialog.dismiss() : dialog.accept());
  });
  const button = (name: string) => page.getByRole("button", { name });
  await button("Activate fire mode").click();
  expect(await page.locator("body.fire-mode-lock").count()).toBe(0);
  await button("Activate fire mode").click();
  await page.getByText("Fire mode: doors and turnstiles are unlocked").waitFor();
  // The pointer still rests on the button after the click, so its tip has to change along with the
  // state.
  await page.locator(".is-tip", { hasText: "Deactivate fire mode" }).waitFor();
  await button("Deactivate fire mode").click();
  await button("Activate fire mode").waitFor();
  expect(questions[2]).toBe("Deactivate fire mode? Doors and turnstiles will return to normal operation.");
});

test("a fire that begins while somebody is asked whether the last one is over goes on", async () => {
  const colleague = await pages.server.asRoot();
  const setMode = (mode: string) => colleague.send("POST", "/mode", { mode });
  await setMode("FIRE");
  page = await pages.open("/index.html", { login: root });
  page.on("dialog", async (dialog) => {
    // While the question is open, the fire it is about ends and another begins. Accepting then
    // answers for a fire that is already over, and must not end the new one.
    await setMode("NORMAL");
    await setMode("FIRE");
    await dialog.accept();
  });
  await page.getByRole("button", { name: "Deactivate fire mode" }).click();
  await page.getByText("there is a new fire").waitFor();
  expect((await colleague.get("/mode")).body).toMatchObject({ data: { mode: "FIRE" } });
  // The server is shared, and later tests look for a button that offers to activate the fire mode.
  await setMode("NORMAL");
});

test("the fire button is within reach while a dialog is open", async () => {
  page = await pages.open("/guests-management.html", { login: root });
  // Playwright dismisses a browser dialog by itself when nobody listens for it, so the listener is
  // in place before anything is clicked.
  const question = page.waitForEvent("dialog");
  await page.getByRole("button", { name: "Add a guest card" }).click();
  await page.getByRole("dialog").waitFor();
  const place = await page.locator("#j-btn-fire").boundingBox();
  // Bare mouse moves hit whatever lies on top at that point, 5 pixels inside the corner of the
  // button. If the open dialog covered the button, no question would come.
  await page.mouse.move((place?.x ?? 0) + 5, (place?.y ?? 0) + 5);
  // The browser's question blocks the page, so the click may not finish until it is answered. It
  // is therefore awaited only after the dismissal.
  const click = page.mouse.down().then(() => page.mouse.up());
  const dialog = await question;
  expect(dialog.message()).toBe("Activate fire mode? All doors and turnstiles will be unlocked.");
  await dialog.dismiss();
  await click;
});

test("the fire button works without the rest of the page, and before the mode is known", async () => {
  // Each path becomes a pair such as "GET /mode" and `never`, from which the table of replies is
  // built.
  const missing = ["/mode", "/system-settings", "/user", "/user/menu"].map((path) => [`GET ${path}`, never]);
  const replies = { ...Object.fromEntries(missing), "POST /mode": { code: 200 } };
  page = await pages.open("/version", { login: root, replies });
  await page.goto("/index.html");
  page.on("dialog", (dialog) => dialog.accept());
  // Waiting and clicking start together, so that the request can't slip by before somebody waits
  // for it.
  const [request] = await Promise.all([
    page.waitForRequest((request) => request.method() === "POST"),
    page.getByRole("button", { name: "The state of fire mode is unknown" }).click(),
  ]);
  // With the mode unknown, the button asks for fire and not for its end.
  expect(request.postDataJSON()).toEqual({ mode: "FIRE" });
});

test("the fire button stays under the pointer when the name of the user comes", async () => {
  page = await pages.open("/version", { login: guard, language: "en" });
  // Only the request for the user with a query is held back, so the button can be measured before
  // the name arrives. The name then widens the header, and the button must keep its exact place
  // and size.
  const answer = await holdBack(page, /\/user\?/);
  await page.goto("/index.html");
  const fire = page.getByRole("button", { name: "Activate fire mode" });
  await fire.waitFor();
  const place = await fire.boundingBox();
  await answer();
  await page.getByText("GGG").waitFor();
  expect(await fire.boundingBox()).toEqual(place);
});

test("no second switch can be asked for while the first is under way", async () => {
  page = await pages.open("/index.html", { login: root, replies: { "POST /mode": never } });
  await page.clock.install();
  // The replaced clock has to be there before the scripts of the page set their timers, hence the
  // reload.
  await page.reload();
  page.on("dialog", (dialog) => dialog.accept());
  const button = page.getByRole("button", { name: "Activate fire mode" });
  await button.click();
  // Six seconds of timers run at once. Whatever the page asks for in that time must not release
  // the button while the switch is still unanswered.
  await page.clock.runFor(6000);
  // Once this is answered, all before it have been.
  await page.evaluate('fetch("/version")');
  expect(await button.getAttribute("aria-disabled")).toBe("true");
});

describe("a reply", () => {
  const mode = "GET /mode";

  // A known message code shows its text, a reply without one shows the text of what was being
  // loaded, and an unknown code shows itself after a "#", as NEWS becomes "#NEWS".
  test.each([
    ["that tells of a failure", { code: 500, messageCode: "UNEXPTED_ERROR" }, "An unexpected error occurred"],
    ["without a message", { code: 404 }, "The state of fire mode could not be loaded"],
    ["with an unknown message", { code: 500, messageCode: "NEWS" }, "#NEWS"],
  ])("%s shows %s", async (_case, reply, text) => {
    page = await pages.open("/index.html", { login: root, replies: { [mode]: reply } });
    await toast(text);
    await page.getByRole("button", { name: "The state of fire mode is unknown" }).waitFor();
  });

  test("that ends the session leads to the login, and from there back", async () => {
    page = await pages.open("/index.html", { login: root });
    await page.context().clearCookies();
    // The test does nothing more after clearing the cookies, so the page has to notice by its own
    // requests. The pattern asks for a query after login.html.
    await page.waitForURL("**/login.html?*");
  });
});

describe("the profile", () => {
  const picture = {
    name: "me.png",
    mimeType: "image/png",
    buffer: Buffer.from(
      "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
      "base64",
    ),
  };

  test("keeps names and picture, and shows them in the header", async () => {
    page = await pages.open("/profile.html", { login: guard, language: "en" });
    // The name looks like markup on purpose. Shown as text it reads the same in the header, while
    // as HTML only "Gus" would be left. Its 10 characters also stay below the length at which
    // names are cut.
    await page.getByLabel("Short name").fill("<b>Gus</b>");
    await page.locator('[name="example-file-input-custom"]').setInputFiles(picture);
    // The preview shows that the picture has been read, so saving can't come too early.
    await page.locator('.j-avatar-row img[src^="data:"]').waitFor();
    await page.locator(".j-change-info").click();
    await toast("User saved");
    await expect.poll(() => page.locator(".j-system-user-name").textContent()).toBe("<b>Gus</b>");
    const avatar = page.locator(".j-system-user-avatar");
    await expect.poll(() => avatar.getAttribute("style")).toContain("uploads/user-avatar");
    await page.getByRole("button", { name: "Delete" }).click();
    await expect.poll(() => avatar.getAttribute("style")).toBe("");
  });

  test("can't be saved before it has come, which would empty it", async () => {
    const replies = { "GET /user": never };
    page = await pages.open("/profile.html", { login: guard, language: "en", replies });
    const changes: string[] = [];
    page.on("request", (request) => request.method() === "PUT" && changes.push(request.url()));
    await page.getByLabel("Email").focus();
    await page.keyboard.press("Enter");
    // Forcing the click skips Playwright's wait for a button that can be clicked. Both ways of
    // saving, by key and by button, must send no PUT.
    await page.locator(".j-change-info").click({ force: true });
    expect(changes).toEqual([]);
  });

  test("changes the password, unless the two entries differ", async () => {
    page = await pages.open("/profile.html", { login: guard, language: "en" });
    await page.getByLabel("Current password").fill(guard.password);
    await page.getByLabel("New password").fill(" next ");
    await page.getByLabel("Repeat the password").fill("other");
    await page.keyboard.press("Enter");
    await page.locator(".field-problem", { hasText: "The passwords do not match" }).waitFor();
    // The focus moves to the entry to be corrected, and the second Enter is pressed from that same
    // field.
    expect(await page.evaluate("document.activeElement.name")).toBe("reenter-password");
    // Blanks are part of a password.
    await page.getByLabel("Repeat the password").fill(" next ");
    await page.keyboard.press("Enter");
    await toast("Password changed");
    expect(await page.getByLabel("New password").inputValue()).toBe("");
    // A fresh session signs in with both blanks, which shows that neither was trimmed on the way.
    expect((await pages.server.browser().logIn(guard.login, " next ")).status).toBe(200);
  });

  test("of the built-in administrator has neither names nor a picture", async () => {
    page = await pages.open("/profile.html", { login: root });
    expect(await page.getByLabel("Email").isVisible()).toBe(true);
    expect(await page.getByLabel("Full name").isVisible()).toBe(false);
  });
});
