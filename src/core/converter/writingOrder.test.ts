import { expect, test } from "vitest";
import { useSettings } from "../../../test/support/settings.ts";
import type { Controller } from "../controllerClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { Turn } from "./laps.ts";
import { controllersToWrite, write } from "./writings.ts";

type Store = keyof Controller["resources"];

const cells = { flags: {}, memorySizeBits: 512 };
const services = { makeCardList: () => {} };
const full = { invokeIdentifiersFlag: true };

function controllerWith(ready: (Store | "removals")[], fields: object): Controller {
  const store = (name: Store) => ({
    isReady: () => ready.includes(name),
    hasRemovals: () => ready.includes("removals"),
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
    ran.push(run.name);
    return undefined;
  };
  await write(converter, controller, { goOn } as Turn);
  return ran;
}

test.each<[string, (Store | "removals")[], object, string[]]>([
  ["removals", ["deleteIdentifier", "removals", "scheduleSmart"], full, ["syncDeleteIdentifiers"]],
  ["cards taken away", ["removals", "scheduleSmart"], full, ["smartSyncIdentifiersThread"]],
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
  expect(controllersToWrite(busOf([written, next]), undefined)).toEqual([written]);
  expect(controllersToWrite(busOf([written, next], [written]), undefined)).toEqual([next]);
  written.status = "WAIT_REPAIR";
  expect(controllersToWrite(busOf([written, next]), undefined)).toEqual([next]);
});

test("those that lose a card go first, and then the others in turn", () => {
  const [first, second, third] = [[], [], ["removals" as const]].map((removals) =>
    controllerWith(["scheduleSmart", ...removals], {}),
  );
  const converter = busOf([first, second, third].flatMap((one) => one ?? []));
  expect(controllersToWrite(converter, first)).toEqual([third, second, first]);
});
