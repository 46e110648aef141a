import { type BasicResponse, failure, ok, unwrap } from "../../utils/response.ts";
import { getCardsCapacity } from "./cardMemory.ts";
import type { MakeCardList, SyncOrigin } from "./cardWork.ts";
import { newStages } from "./fullWriteStages.ts";
import { log } from "./log.ts";
import { CORE, writeSyncLog } from "./syncLog.ts";
import type { Controller } from "./types.ts";

const SUB_MODULE = "INVOKE_SYNC_IDENTIFIERS";

/**
 * Asks for a write of all cards, with a list that is made when it begins. A controller that isn't online gets it as soon
 * as it is. Without arguments an earlier request is made again.
 */
export function invokeSyncIdentifiers(
  controller: Controller,
  makeCardList?: MakeCardList,
  origin?: SyncOrigin,
): BasicResponse<undefined> {
  const { process, props, status } = controller;
  const serial = `  S/N: [${props.serial}]`;
  const isBusy = controller.invokeIdentifiersFlag;
  if (status === "ONLINE" && isBusy) {
    // One that has begun can have the list of the door's former zone, or what another device held.
    if (controller.fullWrite) controller.pendingIdentifiersSync = true;
    log.report(SUB_MODULE, "INVOKE_SYNC_IDENTIFIER_ALREADY_SET", serial);
    writeSyncLog(controller, "BUSY", null, origin);
    return failure("ERROR_BUSY", "Invoke sync identifiers flag already set.");
  }

  controller.makeCardList = makeCardList ?? controller.makeCardList;
  controller.identifiersSyncOrigin = origin ?? controller.identifiersSyncOrigin;
  log.watch(SUB_MODULE, remember(controller));
  if (status !== "ONLINE") {
    controller.pendingIdentifiersSync = true;
    writeSyncLog(controller, "DEFERRED", { status });
    const details = ` STATUS: [ ${status}]${serial}`;
    log.report(SUB_MODULE, "INVOKE_SYNC_IDENTIFIER_INFO", details);
    return failure("ERROR_NOT_READY", details);
  }
  controller.invokeIdentifiersFlag = true;
  controller.pendingIdentifiersSync = false;
  const { syncIdentifiers } = process;
  // Without stages a door that waits for its turn wouldn't count, and the others would pass for all.
  if (!syncIdentifiers.map.length && getCardsCapacity(controller) > 0)
    syncIdentifiers.map = Object.values(newStages());
  for (const stage of syncIdentifiers.map) stage.reset();
  syncIdentifiers.status = "IDLE";
  return ok("Invoke sync Identifiers flag set.");
}

/**
 * Devices can change places while they are polled. Until they tell who they are, each is given the cards of another door. So
 * one that is found elsewhere gets all of its own anew.
 */
export async function writeAfterMove(controller: Controller, idOnBus: number): Promise<void> {
  const { props, services } = controller;
  const { Controller: doors, RequestedCardWrite } = services.models;
  const [isInZone] = unwrap(await RequestedCardWrite.askInZones(CORE, [props.id]));
  // Not before: by this address the next process knows whether it has moved.
  await doors.table.update({ idOnBus }, { id: props.id }, { silent: true });
  if (isInZone) invokeSyncIdentifiers(controller, undefined, CORE);
}

async function remember({ identifiersSyncOrigin, props, services }: Controller): Promise<void> {
  unwrap(await services.models.RequestedCardWrite.ask(props.id, identifiersSyncOrigin));
}

/** Forgets it, unless it has been asked for again meanwhile. */
export async function forgetRequest({ pendingIdentifiersSync, props, services }: Controller): Promise<void> {
  if (!pendingIdentifiersSync) unwrap(await services.models.RequestedCardWrite.end(props.id));
}
