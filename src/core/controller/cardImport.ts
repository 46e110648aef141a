/*
 * Reads the card cells of a controller block by block, has `takeOverCards` compare them with the
 * tables, and finally refreshes the card counts in the controller's info. The position lives in
 * the fields, so after an interruption `goOn` must be called on the same object to continue.
 */
import { failure, isOk, unwrap } from "../../utils/response.ts";
import { CARDS_BASE_ADDRESS, type CardLayout } from "../cardLayout.ts";
import { readCard } from "./cardCells.ts";
import { CARDS_MAX_READ, CardMemory } from "./cardMemory.ts";
import { countUsedCells } from "./clearing.ts";
import { answerOf } from "./command.ts";
import { type FoundCard, type ReadCells, takeOverCards } from "./importedCards.ts";
import { readMemory, SETTINGS_BLOCK } from "./memory.ts";
import { giveWayToRemovals } from "./removals.ts";
import type { Bus, Controller } from "./types.ts";

/**
 * Tries for one block. A block that fails them all counts as one failure, so three failed blocks
 * in a row mean nine reads.
 */
const MOST_ATTEMPTS = 3;
/** Commands in a row. */
const MOST_FAILURES = 3;

/** Cells that are compared with our tables at once. Interrupted, they are read anew. */
const STRETCH = 16 * CARDS_MAX_READ;

/** Reads the cards of a controller back into our tables. Interrupted, it goes on where it was. */
export class CardImport {
  private found = 0;
  /**
   * The first cell not yet taken over.
   */
  private scanned = 0;
  private capacity = 0;
  /** How many there are up to the last one that ever held a card. */
  private cells: number | undefined;
  private failures = 0;
  /**
   * Handed to `takeOverCards` with every stretch, so it outlasts both stretches and interruptions.
   */
  private readonly placed = new Map<number, FoundCard>();

  async goOn(controller: Controller, bus: Bus, onProgress: (done: number, total: number) => void) {
    const { info, props, services } = controller;
    if (info.flags?.isJoinMode)
      throw refusal(controller, "Join mode is not supported, cards can not be read");
    const memory = new CardMemory(controller, bus);
    this.capacity = memory.layout.capacity;
    // Counted once and kept when the import resumes. With 0 the loop is skipped and only the
    // counts are refreshed.
    this.cells ??= await countUsedCells(controller, memory);
    while (this.scanned < this.cells) {
      onProgress(this.scanned, this.cells);
      const end = Math.min(this.scanned + STRETCH, this.cells);
      const read = await this.read(controller, bus, memory.layout, end);
      await takeOverCards(controller, memory, read, this.placed);
      this.found += read.cards.length;
      // Moved only after the takeover has finished; if anything throws earlier, the whole stretch
      // is read again.
      this.scanned = end;
    }
    const quantity = unwrap(await services.models.ControllerMemory.getIdentifiersQtyByCntrl(props.id));
    Object.assign(info, { identifiersQty: quantity, identifiersQtyInMap: quantity });
  }

  /**
   * Measured against the full capacity, so a finished import can show fewer cells scanned than
   * there are.
   */
  toString(): string {
    return `FOUND: [${this.found}] SCAN: [${this.scanned}/${this.capacity}]`;
  }

  private async read(controller: Controller, bus: Bus, layout: CardLayout, end: number): Promise<ReadCells> {
    const { cellSize } = layout;
    const read: ReadCells = { cards: [], places: new Set() };
    for (let cell = this.scanned; cell < end; cell += CARDS_MAX_READ) {
      giveWayToRemovals(controller);
      // Relative to the base address: with cells of 8 bytes, cell 16 gives 128 and is read at 192
      // + 128 = 320, while `memoryFrom` stays 128.
      const from = cell * cellSize;
      const size = Math.min(CARDS_MAX_READ, end - cell) * cellSize;
      const bytes = await readBytes(controller, bus, CARDS_BASE_ADDRESS + from, size);
      this.failures = bytes ? 0 : this.failures + 1;
      if (this.failures === MOST_FAILURES)
        throw refusal(controller, `read cards memory failed at address [${CARDS_BASE_ADDRESS + from}]`);
      for (let offset = 0; bytes && offset < size; offset += cellSize) {
        const card = readCard(bytes.subarray(offset, offset + cellSize), layout);
        if (card) read.cards.push({ ...card, memoryFrom: from + offset });
        // Empty cells are listed too, but those of a failed block aren't, which tells a cell
        // without a card from one that wasn't read.
        read.places.add(from + offset);
      }
    }
    return read;
  }
}

/** Reads the first bank. Where there are two, both hold the same cards. */
async function readBytes(
  { props }: Controller,
  { header, line }: Bus,
  address: number,
  size: number,
): Promise<Uint8Array | undefined> {
  for (let attempts = 0; attempts < MOST_ATTEMPTS; attempts++) {
    const read = await readMemory(props.idOnBus, header, SETTINGS_BLOCK, 0, address, size, line);
    // An answer that is too short counts as a failed try.
    if (isOk(read) && answerOf(read.data).length >= size) return answerOf(read.data);
  }
  return undefined;
}

function refusal({ props }: Controller, reason: string) {
  return failure("ERROR_INVALID_HANDLE", `Controller S/N [${props.serial}]: ${reason}`);
}
