import { type BasicResponse, failure, isOk } from "../../utils/response.ts";
import { isCardExpired } from "./cardCells.ts";
import { isWritable } from "./cardChoice.ts";
import { CardMemory } from "./cardMemory.ts";
import { BLOCK, CardSlots } from "./cardSlots.ts";
import type { Card } from "./cardWork.ts";
import { findLocked } from "./lockedEmployees.ts";
import { isRemoval, isRevocation } from "./pendingCards.ts";
import type { Bus, Controller } from "./types.ts";

/** What became of a card. What the controller has refused is "unwritten" or "undeleted"; "homeless" has no free cell. */
export type CardFate = "written" | "unwritten" | "deleted" | "undeleted" | "homeless";

interface Progress<Entry> {
  /** Asked before each card: whether something newer has come for it. */
  isOutdated(entry: Entry): boolean;
  /** Asked before each card that is written: whether others can't wait any longer. */
  mustStop(): boolean;
  settle(entry: Entry, fate: CardFate, result: BasicResponse): void;
}

/**
 * Takes cards out of a controller, and then writes others, first those that open nothing: into their cells, or the newest
 * into the first free one.
 */
export async function updateCards<Entry extends { idClass: Card }>(
  controller: Controller,
  bus: Bus,
  entries: readonly Entry[],
  { isOutdated, mustStop, settle }: Progress<Entry>,
): Promise<void> {
  const cardIds = entries.map(({ idClass }) => idClass.props.id);
  const slots = await CardSlots.read(controller, new CardMemory(controller, bus), cardIds);
  const isLocked = await findLocked(
    controller.services,
    entries.map(({ idClass }) => idClass.props),
  );
  const isOut = ({ idClass }: Entry) =>
    isRemoval({ idClass }) ||
    // Written while the memory is cleared it could stand there for ever: that forgets all cells in the end.
    controller.maintenance !== undefined ||
    isCardExpired(idClass.props) ||
    isLocked(idClass.props) ||
    !isWritable(controller, idClass);
  const out = new Set(entries.filter(isOut));
  for (const entry of out) {
    if (isOutdated(entry)) continue;
    const cleared = await slots.clear(entry.idClass.props.id);
    settle(entry, isOk(cleared) ? "deleted" : "undeleted", cleared);
  }

  const wanted = entries.filter((entry) => !out.has(entry));
  const known = wanted.filter(({ idClass }) => slots.has(idClass));
  const newcomers = wanted.filter(({ idClass }) => !slots.has(idClass)).reverse();
  const inTurn = [...known, ...newcomers];
  const order = [...inTurn.filter(isRevocation), ...inTurn.filter((entry) => !isRevocation(entry))];
  for (let start = 0; start < order.length; start += BLOCK) {
    const block = order.slice(start, start + BLOCK);
    const homeless = new Set(await slots.reserve(block.map(({ idClass }) => idClass)));
    for (const entry of block) {
      if (mustStop()) return;
      if (isOutdated(entry)) continue;
      if (homeless.has(entry.idClass)) {
        settle(entry, "homeless", failure("ERROR_NOT_FOUND", "The controller has no free cell"));
        continue;
      }
      const written = await slots.write(entry.idClass.renewed());
      settle(entry, isOk(written) ? "written" : "unwritten", written);
    }
  }
}
