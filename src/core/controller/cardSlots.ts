import type { CardRule, ControllerMemoryRow } from "../../models/controllerMemory.ts";
import { groupBy } from "../../utils/groupBy.ts";
import { type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import { BLANK, type CardMemory } from "./cardMemory.ts";
import type { Card } from "./cardWork.ts";
import type { Controller } from "./types.ts";

type Slot = Pick<ControllerMemoryRow, "memoryFrom" | "memoryTo">;

/** Cards to be given their cells at once. */
export const BLOCK = 100;

/** So many changed cards at most are taken out or written in one run. Then the next door has its turn. */
export const LONGEST_RUN = 5;

/**
 * Which of some cards sits in which cell of a controller, by our tables: the memory itself isn't read. A row is there
 * before its card is written, and goes after the cell was cleared: a card in a door without a row could never be taken
 * away. What the database refuses is thrown.
 */
export class CardSlots {
  /** The cells of each card. Older versions may have left one in two places. */
  private readonly slots = new Map<number, Slot[]>();
  /** The cells of all cards, once somebody needs a free one. */
  private taken: Set<number> | undefined;
  private lowestFree = 0;

  private constructor(
    private readonly controller: Controller,
    private readonly memory: CardMemory,
  ) {}

  /** A door can hold thousands of others. */
  static async read(
    controller: Controller,
    memory: CardMemory,
    cardIds: readonly number[],
  ): Promise<CardSlots> {
    const { props, services } = controller;
    const slots = new CardSlots(controller, memory);
    const rows = await services.models.ControllerMemory.table.findAll(
      { controllerId: props.id, identifierId: [...cardIds] },
      { columns: ["identifierId", "memoryFrom", "memoryTo"] },
    );
    for (const { identifierId, ...slot } of rows) slots.put(identifierId, slot);
    return slots;
  }

  has({ props }: Card): boolean {
    return this.slots.has(props.id);
  }

  /** Gives cards a cell, the lowest free one unless they have theirs. Those that it answers with find no room. */
  async reserve(cards: readonly Card[]): Promise<Card[]> {
    const { props, services } = this.controller;
    const { ControllerMemory } = services.models;
    const newcomers = cards.filter((card) => !this.has(card));
    const known = cards.filter((card) => this.has(card));
    const free = await this.findFree(newcomers.length);
    const added = free.flatMap((slot, index) => {
      const card = newcomers[index];
      if (!card) return [];
      this.put(card.props.id, slot);
      return { ...slot, identifierId: card.props.id, controllerId: props.id, configIdentifier: ruleOf(card) };
    });
    if (added.length > 0) unwrap(await ControllerMemory.addSlots(added));
    this.count(added.length);
    for (const alike of groupBy(known, (card) => JSON.stringify(ruleOf(card))).values()) {
      const ids = alike.map((card) => card.props.id);
      const [rule] = alike.map(ruleOf);
      if (rule) unwrap(await ControllerMemory.updateRule(props.id, ids, rule));
    }
    return newcomers.slice(added.length);
  }

  /** Writes a card into its cell. */
  async write(card: Card): Promise<BasicResponse> {
    if (!this.has(card)) return failure("ERROR_NOT_FOUND", "The controller has no free cell");
    const cell = this.memory.layout.write(card.record);
    return this.fill(card.props.id, ({ memoryFrom, memoryTo }) => {
      // What is left of a longer slot would count as another card.
      const bytes = new Uint8Array(memoryTo + 1 - memoryFrom).fill(BLANK);
      bytes.set(cell);
      return this.memory.write(memoryFrom, bytes);
    });
  }

  /** Takes a card out. One that isn't there is out already. Its row stands until it is forgotten. */
  clear(cardId: number): Promise<BasicResponse> {
    return this.fill(cardId, ({ memoryFrom, memoryTo }) =>
      this.memory.clear(memoryFrom, memoryTo + 1 - memoryFrom),
    );
  }

  /** Gives the cells of cards that are out to others. All doors share one writer of the tables, so they go together. */
  async forget(cardIds: readonly number[]): Promise<void> {
    const held = cardIds.filter((id) => this.slots.has(id));
    if (held.length === 0) return;
    const { props, resources, services } = this.controller;
    unwrap(await services.models.ControllerMemory.deleteIdentArrByCntr(props.id, held));
    for (const id of held) {
      for (const cell of (this.slots.get(id) ?? []).flatMap((slot) => this.cellsOf(slot))) {
        this.taken?.delete(cell);
        this.lowestFree = Math.min(this.lowestFree, cell);
      }
      this.slots.delete(id);
    }
    this.count(-held.length);
    resources.identifiersActionsList.offerRoom();
  }

  private async fill(cardId: number, change: (slot: Slot) => Promise<BasicResponse>): Promise<BasicResponse> {
    for (const slot of this.slots.get(cardId) ?? []) {
      const changed = await change(slot);
      if (!isOk(changed)) return changed;
    }
    return ok("Write done successfully.");
  }

  private put(cardId: number | null, slot: Slot): void {
    if (cardId !== null) this.slots.set(cardId, [...(this.slots.get(cardId) ?? []), slot]);
    for (const cell of this.cellsOf(slot)) this.taken?.add(cell);
  }

  /** Finds so many cells, or fewer if the memory is full. */
  private async findFree(count: number): Promise<Slot[]> {
    const free: Slot[] = [];
    if (count === 0) return free;
    this.taken ??= await this.readTaken();
    const { capacity, cellSize } = this.memory.layout;
    for (; free.length < count && this.lowestFree < capacity; this.lowestFree++) {
      const memoryFrom = this.lowestFree * cellSize;
      if (!this.taken.has(this.lowestFree)) free.push({ memoryFrom, memoryTo: memoryFrom + cellSize - 1 });
    }
    return free;
  }

  private async readTaken(): Promise<Set<number>> {
    const { props, services } = this.controller;
    const occupied = unwrap(await services.models.ControllerMemory.findOccupied(props.id));
    return new Set(occupied.flatMap(([memoryFrom, memoryTo]) => this.cellsOf({ memoryFrom, memoryTo })));
  }

  /** The scans of the bus count them in the tables. */
  private count(change: number): void {
    const { info } = this.controller;
    info.identifiersQtyInMap = Math.max((info.identifiersQtyInMap ?? 0) + change, 0);
  }

  private cellsOf({ memoryFrom, memoryTo }: Slot): number[] {
    const { cellSize } = this.memory.layout;
    const cells: number[] = [];
    for (let cell = Math.floor(memoryFrom / cellSize); cell * cellSize <= memoryTo; cell++) cells.push(cell);
    return cells;
  }
}

function ruleOf({ accessRules }: Card): CardRule {
  const { accessTypeSource, activePeriodMask } = accessRules as CardRule;
  return { accessTypeSource, activePeriodMask: activePeriodMask ?? null };
}
