import { failure } from "../utils/response.ts";
import type { VantelClient } from "./vantelClient.ts";
import {
  getRandomPacketIdInt,
  type OutgoingDataPack,
  replyTo,
  VantelIncomingPacket,
  VantelOutgoingPacket,
} from "./vantelProtocol.ts";

/** Sends a frame and gives the reply to it. A failure of the line is thrown as the result that it is. */
export async function exchange(
  line: Pick<VantelClient, "write">,
  command: number,
  fields: Omit<OutgoingDataPack, "id">,
  timeout?: number,
): Promise<VantelIncomingPacket> {
  const id = getRandomPacketIdInt();
  const request = new VantelOutgoingPacket(command, { ...fields, id }).getGenericFormat();
  const reply = await line.write(request, true, timeout, replyTo(id));
  if (reply.status !== "OK") throw failure(reply.status, reply.message, reply.payload);
  return new VantelIncomingPacket(reply.payload);
}
