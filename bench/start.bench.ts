import { join } from "node:path";
import { openModels } from "../src/models/database/open.ts";
import type { Models } from "../src/models/registry.ts";
import { TestServer } from "../test/support/server.ts";
import type { Figure } from "./figure.ts";
import { fillJournal } from "./support/journal.ts";
import { fillPassages, fillRecords, fillSite } from "./support/site.ts";
import { least, timeOf } from "./support/timing.ts";

const ROUNDS = 7;
const ROWS = 1_000_000;

async function fillEverything(models: Models): Promise<void> {
  await fillJournal(models, ROWS);
  await fillSite(models, 10_000);
  await fillPassages(models, ROWS);
  await fillRecords(models, ROWS);
}

/** No door is watched while the server restarts, however long it has been in use. */
export default async function measure(): Promise<Figure[]> {
  const empty = await TestServer.prepare();
  const full = await TestServer.prepare();
  const times = { empty: [] as number[], full: [] as number[] };
  const restart = async (server: TestServer) => {
    const time = await timeOf(() => server.start());
    await server.stop();
    return time;
  };
  try {
    await restart(empty);
    await restart(full);
    const storage = join(full.dataDir, "db/database.sqlite");
    const models = await openModels({ dialect: "sqlite", storage });
    await fillEverything(models);
    await models.connection.close();
    // In turn, and the shortest of each counts: on a busy machine a start takes up to twice as long.
    for (let round = 0; round < ROUNDS; round++) {
      times.empty.push(await restart(empty));
      times.full.push(await restart(full));
    }
    const value = least(times.full) / least(times.empty);
    return [{ name: "1,000,000 rows in each journal", value, limit: 1.5, unit: "times that without any" }];
  } finally {
    await empty.remove();
    await full.remove();
  }
}
