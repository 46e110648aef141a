import type { ControllerMemoryRow } from "../../models/controllerMemory.ts";
import { groupBy } from "../../utils/groupBy.ts";
import { isOk, unwrap } from "../../utils/response.ts";
import type { CardLayout } from "../cardLayout.ts";
import { isEmptyCardCell } from "./cardCells.ts";
import { CARDS_MAX_READ, type CardMemory } from "./cardMemory.ts";
import type { Card } from "./cardWork.ts";
import type { Controller } from "./types.ts";

/** Looks through the first cells of a controller. Interrupted, it goes on where it was. */
export class CardSurvey {
  /** The code in each cell that isn't empty; none in one that can't be read. */
  readonly used = new Map<number, string | undefined>();
  private done = 0;

  constructor(readonly cells: number) {}

  /** Before each command the caller can interrupt it, by throwing. */
  async goOn(memory: CardMemory, giveWay: () => void): Promise<void> {
    const { layout } = memory;
    const { cellSize } = layout;
    while (this.done < this.cells) {
      giveWay();
      const count = Math.min(CARDS_MAX_READ, this.cells - this.done);
      const read = await memory.read(this.done * cellSize, count * cellSize);
      for (let index = 0; index < count; index++) {
        const inBanks = isOk(read)
          ? read.data.map((bank) => bank.subarray(index * cellSize, (index + 1) * cellSize))
          : [];
        const [first] = inBanks;
        if (!first) this.used.set(this.done + index, undefined);
        else if (!inBanks.every(isEmptyCardCell)) this.used.set(this.done + index, codeIn(first, layout));
      }
      this.done += count;
    }
  }
}

/** Where the cards are that stay in a controller, and what our tables say of its other cells. */
export interface Places {
  staying: ReadonlySet<number>;
  /** Rows that go once their cells are cleared. */
  outdated: readonly Slot[];
}

export type Slot = Pick<ControllerMemoryRow, "id" | "identifierId" | "memoryFrom" | "memoryTo">;

/** Finds the cells that hold cards of a list already, and sees to it that our tables have them there. */
export async function keepPlaces(
  { props, services }: Controller,
  { layout }: CardMemory,
  cards: readonly Card[],
  { used }: CardSurvey,
): Promise<Places> {
  const { connection, ControllerMemory } = services.models;
  const { cellSize } = layout;
  const controllerId = props.id;
  const columns = ["identifierId", "memoryFrom", "memoryTo"] as const;
  const slots: Slot[] = await ControllerMemory.table.findAll({ controllerId }, { columns });
  const noted = new Map(slots.map(({ identifierId, memoryFrom }) => [memoryFrom / cellSize, identifierId]));
  const wanted = groupBy(cards, (card) => codeIn(layout.write(card.record), layout));
  const staying = new Map<number, number>();
  for (const [cell, code = ""] of used) {
    // In cells of four bytes the long numbers of two cards can look the same.
    const alike = wanted.get(code) ?? [];
    const card = alike.find(({ props }) => props.id === noted.get(cell)) ?? alike[0];
    if (!card) continue;
    staying.set(cell, card.props.id);
    alike.splice(alike.indexOf(card), 1);
  }

  const missing = new Map(staying);
  const inTheWay: number[] = [];
  const outdated: Slot[] = [];
  for (const slot of slots) {
    const [first, last] = [slot.memoryFrom / cellSize, Math.floor(slot.memoryTo / cellSize)];
    if (first === last && staying.get(first) === slot.identifierId) missing.delete(first);
    else if (staying.has(first) || staying.has(last)) inTheWay.push(slot.id);
    else outdated.push(slot);
  }
  const added = Array.from(missing, ([cell, identifierId]) => {
    const memoryFrom = cell * cellSize;
    return { identifierId, controllerId, memoryFrom, memoryTo: memoryFrom + cellSize - 1 };
  });
  await connection.transaction(async () => {
    if (inTheWay.length > 0) await ControllerMemory.table.delete({ id: inTheWay });
    if (added.length > 0) unwrap(await ControllerMemory.addSlots(added));
  });
  return { staying: new Set(staying.keys()), outdated };
}

/** As much of a card's code as a cell holds. */
function codeIn(cell: Uint8Array, layout: CardLayout): string {
  return Buffer.from(layout.read(cell).code).toString("hex");
}
