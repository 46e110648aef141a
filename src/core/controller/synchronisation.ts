/**
 * What keeps the memory of the controllers and our tables in step. None of it is built yet: the runs send
 * nothing, leave flags and queues as they are and say so, and the stores never have anything to do.
 */
import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import type { SyncOrigin } from "./cardWork.ts";
import { log } from "./log.ts";
import type { Bus, Controller, ZoneDescription } from "./types.ts";

type Run = (controller: Controller, bus: Bus) => Promise<BasicResponse>;

const notReady = async () => failure("ERROR_NOT_READY", "The synchronisation is not ready");

/** Writes all time zones, or those that wait in `resources.scheduleSmart`. */
export const syncShceduleThread: Run = notReady;
export const smartSyncScheduleThread: Run = notReady;

/** Writes all cards, those that wait in `resources.identifiersActionsList`, or those whose lock periods ended. */
export const syncIdentifiersThread: Run = notReady;
export const smartSyncIdentifiersThread: Run = notReady;
export const rewriteIdentifiersThread: Run = notReady;

/** Clears the cells of the cards in `resources.deleteIdentifier`. */
export const syncDeleteIdentifiers: Run = notReady;

/** Clears all cards and zones of a controller that has just been added. */
export const clearAllResourceThread: Run = notReady;

/** Clears cards and journal on an operator's request. */
export const clearMemoryKeepSettings: Run = notReady;

export interface ImportOptions {
  cards?: boolean;
  events?: boolean;
}

/** Reads cards and journal back into our tables. */
export const importAllData: (controller: Controller, bus: Bus, options: ImportOptions) => ReturnType<Run> =
  notReady;

/** Asks for a write of all cards: of the given ones, or of those that were given last. */
export const invokeSyncIdentifiers: (
  controller: Controller,
  batch?: unknown[],
  origin?: SyncOrigin,
) => ReturnType<Run> = notReady;

/** Asks for a write of time zones that have changed. */
export function invokeSmartSyncSchedule(
  { resources }: Controller,
  holder?: { periods?: unknown },
): BasicResponse<undefined> {
  resources.scheduleSmart.push(holder?.periods);
  return ok("Invoke sync schedule flag set.");
}

/** Asks for a clear of all cards and zones. Until it can be carried out it is only remembered. */
export async function invokeClearAllresources({ props, services }: Controller): Promise<void> {
  const stored = await services.models.Controller.switchClearFlag(props.id, { clearMemory: true });
  if (!isOk(stored)) log.console("INVOKE_CLEAR_ALL_RESOURCES", "CLEAR_FLAG_WARN", ` ${stored}`);
}

/** A card that waits to be written, with the row of its identifier. */
export interface PendingAction {
  id: number;
  identifierId: number;
  accessType: string;
  statusFlags: string;
  identifierProps?: object;
}

export class IdentifiersSmartSyncStorageClass {
  constructor(
    readonly controller: Controller,
    readonly actions: readonly PendingAction[] = [],
  ) {}

  isReady(): boolean {
    return false;
  }
}

export class ScheduleSmartSyncStorageClass {
  private readonly batch: ZoneDescription[] = [];

  push(periods: unknown): void {
    if (Array.isArray(periods)) this.batch.push(...periods);
  }

  isReady(): boolean {
    return false;
  }
}

export class RewriteIdentifiersStorageClass {
  constructor(readonly controller: Controller) {}

  isReady(): boolean {
    return false;
  }
}

export class DeleteCardsClass {
  constructor(readonly controller: Controller) {}

  isReady(): boolean {
    return false;
  }

  /** Looks for cards whose access has ended. */
  async triggerReconciliation(): Promise<void> {}
}

/** What a controller waits for, beside the flags on the controller itself. */
export interface Resources {
  readonly identifiersActionsList: IdentifiersSmartSyncStorageClass;
  readonly scheduleSmart: ScheduleSmartSyncStorageClass;
  readonly deleteIdentifier: DeleteCardsClass;
  readonly rewriteIdentifiers: RewriteIdentifiersStorageClass;
}

export class ClearFlagsClass {
  constructor(readonly stored?: { clearMemory: boolean }) {}

  isHaveToReset(): boolean {
    return false;
  }
}
