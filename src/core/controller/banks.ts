import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { type IncomingDataPack, VantelIncomingPacket } from "../vantelProtocol.ts";
import { answerOf } from "./command.ts";
import { readMemory, SETTINGS_BLOCK, writeMemory } from "./memory.ts";
import type { Bus, Controller } from "./types.ts";

/** How often something is sent in all that is refused, or that the converter gets no answer to. */
const MOST_REFUSALS = 6;
const MOST_LOSSES = 3;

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
  async read(address: number, size: number): Promise<BasicResponse<Uint8Array[]>> {
    const stretches: Uint8Array[] = [];
    for (const bank of this.numbers) {
      const read = await insist(this.controller, () => this.readBank(bank, address, size));
      if (!isOk(read)) return read as BasicResponse<never>;
      stretches.push(read.data);
    }
    return ok("Read done successfully.", stretches);
  }

  /** A failure in one bank doesn't keep the bytes from the other. */
  async write(address: number, bytes: Uint8Array): Promise<BasicResponse<undefined>> {
    const { header, line } = this.bus;
    const results: BasicResponse[] = [];
    for (const bank of this.numbers) {
      const write = () =>
        writeMemory(this.controller.props.idOnBus, header, SETTINGS_BLOCK, bank, address, bytes, line);
      results.push(await insist(this.controller, write));
    }
    const refusal = results.find((result) => !isOk(result));
    return (refusal as BasicResponse<never> | undefined) ?? ok("Write done successfully.");
  }

  private async readBank(bank: number, address: number, size: number): Promise<BasicResponse<Uint8Array>> {
    const { header, line } = this.bus;
    const { idOnBus } = this.controller.props;
    const read = await readMemory(idOnBus, header, SETTINGS_BLOCK, bank, address, size, line);
    if (!isOk(read)) return read as BasicResponse<never>;
    const bytes = answerOf(read.data);
    return bytes.length < size ? failure("ERROR_BAD_LENGTH", "Read too few bytes") : ok(read.message, bytes);
  }
}

/** Repeats an exchange with a controller until it succeeds. Only a refusal is answered as a failure. */
export async function insist<T>(
  controller: Controller,
  exchange: () => Promise<BasicResponse<T>>,
): Promise<BasicResponse<T>> {
  for (let tries = 1; ; tries++) {
    const result = await exchange();
    if (isOk(result)) return result;
    const isRefused = isRefusal(result);
    // The line itself has waited for long, and more than once.
    const isSilent = result.status === "ERROR_TIMEOUT" || tries >= MOST_LOSSES;
    if (!isRefused && isSilent) unlessSilent(controller, result);
    if (isRefused && tries >= MOST_REFUSALS) return result;
  }
}

/** Whether the controller says no, or the converter in its place: it can take exception to the bytes of a single cell. */
export function isRefusal({ data, status }: BasicResponse): boolean {
  const packet = data instanceof VantelIncomingPacket ? data.getDataPacket() : (data as IncomingDataPack);
  const code = packet?.error?.code;
  return code === undefined
    ? status === "ERROR_INVALID_HANDLE"
    : code !== "" && code !== "UNKNOWN_CONTROLLER";
}

/** Leaves a controller that doesn't answer alone for a while, and ends the run. */
export function unlessSilent<T>(controller: Controller, result: BasicResponse<T>): BasicResponse<T> {
  if (isOk(result)) return result;
  // After the loss of its line it is off the bus, and goes on as soon as it is back.
  if (controller.status === "ONLINE") controller.setRepairState(result.status, result.message);
  throw failure("ERROR_NOT_READY", `The controller doesn't answer. ${result.message}`);
}
