/*
 * Measures reading, writing and trimming the journal table, running the same stages on two
 * database engines one after the other. The stages share one table and depend on their order: the
 * newest rows are read at 10,000 rows and again after 990,000 more, and the flushes and rotations
 * then work on the full table.
 */
import { SystemLogClass } from "../src/core/sytemLogClass.ts";
import type { Models } from "../src/models/registry.ts";
import type { Figure } from "./figure.ts";
import { withDatabase, withPostgres } from "./support/databases.ts";
import { fillJournal } from "./support/journal.ts";
import { holdOf, repeated, timeOf } from "./support/timing.ts";

/** The journal grows for years. Reading, writing and trimming it must not become slow, nor hold up the doors. */
export default async function measure(): Promise<Figure[]> {
  return [...(await withDatabase(measureIn)), ...(await withPostgres(measureIn))];
}

async function measureIn(models: Models): Promise<Figure[]> {
  const writer = new SystemLogClass(models);
  const newest = () => models.SysLogEvent.pull({ limit: 100, offset: 0, order: [["time", "desc"]] });
  const flush = async () => {
    // Each push gets a copy of its own, so a change to one queued object can't reach the other
    // 999.
    for (let n = 0; n < 1000; n++) writer.pushToDb({ ...entry });
    await writer.consolidationToDbHandler();
  };
  try {
    await fillJournal(models, 10_000);
    // The first reading is the yardstick for the second: medians of 2 ms and 3 ms would give 1.5,
    // whatever the speed of the machine.
    const short = await repeated(50, () => timeOf(newest));
    await fillJournal(models, 990_000);
    const long = await repeated(50, () => timeOf(newest));
    const writing = await repeated(10, () => holdOf(flush));
    const trimming = await repeated(10, () => holdOf(() => models.SysLogEvent.deleteForRotation(10_000)));
    const hold = { limit: 50, unit: "ms without a pause" };
    return [
      { name: "newest 100 of 1,000,000 rows", value: long / short, limit: 10, unit: "times those of 10,000" },
      { name: "flush of 1,000 entries", value: writing, ...hold },
      { name: "rotation", value: trimming, ...hold },
    ].map((figure) => ({ ...figure, name: `${figure.name}, ${models.connection.engine.dialect}` }));
  } finally {
    // Runs when a stage throws, too, so the writer doesn't outlive the measurement.
    await writer.stop();
  }
}

const entry = {
  module: "CONVERTER",
  subModule: "SYNC",
  facility: "INFO",
  user: "core",
  messageKey: "CONVERTER_CONNECT_OK",
  message: "Converter is connected",
  ip: "127.0.0.1",
};
