/*
 * Measures how fast the tables of controllers and converters answer over HTTP when the lists in
 * memory are long. A real Express server runs the real routes on a device manager whose list is
 * filled with idle converters, so neither a database nor a device takes part. The list only grows:
 * the first two figures are taken at 100 converters, and then it is filled up to 400 to see how
 * the time rises.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import express from "express";
import { errorHandlerMiddle } from "../src/app/replies.ts";
import { AccessGateWayClass } from "../src/core/accessGatewayClass.ts";
import { VantelDeviceMangager } from "../src/core/deviceManager.ts";
import type { Models } from "../src/models/registry.ts";
import { router as controllers } from "../src/routes/controllers.ts";
import { router as converters } from "../src/routes/converters.ts";
import { ok } from "../src/utils/response.ts";
import { idleConverter, listController } from "../test/support/devices.ts";
import type { Figure } from "./figure.ts";
import { repeated, timeOf } from "./support/timing.ts";

const CONTROLLERS_OF_A_CONVERTER = 20;

/** No table is there, since these routes read none. The controllers only ask for their time zone when they are made. */
const models = { utcTimeZone: { getGMTOffset: async () => ok("", 0) } } as unknown as Models;

/** Every open screen of the devices asks for its table every three seconds. */
export default async function measure(): Promise<Figure[]> {
  const DeviceManager = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
  const { workList } = DeviceManager.converter;
  // The address of a page has nested keys such as order[0][dir], which only the extended parser
  // turns into objects.
  const app = express().set("query parser", "extended");
  // The routes get the manager from the request, so this has to come before them.
  app.use((request, _response, next) => {
    request.core = { DeviceManager };
    next();
  });
  // Port 0 lets the system choose a free one, which is known once the server listens. The error
  // handler is last, because Express passes errors on to what follows the route.
  const server = app.use(controllers, converters, errorHandlerMiddle).listen(0, "127.0.0.1");
  await once(server, "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Answers a function and not a reply, so that timeOf starts the request itself and can do so
  // repeatedly.
  const page = (path: string, column: string) => async () => {
    const sort = `order[0][column]=0&order[0][dir]=desc&columns[0][name]=${column}`;
    const reply = await fetch(`${origin}${path}?start=0&length=100&search[value]=er&${sort}`);
    // An error page comes quickly and would pass for a good time.
    if (!reply.ok) throw new Error(await reply.text());
    // Reads the whole body, so that building and sending the rows counts as well.
    await reply.arrayBuffer();
  };
  const measureControllers = () => repeated(50, () => timeOf(page("/controllers", "controllerName")));

  try {
    fill(workList, 100);
    const some = await measureControllers();
    // Has to be taken before the list grows, as its figure is for 100 converters.
    const listed = await repeated(50, () => timeOf(page("/converters", "name")));
    fill(workList, 400);
    const many = await measureControllers();
    // Four times the controllers may take up to six times as long: 10 ms and 40 ms give 4, well
    // within it.
    return [
      { name: "2,000 controllers", value: some, limit: 50, unit: "ms" },
      { name: "their 100 converters", value: listed, limit: 50, unit: "ms" },
      { name: "8,000 controllers", value: many / some, limit: 6, unit: "times 2,000 of them" },
    ];
  } finally {
    server.close();
  }
}

function fill(workList: VantelDeviceMangager["converter"]["workList"], converters: number): void {
  // Begins behind the converters already there, so the second call adds numbers 101 to 400 and
  // keeps the first hundred.
  for (let id = workList.size + 1; id <= converters; id++) {
    const converter = idleConverter(models, { id, name: `Converter ${id}`, serial: String(id) });
    workList.set(id, converter);
    for (let place = 0; place < CONTROLLERS_OF_A_CONVERTER; place++) {
      // Converter 1 gets the serials 20 to 39, converter 2 those from 40 to 59, so none occurs
      // twice.
      const serial = id * CONTROLLERS_OF_A_CONVERTER + place;
      // Names repeat after 977 serials: 20 and 997 are both Door 20. Sorting by name therefore
      // meets equal names.
      listController(converter, { id: serial, serial, name: `Door ${serial % 977}` });
    }
  }
}
