import type { Page } from "playwright-core";
import { controllerRecord, tableOf } from "../test/support/deviceRecords.ts";
import { Pages, root } from "../test/support/pages.ts";
import { type Figure, median } from "./figure.ts";

const PATH = "/device-management.html";
const CONTROLLERS = 100;
const ROUNDS = 9;

/** The device page is open all day, and opened again from every other page. */
export default async function measure(): Promise<Figure[]> {
  const pages = await Pages.start();
  try {
    return [await reloading(pages), await openingAgain(pages), await openingEditor(pages)];
  } finally {
    await pages.stop();
  }
}

/** In the page: clicks, and waits until the table says how many records there are and is painted. */
const redraw = (button: string, total: number) => `new Promise((resolve) => {
  const table = document.querySelector(".j-controllers-list .j-table");
  const drawn = new MutationObserver(() => {
    if (!table.querySelector(".table-foot")?.textContent.includes("${total}")) return;
    drawn.disconnect();
    requestAnimationFrame(() => setTimeout(resolve));
  });
  drawn.observe(table, { childList: true, characterData: true, subtree: true });
  document.querySelector("${button}").click();
})`;

/** A list that asks for its records every three seconds may work only for those that have changed. */
async function reloading(pages: Pages): Promise<Figure> {
  const data = Array.from({ length: CONTROLLERS }, (_, place) => controllerRecord(place + 1));
  let total = 1000;
  const reply = () => ({ ...tableOf(data), recordsFiltered: total });
  const page = await pages.open(PATH, { login: root, replies: { "GET /controllers": reply } });
  const measureWork = await workMeter(page);
  const workFor = (button: string) => measureWork(() => page.evaluate(redraw(button, ++total)));
  const drawings: number[] = [];
  const reloads: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    drawings.push(await workFor("[value=controllers-list-view]"));
    reloads.push(await workFor(".j-controllers-list .j-refresh"));
  }
  await page.context().close();
  const value = median(reloads) / median(drawings);
  return {
    name: "reloading 100 unchanged controllers",
    value,
    limit: 0.25,
    unit: "of the work of drawing them",
  };
}

/** Tells how long the page has worked for something. */
async function workMeter(page: Page): Promise<(action: () => Promise<unknown>) => Promise<number>> {
  const browser = await page.context().newCDPSession(page);
  await browser.send("Performance.enable");
  const work = async () => {
    const { metrics } = await browser.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN;
  };
  return async (action) => {
    const before = await work();
    await action();
    return (await work()) - before;
  };
}

/** Two hundred people are entered on one day, on a site with thousands of free cards. */
async function openingEditor(pages: Pages): Promise<Figure> {
  const few = await workOfOpening(pages, 50, 10);
  const many = await workOfOpening(pages, 5000, 300);
  const name = "opening an employee among 5000 free cards and 300 departments";
  return { name, value: many / few, limit: 20, unit: "times the work among 50 and 10" };
}

async function workOfOpening(pages: Pages, cards: number, departments: number): Promise<number> {
  const numbered = <T>(length: number, make: (id: number) => T) =>
    Array.from({ length }, (_, place) => make(place + 1));
  const free = numbered(cards, (id) => ({ id, number: id.toString(16).padStart(12, "0"), active: 1 }));
  const tree = { 0: numbered(departments, (id) => ({ id, name: `Department ${id}`, comment: "" })) };
  const replies = {
    "GET /identifiers/free": { code: 200, data: free },
    "GET /departments": { code: 200, data: tree },
  };
  const page = await pages.open("/employees.html", { login: root, replies });
  const measureWork = await workMeter(page);
  const works: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    works.push(await measureWork(() => page.evaluate(openEditor(cards, departments))));
    await page.locator(".j-back-to-list").click();
  }
  await page.context().close();
  return median(works);
}

/** In the page: opens an empty editor, and waits until its lists are complete and painted. */
const openEditor = (cards: number, departments: number) => `new Promise((resolve) => {
  const answers = performance.getEntriesByType("resource").length;
  const count = (name) => document.querySelectorAll('[name="' + name + '"]').length;
  const look = () => {
    const isComplete = count("selected-card") === ${cards} && count("selected-department") === ${departments};
    if (isComplete && performance.getEntriesByType("resource").length >= answers + 3)
      requestAnimationFrame(() => setTimeout(resolve));
    else requestAnimationFrame(look);
  };
  document.querySelector(".j-open-add-box").click();
  look();
})`;

/** Scripts, styles and texts come out of the browser's cache. */
async function openingAgain(pages: Pages): Promise<Figure> {
  const page = await pages.open(PATH, { login: root });
  await page.waitForLoadState("networkidle");
  await page.goto(PATH);
  await page.waitForLoadState("networkidle");
  const value =
    await page.evaluate(`[...performance.getEntriesByType("navigation"), ...performance.getEntriesByType("resource")]
    .reduce((sum, { transferSize }) => sum + transferSize, 0) / 1000`);
  await page.context().close();
  return { name: "opening the device page again", value: Number(value), limit: 50, unit: "kB" };
}
