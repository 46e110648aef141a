import type { SYNC_LOG_ACTION } from "../../models/controllerSyncLog.ts";
import { isOk } from "../../utils/response.ts";
import type { SyncOrigin } from "./cardWork.ts";
import { log } from "./log.ts";
import type { Controller } from "./types.ts";

/** The origin of what the server does by itself. */
export const CORE: SyncOrigin = { mode: "AUTO", user: "core" };

/** Adds a row to the history of a controller. Nobody waits for it, and nothing fails with it. */
export function writeSyncLog(
  { identifiersSyncOrigin, props, services }: Controller,
  action: keyof typeof SYNC_LOG_ACTION,
  details: object | null,
  origin: SyncOrigin = identifiersSyncOrigin,
): void {
  const { id: controllerId, name: controllerName, serial: controllerSerial } = props;
  const row = { controllerId, controllerSerial, controllerName, ...origin, action, details };
  const write = async () => {
    const added = await services.models.ControllerSyncLog.add(row);
    if (!isOk(added)) log.fault("SYNC_LOG", `[SYNC_LOG] ${controllerSerial} ${action} ${added}`);
  };
  log.watch("SYNC_LOG", write());
}

/** What became of a writing of changed cards. */
interface Counts {
  written: number;
  deleted: number;
  failed: number;
}

/** A condition that lasts gives one row, however often it is met. Answers whether this is news. */
export function writeSmartSyncLog(
  controller: Controller,
  { written = 0, deleted = 0, failed = 0 }: Partial<Counts>,
  error?: { message: string },
): boolean {
  const problem = error?.message ?? (failed > 0 ? `FAILED:${failed}` : null);
  if (problem !== null && problem === controller.smartSyncLogLastError) return false;
  controller.smartSyncLogLastError = problem;
  const details = { written, deleted, failed, ...(error && { error: error.message }) };
  writeSyncLog(controller, problem === null ? "SMART" : "SMART_ERROR", details, CORE);
  return true;
}

/** How far each stage of a write of all cards has got. */
export function syncLogDetails({ process }: Controller, error?: { message: string }): object {
  const { map } = process.syncIdentifiers;
  const stages = map.map(({ name, status, progress, total, error }) => [
    name,
    { status, progress, total, error: error?.message ?? null },
  ]);
  return { ...Object.fromEntries(stages), ...(error && { error: error.message }) };
}
