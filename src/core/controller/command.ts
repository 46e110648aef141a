import { attempt, type BasicResponse, failure, ok } from "../../utils/response.ts";
import { lineRequest } from "../lineRequest.ts";
import { CMD_TYPE, type VantelIncomingPacket } from "../vantelProtocol.ts";
import { log } from "./log.ts";
import type { Line } from "./types.ts";

/** A controller's answer stands behind the header of the reply and two bytes of the request that it repeats. */
const ANSWER = 8;

/** What a controller answers when it has carried out a command. */
export const DONE = 0x55;

/** Sends one command to a controller and waits for the reply to it. */
export function sendCommand(
  idOnBus: number,
  header: number,
  opCode: number,
  payload: ArrayLike<number>,
  line: Line,
): Promise<BasicResponse<VantelIncomingPacket>> {
  return attempt(
    async () => {
      const fields = { headerByte: header, opCode, addr: idOnBus, payload };
      return ok("OK", await lineRequest(line, CMD_TYPE.CONTROLLER_CUSTOM, fields));
    },
    (error) => {
      log.fault("SEND_COMMAND", error);
      return failure("UNEXPTED_ERROR", "UNEXPTED_ERROR", error);
    },
  );
}

export function answerOf(reply: VantelIncomingPacket): Uint8Array {
  return reply.hasError ? new Uint8Array() : reply.getDataPacketRaw().subarray(ANSWER);
}
