import type { ControllerMemoryRow } from "../../models/controllerMemory.ts";
import { RowState } from "../../models/database/removal.ts";
import type { KnownNumber } from "../../models/identifier.ts";
import { isOk, unwrap } from "../../utils/response.ts";
import { IdentifierClass } from "../identifierClass.ts";
import { IdentifierModeFlags } from "../vantelTypes.ts";
import type { CardInCell } from "./cardCells.ts";
import type { CardMemory } from "./cardMemory.ts";
import { type CardAction, removalOf } from "./cardWork.ts";
import { invokeSmartSyncIdentifiers } from "./changedCards.ts";
import type { Controller } from "./types.ts";

/** A card, and where its cell begins, in bytes from the first. */
export interface FoundCard extends CardInCell {
  memoryFrom: number;
}

/** Some cells of a controller. */
export interface ReadCells {
  cards: FoundCard[];
  /** Where each of them begins, whether there is a card in it or not. */
  places: Set<number>;
}

/**
 * Tells our tables which card is in which of these cells, and adds those that nobody knows. `placed` holds the cards that
 * were found before, in these cells and others.
 */
export async function takeOverCards(
  controller: Controller,
  memory: CardMemory,
  { cards, places }: ReadCells,
  placed: Map<number, FoundCard>,
): Promise<void> {
  // None of them could be read.
  if (places.size === 0) return;
  const { id: controllerId } = controller.props;
  const { cellSize } = memory.layout;
  const { connection, ControllerMemory } = controller.services.models;
  const inPlaces = { controllerId, memoryFrom: [...places] };
  const rows = new Map((await ControllerMemory.table.findAll(inPlaces)).map((row) => [row.memoryFrom, row]));
  const candidatesOf = await lookUp(controller, cards, rows);
  const slots: Parameters<typeof ControllerMemory.addSlots>[0][number][] = [];
  const actions: CardAction[] = [];
  for (const card of cards) {
    const { access, accessTypeSource, activePeriodMask, longNumber, memoryFrom } = card;
    // The numbers of two cards can end alike.
    const isFree = ({ id }: KnownNumber) => (placed.get(id)?.longNumber ?? longNumber) === longNumber;
    const owner = candidatesOf(card).find(isFree) ?? (await create(controller, [card]))[0];
    if (!owner) continue;
    const first = placed.get(owner.id);
    // Nobody would take the card out of a second cell: its row names one.
    if (first && first.memoryFrom !== memoryFrom)
      if (isOk(await memory.clear(memoryFrom, cellSize))) continue;
    placed.set(owner.id, card);
    // A card that isn't valid yet stands there without access. Its row tells what it is to have.
    const row = rows.get(memoryFrom);
    const written = access === 0 && row?.identifierId === owner.id ? row : undefined;
    slots.push({
      identifierId: owner.id,
      controllerId,
      memoryFrom,
      memoryTo: memoryFrom + cellSize - 1,
      updateTime: written?.updateTime ?? Date.now(),
      configIdentifier: written?.configIdentifier || { accessTypeSource, activePeriodMask },
    });
    actions.push(...mend(owner, card));
    await learnMode(controller, owner, card);
  }
  await connection.transaction(async () => {
    await ControllerMemory.table.delete(inPlaces);
    unwrap(await ControllerMemory.addSlots(slots));
  });
  const { models } = controller.services;
  if (actions.length > 0)
    await invokeSmartSyncIdentifiers(models, new Map([[controllerId, actions]]), () => controller);
}

/** Finds the known cards that each one can be, the likeliest first. Those that can be none are added. */
async function lookUp(
  controller: Controller,
  cards: readonly FoundCard[],
  rows: ReadonlyMap<number, ControllerMemoryRow>,
): Promise<(card: FoundCard) => KnownNumber[]> {
  const { Identifier } = controller.services.models;
  const numbersOf = ({ longNumber, number, shortNumber }: FoundCard) => [longNumber, number, shortNumber];
  const known = unwrap(await Identifier.findByNumbers([...new Set(cards.flatMap(numbersOf))]));
  const ids = Array.from(rows.values(), ({ identifierId }) => identifierId);
  const noted = await Identifier.table.byId(ids, ["number", "modeType", "active"]);
  const candidatesOf = (card: FoundCard) => {
    const own = noted.get(rows.get(card.memoryFrom)?.identifierId ?? 0);
    const isSame = own?.number.toUpperCase().endsWith(card.shortNumber);
    const all = [isSame ? own : undefined, ...numbersOf(card).map((number) => known.get(number))];
    return all.filter((one) => one !== undefined);
  };
  const unknown = cards.filter((card) => candidatesOf(card).length === 0);
  for (const card of await create(controller, unknown)) known.set(card.number, card);
  return candidatesOf;
}

async function create({ services }: Controller, cards: readonly FoundCard[]): Promise<KnownNumber[]> {
  const { BLOCKING, FUNCTIONAL } = IdentifierModeFlags;
  const fields = cards.map(({ active, longNumber, modeType }) => ({
    number: longNumber,
    active,
    isFunctional: modeType === FUNCTIONAL,
    isBlocking: modeType === BLOCKING,
  }));
  return fields.length === 0 ? [] : unwrap(await services.models.Identifier.createAllByProps(fields));
}

/** A card that was removed or switched off must not go on opening the door. */
function mend({ active, ...card }: KnownNumber, found: FoundCard): CardAction[] {
  if (active === RowState.REMOVED) return [{ idClass: removalOf(card.id) }];
  if (active !== RowState.OFF || found.access === 0) return [];
  const { accessTypeSource, activePeriodMask } = found;
  return [{ idClass: new IdentifierClass({ ...card, active }, { accessTypeSource, activePeriodMask }) }];
}

/** Some cells have no mode, and those without access lack the bit of blocking cards. */
async function learnMode(
  { services }: Controller,
  { id, modeType: stored }: KnownNumber,
  { access, modeType }: FoundCard,
): Promise<void> {
  if (modeType === undefined || access === 0 || stored === modeType) return;
  unwrap(await services.models.Identifier.updateImportedInfo(id, { modeType }));
}
