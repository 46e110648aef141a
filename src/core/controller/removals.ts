import { RecurringFailures } from "../../utils/recurringFailures.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { timeDiff } from "../helpers.ts";
import { isCardExpired } from "./cardCells.ts";
import { CardMemory } from "./cardMemory.ts";
import { CardSlots, LONGEST_RUN } from "./cardSlots.ts";
import { findLocked } from "./lockedEmployees.ts";
import { log } from "./log.ts";
import { type Bus, type Controller, REPAIR_TIME_MS } from "./types.ts";

/** The cards in a controller whose time is over, or whose owners are under a lock period. */
export class DeleteCardsClass {
  /** The ids of the cards, with the time at which the controller refused to clear them. */
  private readonly cardsForDelete = new Map<number, number | undefined>();

  isReady(): boolean {
    return this.getList().length > 0;
  }

  has(cardId: number): boolean {
    return this.cardsForDelete.has(cardId);
  }

  /** Those that can be cleared now. */
  getList(): number[] {
    const isDue = (refusedAt = 0) => timeDiff(Date.now(), refusedAt, REPAIR_TIME_MS);
    return [...this.cardsForDelete].flatMap(([id, refusedAt]) => (isDue(refusedAt) ? id : []));
  }

  add(cardIds: readonly number[]): void {
    for (const id of cardIds) if (!this.cardsForDelete.has(id)) this.cardsForDelete.set(id, undefined);
  }

  refuse(cardId: number): void {
    this.cardsForDelete.set(cardId, Date.now());
  }

  commit(cardId: number): void {
    this.cardsForDelete.delete(cardId);
  }
}

const refusals = new RecurringFailures();

/** Tells why a controller keeps cards that it shouldn't, once until it has cleared some. Nothing failed without a result. */
export function reportRemovals({ props }: Controller, step: string, failed: BasicResponse | undefined): void {
  const { serial } = props;
  if (!failed) refusals.end(`${serial} ${step}`);
  else if (refusals.isNews(`${serial} ${step}`, String(failed)))
    log.journal(step, "DELETE_IDENTIFIER_FROM_CONTROLLER_ERROR", ` S/N: [${serial}] MESSAGE: [${failed}]`);
}

/** Clears the cards whose access has ended, unless it has begun again since they were found. */
export async function syncDeleteIdentifiers(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { fullWrite, resources, services } = controller;
  const { deleteIdentifier } = resources;
  const ids = deleteIdentifier.getList().slice(0, LONGEST_RUN);
  const busy = controller.startBusy("IDENTIFIERS_WRITE", ids.length);
  let refusal: BasicResponse | undefined;
  const result = await attempt(async () => {
    const rows = await services.models.Identifier.table.byId(ids, ["employeeId", "validTo"]);
    const valid = [...rows.values()].filter((card) => !isCardExpired(card));
    const isLocked = await findLocked(services, valid);
    const slots = await CardSlots.read(controller, new CardMemory(controller, bus), ids);
    const isOver = (id: number) => {
      const card = rows.get(id);
      return !card || isCardExpired(card) || isLocked(card);
    };
    const settled = new Set(ids);
    const out = ids.filter(isOver);
    for (const [index, id] of out.entries()) {
      fullWrite?.passOver(id);
      const cleared = await slots.clear(id);
      controller.updateBusy(busy, index + 1);
      if (isOk(cleared)) continue;
      log.console("RECONCILIATION", "DELETE_IDENTIFIER_FROM_CONTROLLER_ERROR", `  MESSAGE: [${cleared}]`);
      refusal = cleared;
      deleteIdentifier.refuse(id);
      settled.delete(id);
    }
    await slots.forget(out.filter((id) => settled.has(id)));
    for (const id of settled) deleteIdentifier.commit(id);
    reportRemovals(controller, "RECONCILIATION", refusal);
    return ok("Cards without access are cleared");
  });
  controller.endBusy(busy);
  return result;
}

/** Whether a run that goes on has the card among those that it is going to write. */
export function isAboutToWrite({ fullWrite, resources }: Controller, cardId: number): boolean {
  return fullWrite?.isAboutToWrite(cardId) || resources.identifiersActionsList.isAboutToWrite(cardId);
}

/** Whether what our tables tell of a card in a controller may be over soon: the card is to be taken out, or all are written. */
export function isInQuestion(controller: Controller, cardId: number): boolean {
  const { invokeIdentifiersFlag, maintenance, pendingIdentifiersSync, resources } = controller;
  const isRewritten = invokeIdentifiersFlag || pendingIdentifiersSync || maintenance !== undefined;
  return isRewritten || resources.deleteIdentifier.has(cardId) || isAboutToWrite(controller, cardId);
}

/** Whether cards wait to be taken out of a controller. */
export function hasRemovals({ resources }: Controller): boolean {
  return resources.deleteIdentifier.isReady() || resources.identifiersActionsList.hasRemovals();
}

/** Whatever else a controller is busy with asks this between two cells. What is thrown interrupts it. */
export function giveWayToRemovals(controller: Controller): void {
  if (hasRemovals(controller)) throw failure("ERROR_NOT_READY", "Cards have to be taken out first");
}
