/*
 * Serves the real access gateway routes from a small Express app in this process and requests the
 * map nine times, to find how long one answer holds the event loop. The people exist only in a map
 * in memory, so no database takes part.
 */
import { once } from "node:events";
import { get } from "node:http";
import type { AddressInfo } from "node:net";
import compression from "compression";
import express from "express";
import type { LastAccess } from "../../src/core/accessGatewayClass.ts";
import type { Core } from "../../src/core/registry.ts";
import { router } from "../../src/routes/accessGateway.ts";
import { holdOf, least, repeated } from "./timing.ts";

/** What an open screen asks for every second, with everybody on the site. */
export async function holdOfAccessMap(people: number): Promise<number> {
  const userMap = new Map<number, LastAccess>();
  const stamps = { createdAt: new Date(), updatedAt: new Date() };
  for (let id = 1; id <= people; id++)
    userMap.set(id, {
      id,
      number: id,
      direction: id % 2,
      type: 2,
      time: Date.now(),
      instant: Date.now(),
      hasGoneOn: false,
      displayFlag: true,
      cntrlId: 1,
      employeeId: id,
      passPointId: 1,
      entityId: 1,
      identId: id,
      utcTimeZoneId: 1,
      ...stamps,
    });
  const app = express();
  app.use(compression(), (request, _response, next) => {
    // The routes get a core with nothing but the user map, and the cast hides that from the
    // compiler. It has to be set before the router runs.
    request.core = { AccessGateWay: { userMap } } as Core;
    next();
  });
  const server = app.use(router).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const ask = async () => {
    const headers = { "accept-encoding": "gzip" };
    const [reply] = await once(get({ port, path: "/accessGateway/map", headers }), "response");
    // The body must be read, even if it is thrown away, or the end event would never come.
    await once(reply.resume(), "end");
  };
  const held = await repeated(9, () => holdOf(ask), least);
  server.close();
  return held;
}
