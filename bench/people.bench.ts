import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { get } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import compression from "compression";
import express from "express";
import type { LastAccess } from "../src/core/accessGatewayClass.ts";
import type { Core } from "../src/core/registry.ts";
import { openModels } from "../src/models/database/open.ts";
import type { Models } from "../src/models/registry.ts";
import { router } from "../src/routes/accessGateway.ts";
import { type Figure, median } from "./figure.ts";
import { fillSite } from "./support/site.ts";
import { holdOf, least, repeated, timeOf } from "./support/timing.ts";

type Task = (models: Models) => Promise<unknown>;

const page = { limit: 10, offset: 0, order: [], whereLike: "1" };

const atTheDoor: Record<string, Task> = {
  "a card by its number": ({ Identifier }) => Identifier.checkinCode("0000000000FF"),
  "the holder of a card": ({ Employee }) => Employee.checkInCode(100, 99),
};
const everybody: Record<string, Task> = {
  "everybody with cards and rules": ({ Employee }) => Employee.pullAllFullInfo(),
  "everybody for an export": ({ Employee }) => Employee.readData(),
};
const searches: Record<string, Task> = {
  "a page of people": ({ Employee }) => Employee.pull(page),
  "a page of cards": ({ Identifier }) => Identifier.readOnParameter(page),
  "a page of people from other departments": ({ Employee }) =>
    Employee.readAssigneeAndUnassigneeEmps({ ...page, depId: 1, isIncludeDep: false }),
};

/** What an open screen asks for every second, with everybody on the site. */
async function holdOfAccessMap(people: number): Promise<number> {
  const userMap = new Map<number, LastAccess>();
  const stamps = { createdAt: new Date(), updatedAt: new Date() };
  for (let id = 1; id <= people; id++)
    userMap.set(id, {
      ...{ id, number: id, direction: id % 2, type: 2, time: Date.now(), displayFlag: true, cntrlId: 1 },
      ...{ employeeId: id, passPointId: 1, entityId: 1, identId: id, utcTimeZoneId: 1, ...stamps },
    });
  const app = express();
  app.use(compression(), (request, _response, next) => {
    request.core = { AccessGateWay: { userMap } } as Core;
    next();
  });
  const server = app.use(router).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const ask = async () => {
    const headers = { "accept-encoding": "gzip" };
    const [reply] = await once(get({ port, path: "/accessGateway/map", headers }), "response");
    await once(reply.resume(), "end");
  };
  const held = await repeated(9, () => holdOf(ask), least);
  server.close();
  return held;
}

/** The access rules are made from everybody, and operators look for one among them. */
export default async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-bench-"));
  const open = async (people: number) => {
    const models = await openModels({ dialect: "sqlite", storage: join(folder, `${people}.sqlite`) });
    await fillSite(models, people);
    return models;
  };
  const few = await open(1000);
  const many = await open(10_000);
  /** Both in turn, so that a busy machine slows them down alike. */
  const growth = async (task: Task, rounds: number) => {
    const times = { few: [] as number[], many: [] as number[] };
    for (let round = 0; round < rounds; round++) {
      times.few.push(await timeOf(() => task(few)));
      times.many.push(await timeOf(() => task(many)));
    }
    return median(times.many) / median(times.few);
  };
  const figures: Figure[] = [];
  const unit = "times that of 1,000";
  try {
    for (const [name, task] of Object.entries(atTheDoor))
      figures.push({ name: `${name}, of 10,000`, value: await growth(task, 300), limit: 2, unit });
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
    const held = await holdOfAccessMap(10_000);
    figures.push({ name: "the access map of 10,000", value: held, limit: 50, unit: "ms without a pause" });
    return figures;
  } finally {
    await few.connection.close();
    await many.connection.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
