import { RecurringFailures } from "../../utils/recurringFailures.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import {
  type Controller,
  clearAllResourceThread,
  getCardsCapacity,
  hasRemovals,
  isFullWriteDue,
  maintain,
  REPAIR_TIME_MS,
  type Run,
  smartSyncIdentifiersThread,
  smartSyncScheduleThread,
  syncDeleteIdentifiers,
  syncIdentifiersThread,
} from "../controllerClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import { timeDiff } from "../helpers.ts";
import { setting } from "../settings.ts";
import type { MessageKey } from "../systemLogMessage.ts";
import type { Turn } from "./laps.ts";
import { log } from "./log.ts";

const SUB_MODULE = "CONVERTER_ACTIVE_STATE_HANDLER";

const failures = new RecurringFailures();

interface Writing {
  isDue(controller: Controller, converter: ConvertorClass): boolean;
  run: Run;
  /** Tells that it has ended well. */
  done?: MessageKey;
}

/** What a controller can have to be written, the most pressing first. */
const writings: readonly Writing[] = [
  {
    isDue: (controller) =>
      isIdle(controller) &&
      setting("controller_auto_clear_after_add") === true &&
      controller.clearFlags.isHaveToReset(),
    run: clearAllResourceThread,
    done: "CLEAR_CONTROLLER_OK",
  },
  {
    isDue: ({ resources }) => resources.identifiersActionsList.hasRemovals(),
    run: smartSyncIdentifiersThread,
    done: "SMART_SYNC_IDENTIFIERS_OK",
  },
  { isDue: ({ resources }) => resources.deleteIdentifier.isReady(), run: syncDeleteIdentifiers },
  {
    isDue: (controller) => isIdle(controller) && controller.maintenance !== undefined,
    run: maintain,
  },
  {
    isDue: (controller, converter) => isFullWriteDue(controller) && !isOtherWritten(converter, controller),
    run: syncIdentifiersThread,
  },
  {
    isDue: (controller) => isIdle(controller) && controller.resources.identifiersActionsList.isReady(),
    run: smartSyncIdentifiersThread,
    done: "SMART_SYNC_IDENTIFIERS_OK",
  },
  {
    isDue: (controller) => isIdle(controller) && controller.resources.scheduleSmart.isReady(),
    run: smartSyncScheduleThread,
    done: "SMART_SYNC_SCHEDULE_OK",
  },
];

/**
 * The controllers that have something to be written now: first those with lost cards, then the others that cards are to be
 * taken out of, and last the one that gets all its cards.
 */
export function controllersToWrite(converter: ConvertorClass, last: Controller | undefined): Controller[] {
  const waiting = [...converter.controllersManager.listMap.values()].filter((one) => findDue(converter, one));
  const next = last ? waiting.indexOf(last) + 1 : 0;
  const inTurn = [...waiting.slice(next), ...waiting.slice(0, next)];
  const urgent = [...inTurn.filter((one) => isLosing(converter, one)), ...inTurn.filter(hasRemovals)];
  return [...new Set([...urgent, ...inTurn.filter(isIdle), ...inTurn])];
}

/** Whether a card that somebody has taken away is still in a door of the bus. Nothing else goes before it. */
export function hasLostCards(converter: ConvertorClass): boolean {
  return [...converter.controllersManager.listMap.values()].some((one) => isLosing(converter, one));
}

function isLosing(converter: ConvertorClass, controller: Controller): boolean {
  const isDue = controller.resources.identifiersActionsList.hasLosses();
  const canBegin = isDue && !isResting(controller, smartSyncIdentifiersThread);
  return canBegin && findDue(converter, controller) !== undefined;
}

/** Carries out the most pressing writing of a controller, for as long as the line is lent. */
export async function write(converter: ConvertorClass, controller: Controller, turn: Turn): Promise<void> {
  const due = findDue(converter, controller);
  if (!due) return;
  if (due.run === syncIdentifiersThread) takeTurn(converter, controller);
  const result = await turn.goOn(controller, due.run);
  if (result) settle(controller, due, result);
}

function findDue(converter: ConvertorClass, controller: Controller): Writing | undefined {
  const { props, runs, status } = controller;
  if (status !== "ONLINE" || !props.inSystem || getCardsCapacity(controller) === 0) return undefined;
  // In a fire it stands still.
  if (converter.checkFireLock(controller)) return undefined;
  return (
    writings.find(({ run }) => runs.isUnderWay(run)) ??
    writings.find(({ isDue, run }) => isDue(controller, converter) && !isResting(controller, run))
  );
}

function isResting({ writingFailures }: Controller, run: Run): boolean {
  const failedAt = writingFailures.get(run);
  return failedAt !== undefined && !timeDiff(Date.now(), failedAt, REPAIR_TIME_MS);
}

/** While all cards of a controller are being written, nothing but removals gets in between. */
function isIdle({ fullWrite }: Controller): boolean {
  return fullWrite === undefined;
}

/** One door of a bus at a time gets all its cards: they would all stand half empty. One that can't go on holds up nobody. */
function isOtherWritten(converter: ConvertorClass, controller: Controller): boolean {
  const canGoOn = (one: Controller) =>
    one.status === "ONLINE" && !converter.checkFireLock(one) && !isResting(one, syncIdentifiersThread);
  const others = [...converter.controllersManager.listMap.values()].filter((one) => one !== controller);
  return others.some((one) => one.fullWrite?.hasTurn && canGoOn(one));
}

function takeTurn(converter: ConvertorClass, controller: Controller): void {
  if (isOtherWritten(converter, controller)) return;
  for (const one of converter.controllersManager.listMap.values())
    if (one.fullWrite) one.fullWrite.hasTurn = one === controller;
}

/** What has failed is tried again in a while, and told once. */
function settle(controller: Controller, { done, run }: Writing, result: BasicResponse): void {
  const serial = `controller:[${controller.props.serial}]`;
  if (result.status === "ERROR_NOT_READY") return;
  if (isOk(result)) {
    failures.end(`${serial} ${run.name}`);
    if (done) log.console(SUB_MODULE, done, ` ${serial}`);
    return;
  }
  controller.writingFailures.set(run, Date.now());
  if (failures.isNews(`${serial} ${run.name}`, String(result)))
    log.reportFault(SUB_MODULE, `${serial} ${result}`);
}
