import type { CardRule, ControllerMemoryRow } from "../../models/controllerMemory.ts";
import { groupBy } from "../../utils/groupBy.ts";
import { type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import { BLANK, type CardMemory } from "./cardMemory.ts";
import type { Card } from "./cardWork.ts";
import type { Controller } from "./types.ts";

type Slot = Pick<ControllerMemoryRow, "memoryFrom" | "memoryTo">;

/** Cards to be given their cells at once. */
export const BLOCK = 100;

/**
 * Which card sits in which cell of a controller, by our tables: the memory itself isn't read. A row is there before its
 * card is written, and goes after the cell was cleared: a card in a door without a row could never be taken away.
 * What the database refuses is thrown.
 */
export class CardSlots {
  /** By card. Older versions may have left one in two places. */
  private readonly slots = new Map<number, Slot[]>();
  private readonly taken = new Set<number>();
  private lowestFree = 0;

  private constructor(
    private readonly controller: Controller,
    private readonly memory: CardMemory,
  ) {}

  static async read(controller: Controller, memory: CardMemory): Promise<CardSlots> {
    const { props, services } = controller;
    const slots = new CardSlots(controller, memory);
    const rows = unwrap(await services.models.ControllerMemory.getIdentifierByCntrlId(props.id));
    for (const { identifierId, ...slot } of rows) slots.put(identifierId, slot);
    slots.count();
    return slots;
  }

  has({ props }: Card): boolean {
    return this.slots.has(props.id);
  }

  get cardIds(): number[] {
    return [...this.slots.keys()];
  }

  /** How many cells there are up to the last card. */
  get end(): number {
    let end = 0;
    for (const cell of this.taken) end = Math.max(end, cell + 1);
    return end;
  }

  /** Gives cards a cell, the lowest free one unless they have theirs. Those that it answers with find no room. */
  async reserve(cards: readonly Card[]): Promise<Card[]> {
    const { props, services } = this.controller;
    const { ControllerMemory } = services.models;
    const newcomers = cards.filter((card) => !this.has(card));
    const known = cards.filter((card) => this.has(card));
    const added = newcomers.flatMap((card) => {
      const slot = this.findFree();
      if (!slot) return [];
      this.put(card.props.id, slot);
      return { ...slot, identifierId: card.props.id, controllerId: props.id, configIdentifier: ruleOf(card) };
    });
    this.count();
    if (added.length > 0) unwrap(await ControllerMemory.addSlots(added));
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
    const { flags } = this.controller.info;
    const record = card.getRaw(flags?.isWeigandMode, flags?.isDoubleMode);
    return this.fill(card.props.id, ({ memoryFrom, memoryTo }) => {
      // What is left of a longer slot would count as another card.
      const bytes = new Uint8Array(memoryTo + 1 - memoryFrom).fill(BLANK);
      bytes.set(record);
      return this.memory.write(memoryFrom, bytes);
    });
  }

  /** Takes a card out. One that isn't there is out already. */
  async clear(cardId: number): Promise<BasicResponse> {
    const slots = this.slots.get(cardId) ?? [];
    const cleared = await this.fill(cardId, ({ memoryFrom, memoryTo }) =>
      this.memory.clear(memoryFrom, memoryTo + 1 - memoryFrom),
    );
    if (!isOk(cleared) || slots.length === 0) return cleared;
    const { props, services } = this.controller;
    unwrap(await services.models.ControllerMemory.deleteIdentArrByCntr(props.id, [cardId]));
    this.slots.delete(cardId);
    for (const cell of slots.flatMap((slot) => this.cellsOf(slot))) {
      this.taken.delete(cell);
      this.lowestFree = Math.min(this.lowestFree, cell);
    }
    this.count();
    this.controller.resources.identifiersActionsList.offerRoom();
    return cleared;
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
    for (const cell of this.cellsOf(slot)) this.taken.add(cell);
  }

  private findFree(): Slot | undefined {
    while (this.taken.has(this.lowestFree)) this.lowestFree++;
    if (this.lowestFree >= this.memory.capacity) return undefined;
    const memoryFrom = this.lowestFree * this.memory.cellSize;
    return { memoryFrom, memoryTo: memoryFrom + this.memory.cellSize - 1 };
  }

  private cellsOf({ memoryFrom, memoryTo }: Slot): number[] {
    const { cellSize } = this.memory;
    const cells: number[] = [];
    for (let cell = Math.floor(memoryFrom / cellSize); cell * cellSize <= memoryTo; cell++) cells.push(cell);
    return cells;
  }

  private count(): void {
    this.controller.info.identifiersQtyInMap = this.slots.size;
  }
}

function ruleOf({ accessRules }: Card): CardRule {
  const { accessTypeSource, activePeriodMask } = accessRules as CardRule;
  return { accessTypeSource, activePeriodMask: activePeriodMask ?? null };
}
