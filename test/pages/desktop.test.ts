/*
 * Runs the desktop shell on a headless runtime that records its windows, boxes and menu items, and
 * plays the user by calling that runtime. Where the content of a window matters, show loads its
 * address in Chromium and joins the bridge script of the window to the runtime. The tests depend
 * on their order: the first starts the shell and the server, the login stored in the third is
 * filled in by the fourth, and the last quits the program.
 */
import { Console } from "node:console";
import { readFileSync } from "node:fs";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { STORED_LOGIN } from "../../desktop/bridges/messages.ts";
import { Shell } from "../../desktop/shell.ts";
import { startBrowser } from "../support/browser.ts";
import { HeadlessRuntime, type HeadlessWindow } from "../support/headlessRuntime.ts";
import { TestServer } from "../support/server.ts";
import { until } from "../support/until.ts";

// The server runs in this process, as it does in the program, and each test goes on where the one before ended.
const runtime = new HeadlessRuntime();
let site: TestServer;
let browser: Browser;
let url: string;

beforeAll(async () => {
  browser = await startBrowser();
  site = await TestServer.prepare();
  // The shell opens its window under localhost, so addresses are compared in that form.
  url = site.url.replace("127.0.0.1", "localhost");
  // Has to happen before the first test starts the shell, since the server reads the environment
  // of this very process.
  Object.assign(process.env, { ENV_FILE: "build", APP_DATA_DIR: site.dataDir, DEF_SERCH_INTEREVAL: "0" });
  // The test runner keeps for itself what the console prints, and nobody reads what the server does.
  globalThis.console = new Console(process.stdout, process.stderr);
  // The mock returns true, as a stream does that can take more, so nobody waits for it to drain.
  for (const stream of [process.stdout, process.stderr]) vi.spyOn(stream, "write").mockReturnValue(true);
});

afterAll(async () => {
  await browser.close();
  await site.remove();
});

const mainWindow = () => runtime.windows[0] as HeadlessWindow;
const account = { login: "root", password: "root password" };

test("shows a loading page until the server listens", async () => {
  // Two early calls come before the runtime is ready: the start and a second start. Neither may
  // open a window yet.
  new Shell(runtime).start();
  runtime.startSecond();
  expect(runtime.windows).toEqual([]);
  runtime.getReady();
  await until(() => runtime.windows.length > 0);
  const loading = await browser.newPage();
  await loading.goto(mainWindow().address);
  expect(await loading.title()).toBe("Tessaro");
  expect(await loading.locator("body").innerText()).toBe("Запуск сервера…");
  // The window first shows the loading page, and gets the server's address later, without being
  // opened anew.
  await until(() => mainWindow().address === url);
});

test("shows the window that is there when the program is started again", () => {
  mainWindow().state = "minimized";
  runtime.startSecond();
  expect(runtime.windows).toHaveLength(1);
  expect(mainWindow().state).toBe("shown");
});

test("offers to store the login that has succeeded", async () => {
  const page = await show(mainWindow());
  // Used with a wrong password first. That the right one is stored in the end shows that the
  // failed attempt left nothing behind.
  const signIn = async (password: string) => {
    await page.fill("[name=login]", account.login);
    await page.fill("[name=password]", password);
    await page.press("[name=password]", "Enter");
  };
  await page.waitForURL("**/login.html*");
  await signIn("a wrong one");
  await page.locator(".toast-message").first().waitFor();
  await signIn(account.password);
  const box = await runtime.box();
  expect(box.message).toBe('Сохранить логин и пароль "root" для входа?');
  box.answer("Сохранить");
  // Storing goes on after the box has been answered, so the login is asked for until it is there.
  await expect.poll(() => runtime.request(STORED_LOGIN, url)).toEqual(account);
  await page.close();
});

