/*
 * Checks which run a single visit of the schedule step starts, given what is ready and flagged.
 * The synchronisation runs are replaced by recorders that put their names into one shared list,
 * and each case compares that list with the names it expects.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { type BasicResponse, failure, ok } from "../../utils/response.ts";
import type { Controller } from "../controllerClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import { laps, type Turn } from "./laps.ts";

const ran = vi.hoisted(() => [] as string[]);

vi.mock("../controller/synchronisation.ts", async (importOriginal) => {
  const original = await importOriginal<Record<string, unknown>>();
  // `rewriteIdentifiersThread` matches only by its ending. Exports that match neither way stay
  // real.
  const runs = Object.keys(original).filter((name) => name.startsWith("sync") || name.endsWith("Thread"));
  // `push` answers the new length, at least 1, so `&&` always goes on to the OK result.
  const recorded = runs.map((name) => [name, async () => ran.push(name) && ok("OK")]);
  return { ...original, ...Object.fromEntries(recorded) };
});

beforeEach(() => {
  // Emptied in place, because the recorders hold on to this same array.
  ran.length = 0;
  vi.spyOn(console, "log").mockImplementation(() => {});
});

type Store = keyof Controller["resources"];

async function write(ready: Store[], flags: Partial<Controller>, lock?: BasicResponse): Promise<string[]> {
  const store = (name: Store) => ({ isReady: () => ready.includes(name) });
  const stores: Store[] = [
    "deleteIdentifier",
    "rewriteIdentifiers",
    "identifiersActionsList",
    "scheduleSmart",
  ];
  // The flags are spread last and replace whole fields: `info: {}` also removes
  // `idntifiersMaxQty`.
  const controller = {
    props: { serial: "4682" },
    info: { flags: {}, idntifiersMaxQty: 488 },
    resources: Object.fromEntries(stores.map((name) => [name, store(name)])),
    clearFlags: { isHaveToReset: () => false },
    ...flags,
  };
  const converter = { checkFireLock: () => lock } as unknown as ConvertorClass;
  const turn = { goOn: (one, run) => run(one, turn) } as Turn;
  await laps.SYNC_CONTROLLER_SHCEDULE.visit(converter, controller as unknown as Controller, turn);
  return ran;
}

const wanted = { invokeSyncShceduleFlag: true, invokeIdentifiersFlag: true };

// In the first row two stores are ready and both flags are set, yet one name is expected: removals
// go before cards.
test.each<[string, Store[], Partial<Controller>, string[]]>([
  ["removals", ["deleteIdentifier", "rewriteIdentifiers"], wanted, ["syncDeleteIdentifiers"]],
  ["cards after lock periods", ["rewriteIdentifiers"], wanted, ["rewriteIdentifiersThread"]],
  ["all time zones", ["scheduleSmart"], wanted, ["syncShceduleThread"]],
  ["all cards", ["identifiersActionsList"], { invokeIdentifiersFlag: true }, ["syncIdentifiersThread"]],
  ["changed cards", ["identifiersActionsList", "scheduleSmart"], {}, ["smartSyncIdentifiersThread"]],
  ["changed time zones", ["scheduleSmart"], {}, ["smartSyncScheduleThread"]],
  ["nothing", [], {}, []],
  ["no cards while their number is unknown", ["identifiersActionsList"], { info: {} }, []],
])("one visit writes %s", async (_, ready, flags, expected) => {
  expect(await write(ready, flags)).toEqual(expected);
});

test("nothing is written during an evacuation", async () => {
  // The same removal would be written without the lock, as the first row above shows.
  expect(await write(["deleteIdentifier"], wanted, failure("ERROR_ACCESS_DENIED", ""))).toEqual([]);
});
