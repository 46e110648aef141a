// Simulated buses in a thread of their own, so that the event loop of the server can be measured without them.
import { parentPort, workerData } from "node:worker_threads";
import { mixedControllers, startSite } from "../../simulator/index.ts";
import type { Buses } from "./buses.ts";

const { first, buses, count } = workerData as Buses;
const sites = await Promise.all(
  Array.from({ length: buses }, (_, bus) => startSite({ controllers: mixedControllers(count, first + bus) })),
);
parentPort?.postMessage(sites.map(({ port }) => port));
