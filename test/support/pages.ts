import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { type Site, type SiteOptions, startSite } from "../../simulator/index.ts";
import { startBrowser } from "./browser.ts";
import { TestServer } from "./server.ts";

const SCREENSHOTS = "test/screenshots";

/** What hangs on walls, stands on desks and lies in pockets, with the height that goes with it. */
const heights: Record<number, number> = { 1920: 1080, 1440: 900, 1024: 768, 390: 844 };
const usual = [1440, 1024, 390];
const themes = ["light", "dark"];

/** A reply that never comes: the page stays as it is while it loads. */
export const never = () => new Promise<never>(() => {});

/** Tells it at once. A locator looks only twice a second. */
const SPINNER_GONE = `new Promise((resolve) => {
  const look = () => (document.querySelector("#fakeLoader") ? requestAnimationFrame(look) : resolve());
  look();
})`;

/** Also that of the start page's frame, which may be loading itself anew just now. */
const paint = (theme: string) => `
  for (const page of [document, ...Array.from(document.querySelectorAll("iframe"), (frame) => frame.contentDocument)])
    Object.assign(page?.documentElement?.dataset ?? {}, { theme: "${theme}", bsTheme: "${theme}" });`;

/** What follows a new size has been drawn. */
const NEXT_FRAME = "new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))";

interface Login {
  login: string;
  password: string;
}

type Session = Awaited<ReturnType<BrowserContext["storageState"]>>;

interface Visit {
  /** Nobody is signed in without it. */
  login?: Login;
  width?: number;
  theme?: string;
  language?: string;
  /** Of the browser, such as "Asia/Tokyo". */
  timeZone?: string;
  /** By method and path, such as "GET /controllers": what the page gets instead of the server's reply. */
  replies?: Record<string, unknown>;
  /** A folder whose files stand in front of those of the server. */
  files?: string;
}

export const root: Login = { login: "root", password: "root password" };

/** The pages in a real browser, on a real server with a simulated site. */
export class Pages {
  /** What the pages threw, and what the protective headers kept them from. */
  readonly faults: string[] = [];
  private readonly sessions = new Map<string, Session>();

  private constructor(
    readonly server: TestServer,
    readonly site: Site,
    private readonly browser: Browser,
  ) {}

  static async start(options?: SiteOptions): Promise<Pages> {
    const starting = [TestServer.start(), startSite(options), startBrowser()] as const;
    return new Pages(...(await Promise.all(starting)));
  }

  async stop(): Promise<void> {
    await this.browser.close();
    await this.site.stop();
    await this.server.remove();
  }

  /** Ends a test. What a page has thrown in it is a failure. */
  async closeAll(): Promise<void> {
    for (const context of this.browser.contexts()) await context.close();
    const faults = this.faults.splice(0);
    if (faults.length > 0) throw new Error(faults.join("\n"));
  }

  /** The server dies without a word, and starts again. Everybody has to sign in anew. */
  async restartServer(): Promise<void> {
    await this.server.stop("SIGKILL");
    await this.server.start();
    this.sessions.clear();
  }

  /** Opens a page in a browser of its own, and waits until its texts are there. */
  async open(path: string, visit: Visit = {}): Promise<Page> {
    const { login, width = 1280, theme = "light", language = "en", timeZone, replies = {}, files } = visit;
    const context = await this.browser.newContext({
      storageState: login && (await this.signIn(login)),
      baseURL: this.server.url,
      viewport: { width, height: heights[width] ?? 800 },
      locale: language,
      timezoneId: timeZone,
      colorScheme: theme === "dark" ? "dark" : "light",
      hasTouch: width < 768,
    });
    const page = await context.newPage();
    page.on("pageerror", (error) => this.faults.push(`${path}: ${error.stack}`));
    page.on("console", (message) => {
      if (message.text().includes("Content Security Policy")) this.faults.push(`${path}: ${message.text()}`);
    });
    await replace(page, replies);
    if (files) await serveFrom(page, files);
    await page.goto(path);
    await page.evaluate(SPINNER_GONE);
    return page;
  }

  /** Signs each account in once. */
  private async signIn(login: Login): Promise<Session> {
    const known = this.sessions.get(login.login);
    if (known) return known;
    const context = await this.browser.newContext({ baseURL: this.server.url });
    const reply = await context.request.post("/login", { data: login });
    if (!reply.ok()) throw new Error(`${login.login} can't sign in: ${await reply.text()}`);
    const session = await context.storageState();
    await context.close();
    this.sessions.set(login.login, session);
    return session;
  }

  /**
   * Pictures of a page at each width and in both themes. `prepare` brings it into the state that they show. It is opened
   * once, and then resized: that takes half the time.
   */
  async shoot(
    name: string,
    path: string,
    visit: Visit = {},
    prepare: (page: Page) => Promise<unknown> = async () => {},
    widths = usual,
  ): Promise<void> {
    mkdirSync(SCREENSHOTS, { recursive: true });
    const page = await this.open(path, { ...visit, width: widths[0] });
    await prepare(page);
    for (const width of widths) {
      await page.setViewportSize({ width, height: heights[width] ?? 800 });
      await page.evaluate(NEXT_FRAME);
      for (const theme of themes) {
        await page.evaluate(paint(theme));
        await page.screenshot({
          path: join(SCREENSHOTS, `${name}-${width}-${theme}.png`),
          fullPage: !(await page.locator("dialog[open]").count()),
          animations: "disabled",
        });
      }
      const overhang = await page.evaluate("document.documentElement.scrollWidth - innerWidth");
      if (Number(overhang) > 0) this.faults.push(`${name} scrolls sideways at ${width}`);
    }
    await page.context().close();
  }
}

/** Keeps the answer to a request from the page until the test lets it go, and settles when it's there. */
export async function holdBack(page: Page, url: RegExp): Promise<() => Promise<unknown>> {
  let letGo = () => {};
  const wait = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  await page.route(url, async (route) => {
    await wait;
    await route.fallback();
  });
  return () => Promise.all([page.waitForResponse(url), letGo()]);
}

async function serveFrom(page: Page, folder: string): Promise<void> {
  const fileOf = (pathname: string) => join(folder, pathname);
  await page.route(
    ({ pathname }) => pathname !== "/" && existsSync(fileOf(pathname)),
    (route) => route.fulfill({ path: fileOf(new URL(route.request().url()).pathname) }),
  );
}

async function replace(page: Page, replies: Record<string, unknown>): Promise<void> {
  for (const [request, reply] of Object.entries(replies)) {
    const [method, path] = request.split(" ");
    await page.route(
      ({ pathname }) => pathname === path,
      async (route) => {
        if (route.request().method() !== method) return route.fallback();
        const json = typeof reply === "function" ? await reply(route.request()) : reply;
        await route.fulfill({ json, status: json?.code ?? 200 });
      },
    );
  }
}
