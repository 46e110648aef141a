// Takes the pictures of the guide on servers with simulated doors, and prints it: both languages in one file.
import { mkdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Browser } from "playwright-core";
import { startBrowser } from "../../test/support/browser.ts";
import { root } from "../../test/support/pages.ts";
import { pictures } from "./pictures.ts";
import { Company, type Language, sites } from "./site.ts";

const viewport = { width: 1100, height: 1000 };

/** How large a picture is printed, as a part of its size on the screen. */
const SCALE = 0.62;

// The system's own log lines would bury what went wrong.
console.log = () => {};

const sources = new URL("../../docs/", import.meta.url);
const target = new URL("../../web/static/docs/", import.meta.url);

const browser = await startBrowser();
try {
  let guide = `<style>${read("guide.css")}</style>`;
  // One after the other: a machine has one port on which converters are found.
  for (const language of Object.keys(sites) as Language[]) guide += await illustrate(language);
  await print(browser, guide);
} finally {
  await browser.close();
}

/** The text in one language, with its pictures in it. */
async function illustrate(language: Language): Promise<string> {
  const company = await Company.start();
  try {
    const context = await browser.newContext({
      baseURL: company.server.url,
      viewport,
      deviceScaleFactor: 1.5,
      locale: language,
      colorScheme: "light",
    });
    await context.request.post("/login", { data: root });
    const page = await context.newPage();
    await company.fill(page, language);
    const texts = JSON.parse(readFileSync(new URL(`../lang/${language}.json`, sources), "utf8"));

    let guide = read(`${language}.html`);
    for (const [place, name = ""] of guide.matchAll(/<img src="(\w+)"/g)) {
      const take = pictures[name];
      if (!take) throw new Error(`Nobody knows how to take the picture ${name}`);
      await page.setViewportSize(viewport);
      const part = await take({ page, company, texts, names: sites[language] });
      // A list is pale while it waits for its rows.
      await page.locator("[aria-busy=true]").first().waitFor({ state: "detached" });
      const bytes = await part.screenshot({ type: "jpeg", quality: 80, animations: "disabled" });
      const { width = 0 } = (await part.boundingBox()) ?? {};
      const source = `data:image/jpeg;base64,${bytes.toString("base64")}`;
      guide = guide.replace(place, `<img width="${Math.round(width * SCALE)}" src="${source}"`);
    }
    return guide;
  } finally {
    await company.stop();
  }
}

async function print(browser: Browser, content: string): Promise<void> {
  const page = await browser.newPage();
  await page.setContent(`<!doctype html><title>Tessaro</title>${content}`);
  mkdirSync(target, { recursive: true });
  await page.pdf({
    path: fileURLToPath(new URL("Docs_Nuvel.pdf", target)),
    format: "A4",
    margin: { top: "16mm", bottom: "18mm", left: "18mm", right: "18mm" },
    printBackground: true,
    outline: true,
    tagged: true,
    displayHeaderFooter: true,
    headerTemplate: "<span></span>",
    footerTemplate: `<span style="font: 8px 'DejaVu Sans', sans-serif; margin: 0 auto"><span class="pageNumber"></span></span>`,
  });
}

function read(name: string): string {
  return readFileSync(new URL(name, sources), "utf8");
}
