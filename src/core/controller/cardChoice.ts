import { isCardExpired } from "./cardCells.ts";
import { getCardsCapacity } from "./cardMemory.ts";
import type { Card } from "./cardWork.ts";
import { findLocked } from "./lockedEmployees.ts";
import { log } from "./log.ts";
import { isRemoval } from "./pendingCards.ts";
import type { Controller } from "./types.ts";

const SUB_MODULE = "SYNC_IDENTIFIERS_THREAD";

/** The cards of a zone that get a cell, and how many were left out for different reasons. */
export interface Choice {
  cards: readonly Card[];
  expired: number;
  overhead: number;
}

/** Leaves out the cards that must not open the door, and those that find no room. */
export async function chooseCards(controller: Controller, list: readonly Card[]): Promise<Choice> {
  const isLocked = await findLocked(
    controller.services,
    list.map(({ props }) => props),
  );
  const allowed = list.filter((idClass) => !isRemoval({ idClass }) && !isLocked(idClass.props));
  const valid = allowed.filter(({ props }) => !isCardExpired(props));
  const writable = valid.filter((card) => isWritable(controller, card));
  const cards = writable.slice(0, getCardsCapacity(controller));
  const choice = {
    cards,
    expired: allowed.length - valid.length,
    overhead: writable.length - cards.length,
  };
  const serial = ` S/N: [${controller.props.serial}]`;
  if (choice.expired > 0)
    log.console(SUB_MODULE, "SYNC_IDENTIFIERS_THREAD_SKIPPED", `${serial} QTY: [${choice.expired}]`);
  if (choice.overhead > 0)
    log.fault(SUB_MODULE, `${serial} CARDS: [${writable.length}] CAPACITY: [${cards.length}]`);
  return choice;
}

/** Old databases have numbers that no card can have. Whoever looks after the doors is told of each. */
export function isWritable({ props: door }: Controller, { props }: Card): boolean {
  if (props.number.bytes) return true;
  const details = ` S/N: [${door.serial}] NUMBER: [${props.number.string}]`;
  log.report(SUB_MODULE, "WRITE_IDENTIFIER_ERROR", details);
  return false;
}
