import { controllerRecord, tableOf } from "../../test/support/deviceRecords.ts";
import { type Pages, root } from "../../test/support/pages.ts";
import { type Figure, median } from "../figure.ts";
import { workOf } from "./work.ts";

const PATH = "/device-management.html";
const CONTROLLERS = 100;
const ROUNDS = 9;

/** The device page is open all day, and opened again from every other page. */
export async function measureDevices(pages: Pages): Promise<Figure[]> {
  return [await reloading(pages), await openingAgain(pages)];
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
  const work = await workOf(page);
  const workFor = (button: string) => work(() => page.evaluate(redraw(button, ++total)));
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
