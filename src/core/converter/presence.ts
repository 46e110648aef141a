import { setTimeout as delay } from "node:timers/promises";
import type { ConvertorClass } from "../converterClass.ts";
import { whoAreYou } from "./connection.ts";

/** In milliseconds. A controller that is silent takes three seconds of its converter's time. */
const PATIENCE = 3500;

/** A converter that is polled is heard all the time, most of the time. */
const QUIET_MS = 300;

const CHECK_MS = 20;

/**
 * Finds out whether the device is still there on its open line: a pulled cable tells nobody. It listens to what the polling
 * hears, and asks only while the line is free.
 */
export async function isThere({ client }: ConvertorClass, patience = PATIENCE): Promise<boolean> {
  const begin = performance.now();
  while (client?.connState === "CONNECTED") {
    if (client.heardAt > begin) return true;
    const waited = performance.now() - begin;
    if (waited > patience) return false;
    if (waited > QUIET_MS && !client.isBusy) void client.write(whoAreYou, true, QUIET_MS);
    await delay(CHECK_MS);
  }
  return false;
}
