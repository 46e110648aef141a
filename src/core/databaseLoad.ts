import { mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Models } from "../models/registry.ts";
import { resetSequences } from "../utils/resetSequences.ts";
import { type BasicResponse, isOk } from "../utils/response.ts";
import { runtimeDir } from "../utils/runtimeDir.ts";
import { Turns } from "../utils/turns.ts";
import { DumpFile } from "./exchange/dumpFile.ts";
import { TableReplacement } from "./exchange/tableReplacement.ts";
import { type ExchangedTable, tableImport } from "./exchange/tables.ts";
import { isFireMode, lockedByFire } from "./fireModeLock.ts";
import { ModuleLog } from "./moduleLog.ts";
import { because, labelled, type Outcome, Refusal } from "./outcome.ts";
import type { Core } from "./registry.ts";

const SUB_MODULE = "IMPORT_DATA";

const loads = new Turns();
/** What the last load has left to do: the next one waits for it. */
let newBeginning: Promise<unknown> = Promise.resolve();

/** Runs work that keeps ids over several steps: a load in between would put other rows in their places. */
export function besideNoLoad<T>(work: () => Promise<T>): Promise<T> {
  return loads.take("load", work);
}

/** Where dumps lie while they are loaded. */
export function uploadFolder(): string {
  const folder = join(runtimeDir(), "import");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Deletes what the end of the last process has left. */
export async function removeUploads(): Promise<void> {
  await rm(join(runtimeDir(), "import"), { recursive: true, force: true });
}

/**
 * Replaces the tables that a dump holds, all of them or none. Meanwhile the database is away to the doors, and afterwards
 * everything that works on its rows begins anew. Loads run one after another.
 */
export function loadDatabase(core: Core, models: Models, path: string, login: string): Promise<Outcome> {
  return loads.take("load", async () => {
    await newBeginning;
    const dump = await DumpFile.open(path);
    const tables = tableImport.filter((name) => dump?.has(name));
    if (!dump || !tables.every((name) => dump.isOfRecords(name)))
      return { key: "IMPORT_DATA_ERROR_INVALID_DATA" };
    if (await losesDoors(models, tables)) return { key: "IMPORT_DATA_ERROR_WITHOUT_CONTROLLERS" };

    const log = new ModuleLog("EXPORT_AND_IMPORT", login);
    const replacement = new TableReplacement(models, dump, tables, () => giveWay(core));
    const sequences =
      tables.length > 0
        ? await replace(core, models, replacement, log)
        : await resetSequences(models.connection.sequelize);
    if (!isOk(sequences)) log.journal(SUB_MODULE, "IMPORT_SEQUENCES_RESET_ERROR", ` ${sequences.message}`);
    for (const [table, { mended, leftOut }] of replacement.oldRows) {
      const quantities = labelled({ TABLE: table, MENDED: mended, "LEFT OUT": leftOut });
      if (mended + leftOut > 0) log.journal(SUB_MODULE, "IMPORT_DATA_OK", quantities);
    }
    return { key: "IMPORT_DATA_OK" };
  });
}

/** Doors go with their converters, and lose their zones with these, unless the dump brings doors of its own. */
async function losesDoors({ Controller }: Models, tables: readonly ExchangedTable[]): Promise<boolean> {
  const hasBase = tables.includes("Converter") || tables.includes("Entity");
  return hasBase && !tables.includes("Controller") && (await Controller.table.count()) > 0;
}

async function replace(
  core: Core,
  models: Models,
  replacement: TableReplacement,
  log: ModuleLog,
): Promise<BasicResponse> {
  let reload: Promise<unknown> | undefined;
  await core.AccessGateWay?.stop();
  try {
    return await models.connection.replace(
      () => replacement.run(originOf(log)),
      () => {
        models.User.forgetSenders();
        core.WorkersMangement?.invokeBuild();
        core.RewriteIdentifier?.beginAnew();
        reload = Promise.resolve(core.DeviceManager?.reloadConverters());
      },
    );
  } finally {
    newBeginning = beginAnew(core, log, reload, replacement.concernsDoors).catch((error) =>
      log.reportFault(SUB_MODULE, error),
    );
  }
}

/** Without a reload the old tables have stayed. */
async function beginAnew(
  { AccessGateWay, WorkersMangement }: Core,
  log: ModuleLog,
  reload: Promise<unknown> | undefined,
  concernsDoors: boolean,
): Promise<void> {
  await reload?.catch((error) => log.fault(SUB_MODULE, `Converters reload after import failed: ${error}`));
  // Until now the old controllers could have told it something.
  await AccessGateWay?.init();
  if (reload && concernsDoors) await WorkersMangement?.syncIdentifiers(originOf(log));
}

function originOf({ user }: ModuleLog) {
  return { mode: "MANUAL", user } as const;
}

/** The new beginning would take doors out of an evacuation, and cut off the firmware that a converter is getting. */
function giveWay({ DeviceManager }: Core): void {
  if (isFireMode(DeviceManager)) throw new Refusal(lockedByFire("POST", "/import"));
  for (const converter of DeviceManager?.converter.workList.values() ?? []) {
    const locked = converter.checkLineLock();
    if (locked) throw new Refusal({ key: "IMPORT_DATA_ERROR", details: because(locked) });
  }
}
