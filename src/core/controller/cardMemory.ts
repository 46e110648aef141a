import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { CARDS_BASE_ADDRESS, type CardLayout, cardLayoutOf } from "../cardLayout.ts";
import { Banks, insist } from "./banks.ts";
import { readLastIdentifierPointer } from "./registers.ts";
import type { Bus, Controller, ControllerInfo } from "./types.ts";

/** Card cells that one command clears, and that one reads. */
const CARDS_MAX_WRITE = 4;
export const CARDS_MAX_READ = 6;

/** A cleared cell consists of it. */
export const BLANK = 0x55;

/** What the pointer is in a memory that was never written, or was written to its very end. */
const POINTERS_TO_NOTHING = [0x0000, 0xffff];

/** How many cards fit into a controller; 0 as long as its memory isn't known. */
export function getCardsCapacity({ info }: { info: ControllerInfo }): number {
  return cardLayoutOf(info).capacity;
}

/** The card cells of a controller. Offsets count from the first one. Silence is thrown, as `Banks` has it. */
export class CardMemory {
  readonly layout: CardLayout;
  private readonly banks: Banks;

  constructor(
    private readonly controller: Controller,
    private readonly bus: Bus,
  ) {
    this.banks = new Banks(controller, bus);
    this.layout = cardLayoutOf(controller.info);
  }

  /** The same cells of each bank. */
  read(offset: number, size: number): Promise<BasicResponse<Uint8Array[]>> {
    return this.banks.read(CARDS_BASE_ADDRESS + offset, size);
  }

  write(offset: number, bytes: Uint8Array): Promise<BasicResponse> {
    return this.banks.write(CARDS_BASE_ADDRESS + offset, bytes);
  }

  /** Clears so many bytes. Behind the end of the memory there is nothing to clear. */
  async clear(offset: number, size: number): Promise<BasicResponse> {
    const { capacity, cellSize } = this.layout;
    const bytes = Math.min(size, capacity * cellSize - offset);
    return bytes > 0 ? this.write(offset, new Uint8Array(bytes).fill(BLANK)) : ok("There is no such cell");
  }

  /** How many cells there are up to the last one that ever held a card: the controller's pointer never falls. */
  async countCells(): Promise<number> {
    const { capacity, cellSize } = this.layout;
    const { header, line } = this.bus;
    const read = await insist(this.controller, () =>
      readLastIdentifierPointer(this.controller.props.idOnBus, header, line),
    );
    if (!isOk(read) || POINTERS_TO_NOTHING.includes(read.data)) return capacity;
    const cells = Math.ceil((read.data - CARDS_BASE_ADDRESS) / cellSize);
    return Math.min(Math.max(cells, 0), capacity);
  }
}

/** Clears the first cells of a controller. Interrupted, it goes on where it was. */
export class Clearing {
  /** The stretches that the controller has refused to clear, in bytes. */
  readonly refused: { from: number; to: number }[] = [];
  private done = 0;
  /** Up to there they are cleared one by one: a single one can be the reason why a command was refused. */
  private endOfDoubt = 0;

  constructor(
    private readonly cells: number,
    private readonly onProgress: (cells: number) => void = () => {},
    private readonly isSpared: (cell: number) => boolean = () => false,
  ) {}

  /** Before each command the caller can interrupt it, by throwing. */
  async goOn(memory: CardMemory, giveWay = () => {}): Promise<BasicResponse<undefined>> {
    const { cellSize } = memory.layout;
    while (this.done < this.cells) {
      const cells = this.countNext();
      if (cells === 0) {
        this.done++;
        continue;
      }
      giveWay();
      const from = this.done * cellSize;
      const cleared = await memory.clear(from, cells * cellSize);
      if (!isOk(cleared) && cells > 1) {
        this.endOfDoubt = this.done + cells;
        continue;
      }
      if (isOk(cleared)) this.onProgress(cells);
      else this.refused.push({ from, to: from + cells * cellSize });
      this.done += cells;
    }
    return this.refused.length === 0
      ? ok("CLEAR_CONTROLLER_IDS_PROC_DONE_OK")
      : failure("ERROR", "CLEAR_CONTROLLER_IDS_PROC_DONE_ERROR");
  }

  /** How many cells the next command clears. */
  private countNext(): number {
    const most = this.done < this.endOfDoubt ? 1 : CARDS_MAX_WRITE;
    let count = 0;
    while (count < most && this.done + count < this.cells && !this.isSpared(this.done + count)) count++;
    return count;
  }
}
