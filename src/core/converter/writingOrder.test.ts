/*
 * Checks which kind of card write a visit to a door chooses, and in what order the doors of a bus
 * get their visits. The controllers and the bus are plain objects with just the fields that these
 * tests need, so no line and no database takes part. controllerWith turns a list of words into
 * stores that are ready or not, busOf puts the doors on a bus, and firstRun notes the runs that
 * write asks for.
 */
import { expect, test } from "vitest";
import { useSettings } from "../../../test/support/settings.ts";
import { type Controller, smartSyncIdentifiersThread } from "../controllerClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { Turn } from "./laps.ts";
import { controllersToWrite, hasLostCards, write } from "./writings.ts";

type Store = keyof Controller["resources"];
type Ready = Store | "removals" | "losses";

const cells = { flags: {}, memorySizeBits: 512 };
const services = { makeCardList: () => {} };
const full = { invokeIdentifiersFlag: true };

function controllerWith(ready: Ready[], fields: object): Controller {
  const store = (name: Store) => ({
    isReady: () => ready.includes(name),
    // A lost card is a removal too: with losses alone, hasRemovals and hasLosses are both true,
    // while removals alone leaves hasLosses false.
    hasRemovals: () => ready.includes("removals") || ready.includes("losses"),
    hasLosses: () => ready.includes("losses"),
  });
  const stores: Store[] = ["deleteIdentifier", "identifiersActionsList", "scheduleSmart"];
  return {
    props: { serial: "4682", inSystem: true },
    status: "ONLINE",
    info: cells,
    services,
    runs: { isUnderWay: () => false },
    writingFailures: new Map(),
    resources: Object.fromEntries(stores.map((name) => [name, store(name)])),
    clearFlags: { isHaveToReset: () => false },
    ...fields,
  } as unknown as Controller;
}

function busOf(controllers: Controller[], inFire: Controller[] = []): ConvertorClass {
  const listMap = new Map(controllers.entries());
  const checkFireLock = (controller: Controller) => (inFire.includes(controller) ? {} : undefined);
  return { controllersManager: { listMap }, checkFireLock } as unknown as ConvertorClass;
}

async function firstRun(controller: Controller, converter = busOf([controller])): Promise<string[]> {
  const ran: string[] = [];
  const goOn: Turn["goOn"] = async (_, run) => {
    // The run is noted by the name of its function and not carried out, so the table below has to
    // change with the names of those functions.
    ran.push(run.name);
    return undefined;
  };
  await write(converter, controller, { goOn } as Turn);
  return ran;
}

test.each<[string, Ready[], object, string[]]>([
  [
    "cards taken away",
    ["deleteIdentifier", "removals", "scheduleSmart"],
    full,
    ["smartSyncIdentifiersThread"],
  ],
  ["cards whose time is over", ["deleteIdentifier", "scheduleSmart"], full, ["syncDeleteIdentifiers"]],
  ["all cards", ["identifiersActionsList", "scheduleSmart"], full, ["syncIdentifiersThread"]],
  ["changed cards", ["identifiersActionsList", "scheduleSmart"], {}, ["smartSyncIdentifiersThread"]],
  ["changed hours", ["scheduleSmart"], {}, ["smartSyncScheduleThread"]],
  ["nothing", [], {}, []],
  ["nothing while its memory is unknown", ["identifiersActionsList"], { info: {} }, []],
  ["nothing while it is off line", ["removals"], { status: "WAIT_REPAIR" }, []],
  [
    "nothing but removals into a half empty door",
    ["identifiersActionsList", "scheduleSmart"],
    { ...full, fullWrite: { isListing: true } },
    [],
  ],
])("one visit writes %s", async (_, ready, fields, expected) => {
  useSettings({ controller_auto_clear_after_add: true });
  expect(await firstRun(controllerWith(ready, fields))).toEqual(expected);
});

test("nothing is written during an evacuation", async () => {
  const controller = controllerWith(["removals"], full);
  expect(await firstRun(controller, busOf([controller], [controller]))).toEqual([]);
});

test("one door of a bus at a time gets all its cards, unless it is off line or in evacuation", () => {
  const written = controllerWith([], { ...full, fullWrite: { hasTurn: true } });
  const next = controllerWith([], full);
  // The door whose fullWrite has the turn keeps it, but loses it to the next one while a fire lock
  // or its status keeps it from being written.
  expect(controllersToWrite(busOf([written, next]), undefined)).toEqual([written]);
  expect(controllersToWrite(busOf([written, next], [written]), undefined)).toEqual([next]);
  written.status = "WAIT_REPAIR";
  expect(controllersToWrite(busOf([written, next]), undefined)).toEqual([next]);
});

test("doors with a lost card go first, then those that have to take out others, and then the rest in turn", () => {
  const ready: Ready[][] = [[], [], ["deleteIdentifier"], ["removals"], ["losses"]];
  const doors = ready.map((more) => controllerWith(["scheduleSmart", ...more], {}));
  // Door 0 is handed in as the second argument and goes to the end, though it is the first on the
  // bus. Door 4 has the loss, 2 and 3 have removals, which leaves 1 before 0.
  const order = controllersToWrite(busOf(doors), doors[0]);
  expect(order.map((one) => doors.indexOf(one))).toEqual([4, 2, 3, 1, 0]);
});

test("a lost card that a door refuses to clear holds up no other door", () => {
  // The failed run is kept under the function itself, with its time. A refusal just now takes the
  // first door out of the count; the second door has no such entry, so its loss counts.
  const writingFailures = new Map([[smartSyncIdentifiersThread, Date.now()]]);
  const doors = [controllerWith(["losses", "scheduleSmart"], { writingFailures })];
  expect(hasLostCards(busOf(doors))).toBe(false);
  doors.push(controllerWith(["losses"], {}));
  expect(hasLostCards(busOf(doors))).toBe(true);
});