test("fills the stored login in until somebody types", async () => {
  mainWindow().address = `${url}/login.html`;
  // The clock is installed before the page loads, so the timers of the bridge run on it too.
  const page = await show(mainWindow(), (page) => page.clock.install());
  const password = page.locator("[name=password]");
  // Each call lets 200 ms pass on the page's clock, which gives the bridge another chance to fill
  // the field.
  const isFilled = async () => {
    await page.clock.runFor(200);
    return (await password.inputValue()) === account.password;
  };
  const filled = () => expect.poll(isFilled).toBe(true);
  // Copying the markup drops the typed value, and renaming the attribute makes the copy look like
  // a field that was never filled. This is what happens when a page draws its form again.
  const makeFieldAnew = () =>
    page.evaluate(`{
      const field = document.querySelector("[name=password]");
      field.outerHTML = field.outerHTML.replace("data-vemo-filled", "data-before");
    }`);
  await filled();
  await makeFieldAnew();
  await filled();
  // One typed letter is enough to end the filling, even for a field that appears afterwards.
  await page.locator("[name=login]").pressSequentially("x");
  await makeFieldAnew();
  expect(await isFilled()).toBe(false);
  await page.close();
});

test("shows what the server has printed, and what it prints", async () => {
  runtime.click("Консоль");
  expect(runtime.item("Консоль").isTicked).toBe(true);
  const window = runtime.windows[1] as HeadlessWindow;
  const page = await show(window);
  const output = page.locator("#output");
  await output.getByText("Listening on port").waitFor();
  // The colour codes have to vanish and the tags have to stay visible as text, which the exact
  // match below checks.
  console.error("\u001b[31m<b>a failure</b>\u001b[0m");
  await output.locator(".err").getByText("<b>a failure</b>", { exact: true }).waitFor();

  await page.getByText("Очистить").click();
  expect(await output.innerText()).toBe("");
  for (let line = 1; line <= 3000; line++) console.log(`line ${line}`);
  await output.getByText("line 3000").waitFor();
  // Of 3000 lines the oldest 1000 are dropped, so the window doesn't grow without end.
  expect(await output.locator("div").count()).toBe(2000);
  window.close();
  expect(runtime.item("Консоль").isTicked).toBe(false);
});

test("opens the server's own pages in the shell, and others in the system browser", async () => {
  expect(mainWindow().openPopUp("https://example.com/")).toBeUndefined();
  // One more digit at the end gives a foreign address that begins like the server's own, so
  // comparing beginnings alone would fail here.
  expect(mainWindow().openPopUp(`${url}0/`)).toBeUndefined();
  expect(mainWindow().openPopUp("file:///etc/passwd")).toBeUndefined();
  // The file address is missing from this list: it is opened neither in the shell nor outside.
  expect(runtime.opened).toEqual(["https://example.com/", `${url}0/`]);
  const [own, other] = [`${url}/reports.html`, `${url}0/`].map((address) => runtime.trusts(address));
  expect({ own, other }).toEqual({ own: true, other: false });

  const download = mainWindow().openPopUp(`${url}/report.xlsx`) as HeadlessWindow;
  const report = mainWindow().openPopUp(`${url}/reports.html`) as HeadlessWindow;
  // Only the report window gets a page. When the downloads end, the window that has stayed empty
  // is closed and this one is kept.
  report.navigate(`${url}/reports.html`);
  for (const window of [download, report]) runtime.endDownload(window);
  expect(runtime.windows).toEqual([mainWindow(), report]);
  report.close();
});

test("offers the serial ports to the server's own pages", async () => {
  const ports = [{ id: "7", name: "COM3", device: "Card reader" }];
  expect(await runtime.wantPort(mainWindow(), "https://example.com/", ports)).toBeUndefined();
  // Not awaited yet, because the choice is settled only by the answer to the box below.
  const choice = runtime.wantPort(mainWindow(), `${url}/identifiers.html`, ports);
  (await runtime.box()).answer("COM3 (Card reader)");
  expect(await choice).toBe("7");
});

