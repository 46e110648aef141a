import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, isOk, ok } from "../../utils/response.ts";
import { ACCESS_TYPE_SOURCE } from "../identifierClass.ts";
import type { MessageKey } from "../systemLogMessage.ts";
import { type CardFate, updateCards } from "./cardUpdate.ts";
import type { CardAction } from "./cardWork.ts";
import { log } from "./log.ts";
import { isRevocation, noCounts, type PendingAction, storeCardActions } from "./pendingCards.ts";
import { reportRemovals } from "./removals.ts";
import { CORE, writeSmartSyncLog, writeSyncLog } from "./syncLog.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SMART_SYNC_INENTIFIERS_THREAD";

const messages: Partial<Record<CardFate, MessageKey>> = {
  deleted: "DELETE_IDENTIFIER_FROM_CONTROLLER_OK",
  undeleted: "DELETE_IDENTIFIER_FROM_CONTROLLER_ERROR",
  unwritten: "WRITE_IDENTIFIER_ERROR",
};

/**
 * Queues changed cards for controllers, by their ids and whatever their state, all or nothing. One that `find` doesn't know
 * has them in its queue when it comes.
 */
export async function invokeSmartSyncIdentifiers(
  models: Models,
  shares: ReadonlyMap<number, readonly CardAction[]>,
  find: (controllerId: number) => Controller | undefined,
): Promise<void> {
  for (const [id, actions] of shares)
    for (const { idClass } of actions.filter(isRevocation)) find(id)?.fullWrite?.passOver(idClass.props.id);
  await models.ControllerAction.changeQueues(() =>
    storeCardActions(models, shares, (id) => find(id)?.resources.identifiersActionsList),
  );
  for (const [id, { length }] of shares) {
    const controller = find(id);
    if (controller && controller.status !== "ONLINE")
      writeSyncLog(controller, "DEFERRED", { identifiers: length }, CORE);
  }
}

/**
 * Carries out the changes of cards that wait. While all cards are being written, or cleared, only those that open nothing
 * any more get in between, and the rest waits for the end of that.
 */
export async function smartSyncIdentifiersThread(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { identifiersActionsList: queue, scheduleSmart } = controller.resources;
  const { counts } = queue;
  const done: PendingAction[] = [];
  let refusal: BasicResponse | undefined;
  const settle = (action: PendingAction, fate: CardFate, result: BasicResponse) => {
    counts[fate]++;
    if (fate === "undeleted") refusal = result;
    if (isOk(result)) done.push(action);
    else if (fate === "homeless") action.lacksCell = true;
    else action.refusedAt = Date.now();
    const key = messages[fate];
    if (key) log.console(SUB_MODULE, key, `  MESSAGE: [${result}]`);
  };

  const busy = controller.startBusy("IDENTIFIERS_WRITE");
  const serial = ` S/N: [${controller.props.serial}]`;
  log.console(SUB_MODULE, "SMART_SYNC_IDENTIFIERS_START_INFO", serial);
  const updated = await attempt(async () => {
    await queue.replaceUnreadable();
    const isOutdated = (action: PendingAction) => queue.isOutdated(action);
    await updateCards(controller, bus, queue.pull(), { isOutdated, settle });
    return ok("Cards are up to date");
  });
  // Some rules count the hours of the zone.
  const { SCHEDULE } = ACCESS_TYPE_SOURCE;
  if (done.some(({ idClass }) => idClass.accessRules.accessTypeSource === SCHEDULE)) scheduleSmart.check();
  const cleared = await attempt(async () => ok("Queue is up to date", await queue.clear(done)));
  controller.endBusy(busy);

  const { written, deleted } = counts;
  if (refusal || deleted > 0) reportRemovals(controller, SUB_MODULE, refusal);
  const result = isOk(updated) ? cleared : updated;
  // Many cards take many runs, and the history tells of all at once.
  if (isOk(result) && queue.isReady()) return result;
  queue.counts = noCounts();
  const failed = counts.unwritten + counts.undeleted + counts.homeless;
  const isNews = writeSmartSyncLog(
    controller,
    { written, deleted, failed },
    isOk(result) ? undefined : result,
  );
  const details = `${serial} WRITTEN: [${written}] DELETED: [${deleted}] FAILED: [${failed}]`;
  const report = `${details} IN MAP: [${controller.info.identifiersQtyInMap}]`;
  // What a hundred doors have taken would fill a page for each change: that stands in their own histories.
  log[isNews && failed > 0 ? "report" : "console"](SUB_MODULE, "SMART_SYNC_IDENTIFIERS_END_INFO", report);
  return result;
}
