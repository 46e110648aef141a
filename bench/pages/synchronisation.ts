/*
 * Measures what the page does with a status that repeats the last one, relative to drawing the
 * list. Both of its requests are held back until the benchmark releases an answer, so each
 * measured piece of work runs from one answer to the page's next request. The first two answers
 * count together as the drawing, and the nine after them as updates.
 */
import { setTimeout as delay } from "node:timers/promises";
import { type Pages, root } from "../../test/support/pages.ts";
import { type Figure, median } from "../figure.ts";
import { workOf } from "./work.ts";

const CONTROLLERS = 200;
const ROUNDS = 9;

/** The status of all controllers comes up to four times a second, all day, and mostly says nothing new. */
export async function measureSynchronisation(pages: Pages): Promise<Figure> {
  const ids = Array.from({ length: CONTROLLERS }, (_, place) => place + 1);
  const zones = { 0: { 0: { id: 1, name: "Plant", color: "", controllers: ids.map(controller) } } };
  // Built once and sent every time, so that no update holds anything new.
  const status = { code: 200, data: ids.map(statusOf) };
  const answers = new Answers();
  const page = await pages.open("/sync-indentifiers.html", {
    login: root,
    replies: {
      "GET /objects": () => answers.next({ code: 200, data: zones }),
      "GET /controller/all/sync/status": () => answers.next(status),
    },
  });
  const work = await workOf(page);
  const drawing = (await work(() => answers.give())) + (await work(() => answers.give()));
  const updates: number[] = [];
  for (let round = 0; round < ROUNDS; round++) updates.push(await work(() => answers.give()));
  await page.context().close();
  return {
    name: "a status without news for 200 controllers",
    value: median(updates) / drawing,
    limit: 0.1,
    unit: "of the work of drawing them",
  };
}

/** Answers one request at a time, when the benchmark says so. */
class Answers {
  /**
   * Answers the request that is waiting, and is undefined while there is none.
   */
  #answer?: () => void;

  /**
   * There is room for one request. A second one that came before the first was answered would take
   * its place, and the first would stay unanswered.
   */
  next(reply: object): Promise<object> {
    return new Promise((resolve) => {
      this.#answer = () => resolve(reply);
    });
  }

  /** Resolves once the page has taken the answer and asks for the next. */
  async give(): Promise<void> {
    const answer = await this.#asked();
    // Cleared before the answer goes out. Otherwise the wait below would find the old function and
    // end before the page had asked again.
    this.#answer = undefined;
    answer();
    await this.#asked();
  }

  async #asked(): Promise<() => void> {
    // Looks every 5 ms and has no deadline, so a page that stops asking holds up the benchmark
    // here.
    while (!this.#answer) await delay(5);
    return this.#answer;
  }
}

const controller = (id: number) => ({
  id,
  name: `Door ${id}`,
  type: "W-2T Net",
  serial: String(id),
  state: "ACTIVE",
});

const statusOf = (id: number) => ({
  id,
  status: "ONLINE",
  lastSync: { time: 1_790_000_000_000, mode: "MANUAL", user: "root" },
  process: { syncIdentifiers: { status: "DONE", error: null, map: stages } },
});

/**
 * All controllers share this list. It may stand below its use, because it is read only when the
 * measurement runs, after the module has loaded.
 */
const stages = ["schedule", "preparation", "clear", "write"].map((name) => ({
  name,
  status: "DONE",
  progress: 7,
  total: 7,
  error: null,
  startTime: 1,
  endTime: 2,
}));
