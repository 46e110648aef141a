/*
 * Compares the work on a site of 1,000 people with that on one of 10,000. Lookups at the door may
 * hardly grow, while tasks that read everybody may grow with the number of people and are also
 * checked for how long they hold the event loop. Searches are timed on the larger site alone,
 * first by calling the models and then over HTTP through a test server. The access map comes last
 * and needs only a number of people, no database.
 */
import { readWorkers, readZones } from "../src/core/workersManagment/accessMaps.ts";
import type { Models } from "../src/models/registry.ts";
import { TestServer } from "../test/support/server.ts";
import { type Figure, median } from "./figure.ts";
import { holdOfAccessMap } from "./support/accessMap.ts";
import { withDatabases } from "./support/databases.ts";
import { fillSite } from "./support/site.ts";
import { holdOf, least, repeated, timeOf } from "./support/timing.ts";

type Task = (models: Models) => Promise<unknown>;

const page = { limit: 10, offset: 0, order: [], whereLike: "PERSON 1" };

const atTheDoor: Record<string, Task> = {
  "a card by its number": ({ Identifier }) => Identifier.checkinCode("0000000000FF"),
  "the holder of a card": ({ Employee }) => Employee.checkInCode(100, 99),
};
const everybody: Record<string, Task> = {
  "everybody with cards and rules": ({ Employee }) => Employee.pullAllFullInfo(),
  "everybody's access to every zone": async (models) => readWorkers(models, await readZones(models)),
  "everybody for an export": ({ Employee }) => Employee.readData(),
};
const searches: Record<string, Task> = {
  "a page of people": ({ Employee }) => Employee.pull(page),
  "a page of cards": ({ Identifier }) => Identifier.readOnParameter(page),
  "a page of people from other departments": ({ Employee }) =>
    Employee.readAssigneeAndUnassigneeEmps({ ...page, depId: 1, isIncludeDep: false }),
};

/**
 * Ends in the middle of a parameter: each screen appends the name of its own column, the one that
 * order[0][column]=0 refers to.
 */
const searched =
  "start=0&length=10&search[value]=PERSON 1&order[0][column]=0&order[0][dir]=desc&columns[0][data]=";
const screens: Record<string, string> = {
  "a page of people over HTTP": `/employees/employees?${searched}fullName`,
  "a page of cards over HTTP": `/identifiers/filter/identifiers-with-owner?${searched}employeeFullName`,
};

/** The access rules are made from everybody, and operators look for one among them. */
export default function measure(): Promise<Figure[]> {
  return withDatabases(async (open) => {
    const [few, many] = [await open("few"), await open("many")];
    await fillSite(few, 1000);
    await fillSite(many, 10_000);
    return compare(few, many);
  });
}

async function compare(few: Models, many: Models): Promise<Figure[]> {
  /** Both in turn, so that a busy machine slows them down alike. */
  const growth = async (task: Task, rounds: number) => {
    const times = { few: [] as number[], many: [] as number[] };
    for (let round = 0; round < rounds; round++) {
      times.few.push(await timeOf(() => task(few)));
      times.many.push(await timeOf(() => task(many)));
    }
    // A few slow rounds don't move a median, as they would a mean.
    return median(times.many) / median(times.few);
  };
  const figures: Figure[] = [];
  const unit = "times that of 1,000";
  for (const [name, task] of Object.entries(atTheDoor))
    figures.push({ name: `${name}, of 10,000`, value: await growth(task, 300), limit: 2, unit });
  // Ten times the people make linear work about ten times as long, which a limit of 12 lets
  // through. Quadratic work would come near 100.
  for (const [name, task] of Object.entries(everybody)) {
    figures.push({ name: `${name}, 10,000`, value: await growth(task, 9), limit: 12, unit });
    const held = await repeated(9, () => holdOf(() => task(many)), least);
    figures.push({ name, value: held, limit: 50, unit: "ms without a pause" });
  }
  for (const [name, task] of Object.entries(searches))
    figures.push({
      name,
      value: await repeated(9, () => timeOf(() => task(many))),
      limit: 200,
      unit: "ms",
    });
  // Gets the engine of the larger database, and is removed before withDatabases closes that
  // database and deletes its folder.
  const server = await TestServer.start({ engine: many.connection.engine });
  try {
    const root = await server.asRoot();
    for (const [name, path] of Object.entries(screens)) {
      const open = async () => {
        const { status } = await root.get(path);
        // An error may be answered quickly and would otherwise pass for a good time.
        if (status !== 200) throw new Error(`${path} answers ${status}.`);
      };
      // The server still works out the access rules of everybody.
      const value = await repeated(9, () => timeOf(open), least);
      figures.push({ name, value, limit: 200, unit: "ms" });
    }
  } finally {
    await server.remove();
  }
  const held = await holdOfAccessMap(10_000);
  figures.push({ name: "the access map of 10,000", value: held, limit: 50, unit: "ms without a pause" });
  return figures;
}
