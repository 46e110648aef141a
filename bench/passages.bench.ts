/*
 * Times what a door has to wait for, first with 10,000 passages filled in and again with
 * 1,000,000, and reports the second as a multiple of the first. Reports, a journal page and a long
 * read are then measured on the full table, and the last two figures store passages while rows are
 * being deleted. All steps share one database, so their order matters: each filling adds to the
 * rows already there, and the deletions come after the reads.
 */
import { Op } from "sequelize";
import type { Models } from "../src/models/registry.ts";
import type { Figure } from "./figure.ts";
import { withDatabase } from "./support/databases.ts";
import { CONTROLLERS, fillPassages, fillSite } from "./support/site.ts";
import { holdOf, least, repeated, timeOf } from "./support/timing.ts";

/** People wait at the door while the system looks up who they are, however many have passed before them. */
export default function measure(): Promise<Figure[]> {
  return withDatabase(measureIn);
}

async function measureIn(models: Models): Promise<Figure[]> {
  const { AccessGateWayEvent, Identifier, PassPoint } = models;
  const passage = { number: 1, direction: 0, type: 8, time: 1, employeeId: 1 };
  const atTheDoor = {
    "card by its number": () => Identifier.table.findOne({ number: "0000000000FF" }),
    "newest record of a busy door": () => AccessGateWayEvent.getLastEventByController(1),
    "newest record of a seldom used door": () => AccessGateWayEvent.getLastEventByController(CONTROLLERS),
    "storing a passage": () => AccessGateWayEvent.push({ ...passage, cntrlId: 1 }),
  };
  const measureDoor = async () => {
    const times: number[] = [];
    // Object.values here and Object.keys in the figures go through the tasks in the same order, so
    // a position in this list finds the name of its task.
    for (const task of Object.values(atTheDoor)) times.push(await repeated(200, () => timeOf(task), least));
    return times;
  };
  /** How long a passage waits to be stored meanwhile. */
  const waitDuring = async (task: Promise<unknown>) => {
    let longest = 0;
    let isDone = false;
    const end = task.finally(() => {
      isDone = true;
    });
    // Passages are stored one after another until the task settles, and the slowest one counts.
    // The flag can't be set before the first check, as finally calls back asynchronously, so at
    // least one passage is timed.
    while (!isDone) longest = Math.max(longest, await timeOf(atTheDoor["storing a passage"]));
    await end;
    return longest;
  };
  const letPassThrough = async (controllerId: number, quantity: number) => {
    // Gives the controller a pass point and assigns it the records with an id up to the quantity,
    // so that deleting it later concerns many rows.
    const { id: passPointId } = await PassPoint.table.insert({ controllerId });
    await AccessGateWayEvent.table.update({ passPointId }, { id: { [Op.lte]: quantity } });
  };
  await fillSite(models, 10_000);
  await AccessGateWayEvent.push({ ...passage, cntrlId: CONTROLLERS });
  await fillPassages(models, 10_000);
  const few = await measureDoor();
  await fillPassages(models, 990_000);
  const many = await measureDoor();
  await letPassThrough(1, 300_000);
  const countSince = (fromDate: number, selectedZones?: number[]) =>
    repeated(
      3,
      () => timeOf(() => AccessGateWayEvent.passagesReport({ where: { fromDate, selectedZones } })),
      least,
    );
  // With records 30,000 ms apart, the last day holds 2,880 of them, and the whole million spans
  // about 347 days.
  const lastDay = 999_999 * 30_000 - 86_400_000;
  const someZones = [1, 2, 3, 4, 5];
  const journal = { order: [["time", "desc"]], limit: 100, offset: 0 };
  return [
    ...Object.keys(atTheDoor).map((name, position) => ({
      name: `${name}, of 1,000,000`,
      value: (many[position] ?? 0) / (few[position] ?? 0),
      // Without the index that leads to them, the newest records take sixty times as long.
      limit: 10,
      unit: "times that of 10,000",
    })),
    {
      name: "counting the passages of the last day",
      value: (await countSince(lastDay)) / (await countSince(1)),
      limit: 0.1,
      unit: "times counting a year's",
    },
    {
      name: "counting those of some zones",
      value: (await countSince(lastDay, someZones)) / (await countSince(1, someZones)),
      limit: 0.1,
      unit: "times counting a year's",
    },
    {
      name: "a page of the journal",
      value: await repeated(10, () => timeOf(() => AccessGateWayEvent.events(journal, true))),
      limit: 200,
      unit: "ms",
    },
    {
      name: "reading 20,000 records",
      value: await repeated(
        9,
        () => holdOf(() => AccessGateWayEvent.getEventByWorker(0, 20_000 * 30_000)),
        least,
      ),
      limit: 50,
      unit: "ms without a pause",
    },
    {
      name: "a passage during a rotation",
      value: await waitDuring(AccessGateWayEvent.table.deleteFirst(20_000)),
      limit: 500,
      unit: "ms until it is stored",
    },
    {
      name: "a passage while a busy pass point is deleted",
      value: await waitDuring(PassPoint.deleteByControllerId(1)),
      limit: 500,
      unit: "ms until it is stored",
    },
  ];
}
