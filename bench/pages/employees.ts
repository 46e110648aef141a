/*
 * Compares the work of opening the employee editor with long lists to that with short ones. Each
 * size gets a page of its own with prepared replies, and the median of nine openings stands for
 * it. The result is a ratio, so the speed of the machine largely cancels out.
 */
import { type Pages, root } from "../../test/support/pages.ts";
import { type Figure, median } from "../figure.ts";
import { workOf } from "./work.ts";

const ROUNDS = 9;

/** Two hundred people are entered on one day, on a site with thousands of free cards. */
export async function measureEmployees(pages: Pages): Promise<Figure> {
  const few = await workOfOpening(pages, 50, 10);
  // There are 100 times as many cards and 30 times as many departments, so a limit of 20 demands
  // that the work grows more slowly than either list.
  const many = await workOfOpening(pages, 5000, 300);
  return {
    name: "opening an employee among 5000 free cards and 300 departments",
    value: many / few,
    limit: 20,
    unit: "times the work among 50 and 10",
  };
}

async function workOfOpening(pages: Pages, cards: number, departments: number): Promise<number> {
  const numbered = <T>(length: number, make: (id: number) => T) =>
    Array.from({ length }, (_, place) => make(place + 1));
  // Ids become twelve hexadecimal digits, so each card has a different number: 255 gives
  // 0000000000ff.
  const free = numbered(cards, (id) => ({ id, number: id.toString(16).padStart(12, "0"), active: 1 }));
  const tree = { 0: numbered(departments, (id) => ({ id, name: `Department ${id}`, comment: "" })) };
  const replies = {
    "GET /identifiers/free": { code: 200, data: free },
    "GET /departments": { code: 200, data: tree },
  };
  const page = await pages.open("/employees.html", { login: root, replies });
  const work = await workOf(page);
  const openings: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    openings.push(await work(() => page.evaluate(openEditor(cards, departments))));
    // Going back is outside the measured work, but the next round needs the list to open the
    // editor from.
    await page.locator(".j-back-to-list").click();
  }
  await page.context().close();
  return median(openings);
}

/** In the page: opens an empty editor, and waits until its lists are complete and painted. */
const openEditor = (cards: number, departments: number) => `new Promise((resolve) => {
  const count = (name) => document.getElementsByName(name).length;
  const look = () => {
    const isComplete = count("selected-card") === ${cards} && count("selected-department") === ${departments};
    requestAnimationFrame(isComplete ? () => setTimeout(resolve) : look);
  };
  document.querySelector(".j-open-add-box").click();
  look();
})`;
