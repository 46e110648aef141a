import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { isCardExpired } from "./cardCells.ts";
import { isWritable } from "./cardChoice.ts";
import { CardMemory } from "./cardMemory.ts";
import { CardSlots } from "./cardSlots.ts";
import type { Card } from "./cardWork.ts";
import { findLocked } from "./lockedEmployees.ts";
import { isRemoval } from "./pendingCards.ts";
import type { Bus, Controller } from "./types.ts";

/** What became of a card. What the controller has refused is "unwritten" or "undeleted"; "homeless" has no free cell. */
export type CardFate = "written" | "unwritten" | "deleted" | "undeleted" | "homeless";

interface Progress<Entry> {
  /** Asked before each card: whether something newer has come for it. */
  isOutdated(entry: Entry): boolean;
  settle(entry: Entry, fate: CardFate, result: BasicResponse): void;
}

/** Takes cards out of a controller, and then writes the others, each into its cell or into the first free one. */
export async function updateCards<Entry extends { idClass: Card }>(
  controller: Controller,
  bus: Bus,
  entries: readonly Entry[],
  { isOutdated, settle }: Progress<Entry>,
): Promise<void> {
  const cardIds = entries.map(({ idClass }) => idClass.props.id);
  const slots = await CardSlots.read(controller, new CardMemory(controller, bus), cardIds);
  const staying = entries.filter((entry) => !isRemoval(entry));
  const isLocked = await findLocked(
    controller.services,
    staying.map(({ idClass }) => idClass.props),
  );
  const isOut = ({ idClass }: Entry) =>
    isRemoval({ idClass }) ||
    // Written while the memory is cleared it could stand there for ever: that forgets all cells in the end.
    controller.maintenance !== undefined ||
    isCardExpired(idClass.props) ||
    isLocked(idClass.props) ||
    !isWritable(controller, idClass);
  const out = new Set(entries.filter(isOut));
  const cleared: Entry[] = [];
  for (const entry of out) {
    if (isOutdated(entry)) continue;
    const result = await slots.clear(entry.idClass.props.id);
    if (isOk(result)) cleared.push(entry);
    else settle(entry, "undeleted", result);
  }
  // One with a row still counts as held: until that is gone, its removal has to wait in the queue.
  await slots.forget(cleared.map(({ idClass }) => idClass.props.id));
  for (const entry of cleared) settle(entry, "deleted", ok("The card is out"));

  const wanted = entries.filter((entry) => !out.has(entry));
  const homeless = new Set(await slots.reserve(wanted.map(({ idClass }) => idClass)));
  for (const entry of wanted) {
    if (isOutdated(entry)) continue;
    if (homeless.has(entry.idClass)) {
      settle(entry, "homeless", failure("ERROR_NOT_FOUND", "The controller has no free cell"));
      continue;
    }
    const written = await slots.write(entry.idClass.renewed());
    settle(entry, isOk(written) ? "written" : "unwritten", written);
  }
}
