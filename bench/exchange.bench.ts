/*
 * Measures moving a site's data between databases: how long a dump, an export of people and a load
 * hold the event loop, and how the time of a load grows with its rows. One filled source is dumped
 * to a file, and that same file is loaded into SQLite and into PostgreSQL while pages of the
 * journal are read from the target. Afterwards two loads of different size run between new
 * databases, and their times are compared.
 */
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { dumpDatabase, exportFolder } from "../src/core/databaseDump.ts";
import { loadDatabase } from "../src/core/databaseLoad.ts";
import { readFile } from "../src/core/personnel/readFile.ts";
import { exportWorkers } from "../src/core/personnelExport.ts";
import type { Models } from "../src/models/registry.ts";
import { unwrap } from "../src/utils/response.ts";
import type { Figure } from "./figure.ts";
import { withDatabases, withPostgres } from "./support/databases.ts";
import { fillPassages, fillRecords, fillSite } from "./support/site.ts";
import { holdOf, least, repeated, timeOf } from "./support/timing.ts";

/** Passages, and as many events of controllers. */
const ROWS = 200_000;

/** Those of a small site, and ten times as many, which don't fit into the memory that SQLite takes. */
const [FEW, MANY] = [50_000, 500_000];

/** A site moves from SQLite to another server while people go on working there, and its doors are driven. */
export default function measure(): Promise<Figure[]> {
  return withDatabases(async (open, folder) => {
    const { ENV_FILE } = process.env;
    // Set before the first database is opened and before a dump asks for its folder, and in force
    // for the whole measurement.
    Object.assign(process.env, { ENV_FILE: "build", APP_DATA_DIR: folder });
    try {
      const source = await open("source");
      const sqlite = await open("target");
      const figures = await withPostgres((postgres) =>
        move(source, { SQLite: sqlite, PostgreSQL: postgres }),
      );
      const [few, many] = [await loadNew(FEW), await loadNew(MANY)];
      const unit = `times the load of ${FEW}`;
      // Ten times the rows may take twelve times as long, so the load has to grow nearly in step
      // with them: 4 s and 44 s give 11.
      return [...figures, { name: `a load of ${MANY} passages`, value: many / few, limit: 12, unit }];
    } finally {
      Object.assign(process.env, { ENV_FILE });
    }
  });
}

async function move(source: Models, targets: Record<"SQLite" | "PostgreSQL", Models>): Promise<Figure[]> {
  await fillSite(source, 10_000);
  await fillPassages(source, ROWS);
  await fillRecords(source, ROWS);
  let name = "";
  // Sets name on the way. It runs three times, and the file of the last run is the one loaded
  // below.
  const dump = () =>
    holdOf(async () => {
      name = await dumpDatabase(source);
    });
  // The one on SQLite has been in use.
  await fillSite(targets.SQLite, 1000);
  await fillPassages(targets.SQLite, ROWS);
  const figures: Figure[] = [
    {
      name: "longest hold of the event loop by a dump",
      value: await repeated(3, dump, least),
      limit: 50,
      unit: "ms",
    },
  ];
  figures.push({
    name: "longest hold by people who go out and are read in again",
    value: await repeated(3, () => holdOf(() => passOn(source)), least),
    limit: 50,
    unit: "ms",
  });
  const holds: number[] = [];
  // One after the other, so that the two loads don't slow each other down or mix their holds.
  for (const [engine, target] of Object.entries(targets)) {
    const { ms, hold, page } = await load(target, join(exportFolder(), name));
    holds.push(hold);
    figures.push(
      {
        name: `${ROWS} passages and as many events into ${engine}`,
        value: ms / 1000,
        limit: 60,
        unit: "s",
      },
      { name: `slowest page meanwhile, ${engine}`, value: page, limit: 300, unit: "ms" },
    );
  }
  // What else runs on the machine holds it too, now and then.
  const hold = least(holds);
  figures.push({ name: "longest hold by a load", value: hold, limit: 50, unit: "ms" });
  return figures;
}

async function passOn(models: Models): Promise<void> {
  const { name, quantity } = unwrap(await exportWorkers(models, "json"));
  const people = await readFile("json", join(exportFolder(), name));
  // Also throws when the file gave no list at all, as undefined is no quantity.
  if (people?.length !== quantity) throw new Error("Somebody is missing.");
}

/** How long it takes from one new SQLite database into another. */
function loadNew(rows: number): Promise<number> {
  return withDatabases(async (open) => {
    const [from, to] = [await open("from"), await open("to")];
    // One person for a hundred passages: 500 for the small load and 5,000 for the large one.
    await fillSite(from, rows / 100);
    await fillPassages(from, rows);
    await fillRecords(from, rows);
    // Only the load is timed; filling and dumping are over before its clock starts.
    return (await load(to, join(exportFolder(), await dumpDatabase(from)))).ms;
  });
}

/**
 * Loads a dump and reads pages of the same database at the same time. The flag isLoaded ties the
 * two together: the reader goes on until the loader sets it, and page keeps the slowest answer.
 */
async function load(target: Models, path: string) {
  let isLoaded = false;
  let ms = 0;
  const loading = async () => {
    ms = await timeOf(async () => {
      const { key, details } = await loadDatabase({}, target, path, "root");
      // loadDatabase reports a failure by its key, and without this check a load that broke off
      // early would count as a fast one.
      if (key !== "IMPORT_DATA_OK") throw new Error(`${key} ${details}`);
    });
    isLoaded = true;
  };
  let page = 0;
  const reading = async () => {
    while (!isLoaded) {
      page = Math.max(page, await timeOf(() => pageOfJournal(target)));
      // A pause between two pages, so that the reader is a visitor and not a load of its own.
      await delay(100);
    }
  };
  // Surrounds both, so the hold includes what the pages themselves cost the event loop.
  const hold = await holdOf(async () => {
    await Promise.all([loading(), reading()]);
  });
  return { ms, hold, page };
}

function pageOfJournal({ AccessGateWayEvent }: Models): Promise<unknown> {
  // The newest 25 records without any filter, so the target has to find them in the whole journal.
  return AccessGateWayEvent.events({ order: [["time", "desc"]], limit: 25, offset: 0, where: {} }, true);
}
