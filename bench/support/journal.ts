/*
 * Describes each journal column as SQL for the shared filler, hence the inner quotes around text.
 */
import type { Models } from "../../src/models/registry.ts";
import { fill } from "./fill.ts";

/** Adds entries to the system journal, a second apart. */
export async function fillJournal({ SysLogEvent }: Models, quantity: number): Promise<void> {
  // The first row has n = 1 and so the time 1700000001000.
  await fill(SysLogEvent, quantity, {
    time: "1700000000000 + n * 1000",
    module: "'CONVERTER'",
    subModule: "'SYNC'",
    facility: "'INFO'",
    user: "'core'",
    ip: "'127.0.0.1'",
    messageKey: "'CONVERTER_CONNECT_OK'",
    message: "'Converter is connected, event ' || n",
  });
}
