/*
 * Measures how much memory the server gains, and how long a door takes to answer, while three
 * large timesheets are made at once. A simulated site supplies the doors, and a real server
 * process runs on a database filled beforehand. The door is opened again and again until all three
 * requests have ended, and the highest values become the figures.
 */
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { type Site, startSite } from "../simulator/index.ts";
import { openModels } from "../src/models/database/open.ts";
import { type Browser, TestServer } from "../test/support/server.ts";
import type { Figure } from "./figure.ts";
import { storeControllers } from "./support/doors.ts";
import { fillSite, fillWorkdays } from "./support/site.ts";
import { timeOf } from "./support/timing.ts";

const PEOPLE = 20_000;
/**
 * Both ends count: the last millisecond of day 31 is 2678399999. The passes start at time 0 too,
 * so the 22 filled days lie within.
 */
const MONTH = `from/0/to/${31 * 86_400_000 - 1}`;
const WORKBOOK = `/reports/xlsx/timesheet/department/0/${MONTH}?zone=false&lunchTime=true&rateFlag=1&generalRate=19.99`;

/** On a large site three accountants want the timesheet of everybody at once, while people wait at a door. */
export default async function measure(): Promise<Figure[]> {
  const site = await startSite();
  const server = await TestServer.prepare({ env: { NODE_OPTIONS: "--max-old-space-size=1024" } });
  try {
    // The first start makes the database.
    await server.start();
    // The bench writes to the same SQLite file through its own connection, so the server is down
    // until the rows are in.
    await server.stop();
    await fill(join(server.dataDir, "db/database.sqlite"), site);
    await server.start();
    const root = await server.asRoot();
    while (!(await opens(root))) await delay(100);

    const before = memoryOf(server);
    const figures = { memory: 0, door: 0 };
    let isDone = false;
    // Not awaited here, because the loop below has to measure while the requests are under way.
    const work = Promise.all(
      [1, 2, 3].map(async () => {
        const { status, body } = await root.get(WORKBOOK);
        if (status !== 200) throw new Error(`There is no workbook: ${JSON.stringify(body)}`);
      }),
    ).finally(() => {
      isDone = true;
    });
    while (!isDone) {
      // The time covers two requests, the list of controllers and the command itself.
      const waited = await timeOf(async () => {
        if (!(await opens(root))) throw new Error("The door stayed closed.");
      });
      figures.door = Math.max(figures.door, waited);
      figures.memory = Math.max(figures.memory, memoryOf(server) - before);
      await delay(100);
    }
    await work;
    const name = `three workbooks of ${PEOPLE} people at once`;
    return [
      { name: `memory for ${name}`, value: figures.memory, limit: 500, unit: "MB" },
      { name: "the slowest door meanwhile", value: figures.door, limit: 1000, unit: "ms" },
    ];
  } finally {
    await server.remove();
    await site.stop();
  }
}

/** A month of work for everybody, and the simulated doors. */
async function fill(storage: string, site: Site): Promise<void> {
  const models = await openModels({ dialect: "sqlite", storage });
  await fillSite(models, PEOPLE);
  await fillWorkdays(models);
  // The filled controllers exist only as rows. The simulated ones take their place, on converter
  // 1, which now points to the port of the simulator. The passes of the workdays name no
  // controller, so they don't depend on the deleted rows.
  await models.Controller.table.delete();
  await models.Converter.table.update({ address: "127.0.0.1", port: site.port }, { id: 1 });
  await storeControllers(models, site.controllers, { converterId: 1, entityId: 1 });
  await models.connection.close();
}

/** Whether the first door opens on command. */
async function opens(root: Browser): Promise<boolean> {
  const { data } = (await root.get("/controllers?draw=1&start=0&length=1")).body as {
    data: { id: number }[];
  };
  const { status } = await root.send("POST", `/converter/1/controller/${data[0]?.id}/door`, {
    direction: "0",
  });
  return status === 200;
}

/** How many megabytes the server takes. */
function memoryOf({ pid }: TestServer): number {
  // The resident size comes in kilobytes, so 512000 gives 500. Number ignores the blanks and the
  // line break around it.
  return Number(execFileSync("ps", ["-o", "rss=", "-p", String(pid)])) / 1024;
}