test("tells once that it goes on when its window is closed", async () => {
  const warning = "Предупреждать при закрытии окна";
  mainWindow().close();
  // A second close while the box is open must not raise another box.
  mainWindow().close();
  expect(runtime.boxes).toHaveLength(1);
  // The box is ticked but cancelled, so the window stays and the warning remains switched on.
  (await runtime.box()).answer("Отмена", true);
  await until(() => runtime.boxes.length === 0);
  expect(mainWindow().state).toBe("shown");
  expect(runtime.item(warning).isTicked).toBe(true);

  // The close is part of what is repeated, so one that comes too early to raise a box does no
  // harm.
  await vi.waitFor(() => {
    mainWindow().close();
    expect(runtime.boxes).toHaveLength(1);
  });
  // This time the tick counts, and from now on closing hides the window without a question.
  (await runtime.box()).answer("Свернуть", true);
  await until(() => mainWindow().state === "hidden");
  expect(runtime.item(warning).isTicked).toBe(false);
  runtime.clickTray();
  expect(mainWindow().state).toBe("shown");
  mainWindow().close();
  await until(() => mainWindow().state === "hidden");
  expect(runtime.boxes).toEqual([]);
});

test("ends with its last window where there is no tray", async () => {
  // A runtime and a shell of its own, so that quitting here leaves the shared ones running for the
  // last test.
  const bare = Object.assign(new HeadlessRuntime(), { hasTray: false });
  new Shell(bare).start();
  bare.getReady();
  await until(() => bare.windows.length > 0);
  bare.windows[0]?.close();
  await until(() => bare.hasQuit);
});

test("writes the system journal out when it quits", async () => {
  const root = await site.asRoot();
  // Changes a setting so that the journal has exactly one entry of this kind to find after
  // quitting.
  await root.send("PUT", "/system-settings", { idtnf_def_act_state: false });
  runtime.click("Выход");
  await until(() => runtime.hasQuit);
  expect(runtime.windows).toEqual([]);
  expect(
    await root.get("/syslog?draw=1&start=0&length=5&search[value]=SYSTEM_SETTINGS_UPDATE_OK"),
  ).toMatchObject({
    body: { data: { recordsFiltered: 1 } },
  });
});

/** Shows the page of a window in Chromium, with the built bridge of the window. */
async function show(window: HeadlessWindow, prepare?: (page: Page) => Promise<void>): Promise<Page> {
  const page = await browser.newPage();
  await prepare?.(page);
  // A binding is told which frame has called, so the runtime learns the real address of the
  // sender.
  await page.exposeBinding("toShell", ({ frame }, kind: "request" | "tell", name: string, content: unknown) =>
    runtime[kind](name, frame.url(), content),
  );
  // The bridge expects to require electron. It is wrapped in a script that gives it an electron
  // object whose calls end at toShell, and that runs before the scripts of each page loaded.
  const bridge = readFileSync(window.options.bridge, "utf8");
  await page.addInitScript(`{
    const listeners = {};
    window.fromShell = (name, content) => listeners[name]?.({}, content);
    const electron = {
      ipcRenderer: {
        invoke: (name) => toShell("request", name),
        send: (name, content) => toShell("tell", name, content),
        on: (name, listener) => (listeners[name] = listener),
      },
      contextBridge: { exposeInMainWorld: (name, api) => (window[name] = api) },
    };
    const require = (name) => {
      if (name !== "electron") throw new Error(name);
      return electron;
    };
    (() => {${bridge}})();
  }`);
  // Both values become JSON literals within the script. Nobody waits for the result, as with a
  // message to a real window.
  window.receive = (name, content) =>
    void page.evaluate(`fromShell(${JSON.stringify(name)}, ${JSON.stringify(content)})`);
  // Frames within the page navigate too, but only the main one changes the address of the window.
  page.on("framenavigated", (frame) => frame === page.mainFrame() && window.navigate(frame.url()));
  await page.goto(window.address);
  return page;
}
