import { groupBy } from "../../utils/groupBy.ts";
import { cardLayoutOf } from "../cardLayout.ts";
import type { PreparedEvent } from "./journalStore.ts";
import type { Controller } from "./types.ts";

/**
 * Journals have the low bytes of a card's number. The rest of a longer one is known from its place in the controller, or from
 * the only card that ends so: it can have been taken out of the door since.
 */
export async function withWholeNumbers(
  controller: Controller,
  events: readonly PreparedEvent[],
): Promise<PreparedEvent[]> {
  const { journalBytes } = cardLayoutOf(controller.info);
  const endOf = (number: string) => number.slice(-2 * journalBytes);
  const inCells = await numbersInCells(controller, events);
  const inOwnCell = ({ cardOffset, code }: PreparedEvent) => {
    const number = inCells.get(cardOffset ?? -1);
    // By now another card can be there.
    return code && number?.endsWith(endOf(code)) ? number : undefined;
  };

  const moved = events.filter((event) => event.cardOffset !== undefined && !inOwnCell(event));
  const ends = new Set(moved.flatMap(({ code }) => (code ? endOf(code) : [])));
  const alike = groupBy(await controller.services.models.Identifier.numbersEndingWith([...ends]), endOf);
  const onlyOne = ({ cardOffset, code }: PreparedEvent) => {
    const numbers = cardOffset !== undefined && code ? alike.get(endOf(code)) : undefined;
    return numbers?.length === 1 ? numbers[0] : undefined;
  };
  return events.map((event) => ({ ...event, code: inOwnCell(event) ?? onlyOne(event) ?? event.code }));
}

/** By the places of their cells. */
async function numbersInCells(
  { props, services }: Controller,
  events: readonly PreparedEvent[],
): Promise<Map<number, string | undefined>> {
  const { ControllerMemory, Identifier } = services.models;
  const memoryFrom = [...new Set(events.flatMap(({ cardOffset = [] }) => cardOffset))];
  const slots = await ControllerMemory.table.findAll({ controllerId: props.id, memoryFrom });
  const ids = slots.map(({ identifierId }) => identifierId);
  const cards = await Identifier.table.byId(ids, ["number"]);
  return new Map(slots.map((slot) => [slot.memoryFrom, cards.get(slot.identifierId)?.number]));
}
