import { type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import { answerOf } from "./command.ts";
import { readMemory, SETTINGS_BLOCK, writeMemory } from "./memory.ts";
import type { Bus, Controller } from "./types.ts";

const MOST_ATTEMPTS = 6;

/**
 * The zones and cards of a controller, in all banks that hold them. Only a refusal is answered as a failure. A controller
 * that is silent is left alone for a while, and what was thrown ends the run: the next one begins where this has stopped.
 */
export class Banks {
  private readonly numbers: number[];

  constructor(
    private readonly controller: Controller,
    private readonly bus: Bus,
  ) {
    const { flags } = controller.info;
    if (!flags) throw failure("ERROR_NOT_READY", "Controller does not have flags info.");
    this.numbers = flags.hasTwoBanks ? [0, 1] : [0];
  }

  /** The same stretch of each bank. */
  async read(address: number, size: number): Promise<Uint8Array[]> {
    const { header, line } = this.bus;
    const stretches: Uint8Array[] = [];
    for (const bank of this.numbers) {
      const { idOnBus } = this.controller.props;
      const read = await readMemory(idOnBus, header, SETTINGS_BLOCK, bank, address, size, line);
      stretches.push(answerOf(unwrap(unlessSilent(this.controller, read))));
    }
    return stretches;
  }

  /** A failure in one bank doesn't keep the bytes from the other. */
  async write(address: number, bytes: Uint8Array): Promise<BasicResponse<undefined>> {
    const refusals: (BasicResponse<never> | undefined)[] = [];
    for (const bank of this.numbers) refusals.push(await this.insist(bank, address, bytes));
    return refusals.find((refusal) => refusal) ?? ok("Write done successfully.");
  }

  /** Answers only with a refusal. */
  private async insist(
    bank: number,
    address: number,
    bytes: Uint8Array,
  ): Promise<BasicResponse<never> | undefined> {
    const { header, line } = this.bus;
    for (let attempts = 1; ; attempts++) {
      const { idOnBus } = this.controller.props;
      const written = await writeMemory(idOnBus, header, SETTINGS_BLOCK, bank, address, bytes, line);
      if (isOk(written)) return undefined;
      if (written.status !== "ERROR_INVALID_HANDLE") unlessSilent(this.controller, written);
      if (attempts === MOST_ATTEMPTS) return written as BasicResponse<never>;
    }
  }
}

/** Leaves a controller that doesn't answer alone for a while, and ends the run. */
export function unlessSilent<T>(controller: Controller, result: BasicResponse<T>): BasicResponse<T> {
  if (isOk(result)) return result;
  // After the loss of its line it is off the bus, and goes on as soon as it is back.
  if (controller.status === "ONLINE") controller.setRepairState(result.status, result.message);
  throw failure("ERROR_NOT_READY", `The controller doesn't answer. ${result.message}`);
}
