/*
 * Measures a read over the simulator's serial line, and then the building and parsing of such
 * packets without any line. The last reply of the first part is the input of the second, so the
 * reads have to come first. By then the line and the site are closed and can't disturb the timing.
 */
import { startSite } from "../simulator/index.ts";
import { build } from "../src/core/vantelClient.ts";
import {
  CMD_TYPE,
  HEADER_BYTE,
  OP,
  replyTo,
  VantelIncomingPacket,
  VantelOutgoingPacket,
} from "../src/core/vantelProtocol.ts";
import { type Figure, median } from "./figure.ts";

const READS = 200;
const CODEC_ROUNDS = 20_000;

/** Reads 96 bytes of a controller's memory over a serial line, and prepares and reads such exchanges. */
export default async function (): Promise<Figure[]> {
  const site = await startSite();
  const line = build({ type: "SERIAL", address: await site.openSerial(), port: 230_400 });
  if (!line) throw new Error("There is no serial line");
  await line.start();

  const times: number[] = [];
  let reply: Uint8Array = new Uint8Array();
  for (let id = 0; id < READS; id++) {
    const startedAt = performance.now();
    // The request and the expected reply are made from the same id, which ties each answer to its
    // own read.
    const { payload } = await line.write(request(id), true, undefined, replyTo(id));
    times.push(performance.now() - startedAt);
    if (!(payload instanceof Uint8Array)) throw new Error("A read got no reply");
    reply = payload;
  }
  await line.close();
  await site.stop();

  const startedAt = performance.now();
  for (let round = 0; round < CODEC_ROUNDS; round++) {
    // The mask keeps ids within 0 to 127: round 127 gives 127, and round 128 starts again at 0.
    request(round & 0x7f);
    if (new VantelIncomingPacket(reply).hasError) throw new Error("A reply can't be read");
  }
  // This is a mean over all rounds, as one round is too short to time. The limit of 0.05 ms allows
  // 1,000 ms for the 20,000.
  const codecTime = (performance.now() - startedAt) / CODEC_ROUNDS;
  return [
    { name: "a read of 96 bytes over a serial line", value: median(times), limit: 10, unit: "ms" },
    { name: "building its request and reading its reply", value: codecTime, limit: 0.05, unit: "ms" },
  ];
}

function request(id: number): Uint8Array {
  const payload = [0, 0xa0, 96, 0, 0xc0];
  const pack = { headerByte: HEADER_BYTE, id, opCode: OP.READ, addr: 2, payload };
  return new VantelOutgoingPacket(CMD_TYPE.CONTROLLER_CUSTOM, pack).getGenericFormat();
}
