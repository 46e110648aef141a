import { once } from "node:events";
import { startThread } from "../../src/utils/thread.ts";

export interface Buses {
  /** The serial number of the first converter. The others have those that follow. */
  first: number;
  buses: number;
  /** How many controllers are on each bus. */
  count: number;
}

/** Lends simulated buses in a thread of their own, so that they don't hold the event loop of the server. */
export async function withBuses<Result>(
  buses: Buses,
  work: (ports: readonly number[]) => Promise<Result>,
): Promise<Result> {
  const thread = startThread(new URL("./busesThread", import.meta.url), { workerData: buses });
  try {
    const [ports] = (await once(thread, "message")) as [number[]];
    return await work(ports);
  } finally {
    await thread.terminate();
  }
}
