import { type Pages, root } from "../../test/support/pages.ts";
import type { Figure } from "../figure.ts";
import { least } from "../support/timing.ts";
import { workOf } from "./work.ts";

const ROUNDS = 9;
const PERIODS = 7;

/** Nobody looks at two thousand tables of hours: they are drawn when somebody opens them. */
export async function measureAccessMap(pages: Pages): Promise<Figure> {
  const [few, many] = [await openMap(pages, 2), await openMap(pages, 200)];
  const drawings: { few: number; many: number }[] = [];
  // They take turns, so that both find the machine equally busy.
  for (let round = 0; round < ROUNDS; round++) {
    const turn = turnTo((round % 2) + 2);
    drawings.push({ few: await few(turn), many: await many(turn) });
  }
  return {
    name: "drawing ten people with 200 zones",
    value: least(drawings.map(({ many }) => many)) / least(drawings.map(({ few }) => few)),
    limit: 2,
    unit: "times the work for two zones",
  };
}

/** Gives what measures the work of a script on a page of the map. */
async function openMap(pages: Pages, zones: number): Promise<(script: string) => Promise<number>> {
  const replies = { "GET /workersManagment/workers/rules": { code: 200, data: mapWith(zones) } };
  const page = await pages.open("/access-map.html", { login: root, replies });
  await page.locator(".employee-box").first().waitFor();
  const work = await workOf(page);
  return (script) => work(() => page.evaluate(script));
}

/** A script for the page, which clicks and waits until the bar names the new page and all is painted. */
const turnTo = (number: number) => `new Promise((resolve) => {
  const bar = document.querySelector(".pagination");
  const drawn = new MutationObserver(() => {
    if (bar.querySelector(".active")?.textContent.trim() !== "${number}") return;
    drawn.disconnect();
    requestAnimationFrame(() => setTimeout(resolve));
  });
  drawn.observe(bar, { attributes: true, childList: true, characterData: true, subtree: true });
  [...bar.querySelectorAll("button")].find(({ textContent }) => textContent === "${number}").click();
})`;

function mapWith(zones: number) {
  const ids = Array.from({ length: zones }, (_, place) => place + 1);
  const periods = Array.from({ length: PERIODS }, (_, place) => ({
    id: place,
    number: place + 1,
    days: 127,
    from: "08:00",
    to: "17:00",
    active: place === 0,
  }));
  const employee = (id: number) => ({
    props: {
      id,
      fullName: `Employee ${id}`,
      accessTypeSource: "entity",
      imgDist: null,
      identifiers: [{ active: 1 }],
    },
    accessRules: ids.map((id) => ({ id, accessTypeSource: "schedule", activePeriodMask: 5 })),
  });
  return {
    accessRules: Array.from({ length: 10 }, (_, place) => employee(place + 1)),
    entities: Object.fromEntries(ids.map((id) => [id, { id, name: `Zone ${id}`, periods }])),
    recordsFiltered: 100,
    recordsTotal: 100,
  };
}
