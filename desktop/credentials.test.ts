/*
 * Plays the login page and the window against a headless runtime, and checks when a login is
 * offered for saving and what reaches the file. Each test gets its own runtime and credentials
 * from prepare(). A login is told as a message first and confirmed by a navigation after it, since
 * only that navigation raises the question.
 */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { HeadlessRuntime } from "../test/support/headlessRuntime.ts";
import { STORED_LOGIN, TYPED_LOGIN } from "./bridges/messages.ts";
import { Credentials } from "./credentials.ts";

const site = "http://localhost:5870";
const options = { title: "", icon: "", width: 1, height: 1, bridge: "" };

function prepare(secretStore = "gnome_libsecret") {
  const runtime = Object.assign(new HeadlessRuntime(), { secretStore });
  const credentials = new Credentials(runtime, (address) => address.startsWith(site));
  credentials.init();
  const window = runtime.openWindow(options);
  credentials.watchWindow(window);
  // Only the sender of the message varies. The navigation always goes to a page of the site
  // itself, so it counts as a successful login.
  const logIn = (login: string, password: string, from = site) => {
    runtime.tell(TYPED_LOGIN, `${from}/login.html`, { login, password });
    window.navigate(`${site}/reports.html`);
  };
  const stored = (from = site) => runtime.request(STORED_LOGIN, `${from}/login.html`);
  return { runtime, credentials, logIn, stored, file: join(runtime.settingsDirectory, "credentials.json") };
}

test("asks only what there is to store", async () => {
  const { runtime, credentials, logIn, stored, file } = prepare();
  const answer = async (button: string) => {
    const box = await runtime.box();
    box.answer(button);
    // The answer is handled in promises, so the test lets them run before it looks at the file.
    await new Promise(setImmediate);
    return box.message;
  };
  logIn("anna", "one");
  expect(await answer("Сохранить")).toBe('Сохранить логин и пароль "anna" для входа?');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(file, "utf8")).not.toContain("one");

  // The same login with the same password leaves nothing to ask. The pause gives a box the chance
  // to appear, or the empty list would prove nothing.
  logIn("anna", "one");
  await new Promise(setImmediate);
  expect(runtime.boxes).toEqual([]);

  logIn("anna", "two");
  expect(await answer("Не сохранять")).toBe('Обновить сохранённый пароль для "anna"?');
  expect(await stored()).toEqual({ login: "anna", password: "one" });

  // There is room for one login: boris replaces anna.
  logIn("boris", "three");
  expect(await answer("Сохранить")).toContain("Сохранить логин и пароль");
  expect(await stored()).toEqual({ login: "boris", password: "three" });

  credentials.forget();
  expect(await stored()).toBeUndefined();
});

test("stores no password where the system can't protect it", async () => {
  const { runtime, logIn, stored, file } = prepare("basic_text");
  logIn("anna", "secret");
  const box = await runtime.box();
  expect(box.message).toBe('Сохранить логин "anna" для входа?');
  box.answer("Сохранить");
  await new Promise(setImmediate);
  // An undefined password is dropped by JSON.stringify, so the file has no such key.
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ login: "anna" });
  expect(await stored()).toEqual({ login: "anna", password: "" });
  // Without encryption a known login is never asked about again, even with another password.
  logIn("anna", "another");
  await new Promise(setImmediate);
  expect(runtime.boxes).toEqual([]);
});

test("neither answers nor hears the pages of others", async () => {
  const { runtime, logIn, stored, file } = prepare();
  writeFileSync(file, JSON.stringify({ login: "anna" }));
  expect(await stored()).toMatchObject({ login: "anna" });
  // This address is a beginning of the site's own, not the reverse, so the prefix check turns it
  // down.
  expect(await stored("http://localhost:58")).toBeUndefined();
  logIn("boris", "three", "http://localhost:58");
  await new Promise(setImmediate);
  expect(runtime.boxes).toEqual([]);
});

test("offers a login anew when the stored one can't be read", async () => {
  const { runtime, logIn, file } = prepare();
  writeFileSync(file, "{");
  // Broken JSON counts as no stored login, hence the question for a new one and not for an update.
  logIn("anna", "one");
  expect((await runtime.box()).message).toContain("Сохранить логин и пароль");
});
