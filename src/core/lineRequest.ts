import { failure } from "../utils/response.ts";
import type { VantelClient } from "./vantelClient.ts";
import {
  getRandomPacketIdInt,
  type OutgoingDataPack,
  replyTo,
  VantelIncomingPacket,
  VantelOutgoingPacket,
} from "./vantelProtocol.ts";

type Writer = Pick<VantelClient, "props" | "write">;

/** The id of the last request, by what the line leads to: all runs on it share that. */
const lastIds = new WeakMap<VantelClient["props"], number>();

/** Ids of one line come round after 255 requests: a late reply must not pass for the one that is awaited. */
export function nextId({ props }: Pick<Writer, "props">): number {
  const id = ((lastIds.get(props) ?? getRandomPacketIdInt()) + 1) % 255;
  lastIds.set(props, id);
  return id;
}

/** Sends a frame and gives the reply to it. A failure of the line is thrown as the result that it is. */
export async function lineRequest(
  line: Writer,
  command: number,
  fields: Omit<OutgoingDataPack, "id">,
  timeout?: number,
): Promise<VantelIncomingPacket> {
  const id = nextId(line);
  const request = new VantelOutgoingPacket(command, { ...fields, id }).getGenericFormat();
  const reply = await line.write(request, true, timeout, replyTo(id));
  if (reply.status !== "OK") throw failure(reply.status, reply.message, reply.payload);
  return new VantelIncomingPacket(reply.payload);
}
