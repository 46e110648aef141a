import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { type Site, type SiteOptions, startSite } from "../../simulator/index.ts";
import { TestServer } from "./server.ts";

const CHROMIUM = process.env.CHROMIUM_PATH || "/usr/bin/chromium";
const SCREENSHOTS = "test/screenshots";

export const widths = [1280, 390];
export const themes = ["light", "dark"];

/** A reply that never comes: the page stays as it is while it loads. */
export const never = () => new Promise<never>(() => {});

interface Visit {
  /** Nobody is signed in without it. */
  login?: { login: string; password: string };
  width?: number;
  theme?: string;
  language?: string;
  /** By method and path, such as "GET /controllers": what the page gets instead of the server's reply. */
  replies?: Record<string, unknown>;
}

export const root = { login: "root", password: "root password" };

/** The pages in a real browser, on a real server with a simulated site. */
export class Pages {
  /** What the pages threw, and what the protective headers kept them from. */
  readonly faults: string[] = [];

  private constructor(
    readonly server: TestServer,
    readonly site: Site,
    private readonly browser: Browser,
  ) {}

  static async start(options?: SiteOptions): Promise<Pages> {
    const starting = [
      TestServer.start(),
      startSite(options),
      chromium.launch({ executablePath: CHROMIUM, args: ["--no-sandbox"] }),
    ] as const;
    return new Pages(...(await Promise.all(starting)));
  }

  async stop(): Promise<void> {
    await this.browser.close();
    await this.site.stop();
    await this.server.remove();
  }

  /** Opens a page in a browser of its own, and waits until its texts are there. */
  async open(path: string, visit: Visit = {}): Promise<Page> {
    const { login, width = 1280, theme = "light", language = "en", replies = {} } = visit;
    const context = await this.browser.newContext({
      baseURL: this.server.url,
      viewport: { width, height: width < 768 ? 844 : 800 },
      locale: language,
      colorScheme: theme === "dark" ? "dark" : "light",
      hasTouch: width < 768,
    });
    if (login) await context.request.post("/login", { data: login });
    const page = await context.newPage();
    page.on("pageerror", (error) => this.faults.push(`${path}: ${error.stack}`));
    page.on("console", (message) => {
      if (message.text().includes("Content Security Policy")) this.faults.push(`${path}: ${message.text()}`);
    });
    await replace(page, replies);
    await page.goto(path);
    await page.locator("#fakeLoader").waitFor({ state: "hidden" });
    return page;
  }

  /** Pictures of a page at both widths and in both themes. `prepare` brings it into the state that they show. */
  async shoot(
    name: string,
    path: string,
    visit: Visit = {},
    prepare: (page: Page) => Promise<unknown> = async () => {},
  ): Promise<void> {
    mkdirSync(SCREENSHOTS, { recursive: true });
    for (const width of widths)
      for (const theme of themes) {
        const page = await this.open(path, { ...visit, width, theme });
        await prepare(page);
        await page.screenshot({
          path: join(SCREENSHOTS, `${name}-${width}-${theme}.png`),
          fullPage: true,
          animations: "disabled",
        });
        const overhang = await page.evaluate("document.documentElement.scrollWidth - innerWidth");
        if (Number(overhang) > 0) this.faults.push(`${name} scrolls sideways at ${width}`);
        await page.context().close();
      }
  }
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
