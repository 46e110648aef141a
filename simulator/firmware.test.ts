import { once } from "node:events";
import { connect } from "node:net";
import type { Duplex } from "node:stream";
import { SerialPort } from "serialport";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { packRequest, toRequestOrder } from "../src/core/protocol/packing.ts";
import { VantelIncomingPacket } from "../src/core/vantelProtocol.ts";
import { keepAwake } from "../src/utils/keepAwake.ts";
import { Firmware } from "./firmware/firmware.ts";
import { type Site, type SiteOptions, startSite } from "./index.ts";

const BLOCK = 128;

let site: Site;
let line: Duplex;

beforeEach(() => start());

afterEach(async () => {
  line.destroy();
  await site.stop();
});

async function start(options?: SiteOptions): Promise<void> {
  site = await startSite(options);
  line = connect(site.port, "127.0.0.1");
  await once(line, "connect");
}

async function ask(request: Uint8Array): Promise<Buffer> {
  line.write(request);
  const [answer] = await once(line, "data");
  return answer;
}

function frame(command: number, operation: number, address: number, payload: Uint8Array): Buffer {
  const body = Buffer.of(0, payload.length + 6, 0xa5, 7, operation, address, ...payload);
  body[0] = 0x100 - (body.reduce((sum, byte) => sum + byte, 0) & 0xff);
  const fill = Buffer.alloc((4 - (body.length % 4)) % 4, command === 0x1d ? 0x20 : 0);
  return Buffer.of(command, ...packRequest(Buffer.concat([toRequestOrder(body), fill])), 0x0d);
}

const blockOf = (file: Buffer, at: number) =>
  Buffer.concat([file.subarray(at, at + BLOCK), Buffer.alloc(BLOCK)]).subarray(0, BLOCK);

test("a converter on the network takes a file block by block, and starts anew with it", async () => {
  const file = site.rom(1000);
  const load = async (number: number, payload: Uint8Array) => {
    const answer = new VantelIncomingPacket(await ask(frame(0x1d, number & 0xff, number >> 8, payload)));
    expect(answer.dataPacketRaw[3]).toBe(7);
    return Buffer.from(answer.dataPacketRaw).readUInt16LE(5);
  };
  let wanted = await load(0, Buffer.alloc(2));
  while (wanted <= 8) wanted = await load(wanted, file.subarray((wanted - 1) * BLOCK, wanted * BLOCK));
  expect(await load(8, file.subarray(0, BLOCK))).toBe(9);
  line.write("\xc8\r", "latin1");
  line.write(frame(0x1d, 0xff, 0xff, Buffer.alloc(2)));
  await once(line.resume(), "close");
  expect(site.complaints.splice(0)).toEqual(["a request to the loader: c80d"]);
  expect(site.firmware.received.equals(file)).toBe(true);
  await once(site.firmware, "start");
  line = connect(site.port, "127.0.0.1");
  expect(String(await ask(Buffer.of(0x69, 0x0d)))).toContain("Version 3.0.76");
  site.fault("refused");
  expect(String(await ask(frame(0x1d, 0, 0, Buffer.alloc(2))))).toBe("LOADER ERROR\r");
});

test("a serial converter has to be knocked up, and gets its blocks without a frame", async () => {
  await site.stop();
  await start({ model: "K480-Vantel" });
  const port = keepAwake(new SerialPort({ path: await site.openSerial(), baudRate: 230_400 }));
  await once(port, "open");
  line.destroy();
  line = port;
  const file = site.rom(1000);
  const knock = Buffer.from("PROG\xc0\r", "latin1");
  line.write(knock);
  line.write(knock);
  let request = String(await ask(knock));
  line.write(knock);
  for (const number of [0, 1, 2, 3, 4, 5, 6, 7]) {
    expect(request).toBe(`ASK80 00${number}`);
    const escaped = blockOf(file, number * BLOCK)
      .toString("hex")
      .replace(/../g, (byte) => ({ c0: "dbdc", db: "dbdd" })[byte] ?? byte);
    request = String(await ask(Buffer.from(`${escaped}c0`, "hex")));
  }
  expect(request).toBe("ASK80 999");
  line.write(Buffer.concat([Buffer.alloc(BLOCK), Buffer.of(0xc0)]));
  await once(site.firmware, "start");
  expect(site.firmware.received.equals(file)).toBe(true);
  expect([site.firmware.version, site.complaints]).toEqual(["3.0.76", []]);
});

test("a controller asks for its file over the bus, and can refuse it", async () => {
  const door = site.controller(2);
  const file = door.rom(1000);
  const order = async (...tail: number[]) => {
    const payload = Buffer.of(door.serial & 0xff, door.serial >> 8, ...tail);
    return new VantelIncomingPacket(await ask(frame(0x1f, 0xfe, 0, payload))).dataPacketRaw.subarray(8);
  };
  const say = (word: string) => order(...Buffer.from(word));
  expect(await say("PROG")).toHaveLength(0);
  expect(String(Buffer.from(await say("PROG")))).toBe("BOOT");
  expect((await say("NEXT"))[0]).toBe(2);
  expect([...(await order(2, 0, 0, 0, 0, 0x61))]).toEqual([0x80]);
  let request = await say("NEXT");
  while (request[0] === 1) {
    const address = Buffer.from(request).readUIntLE(1, 3);
    request = await order(...request, ...blockOf(file.subarray(24), address));
  }
  expect([...request]).toEqual([0xff, 0]);
  expect(door.firmware.received.equals(file.subarray(24))).toBe(true);
  expect(await say("PROG")).toHaveLength(0);
  await once(door.firmware, "start");
  expect(door.firmware.version).toBe("3.8");
  expect(door.events().at(-1)?.raw).toMatch(/^14/);

  await say("PROG");
  site.fault("refused");
  expect([...(await say("NEXT"))]).toEqual([0xff, 5]);
  expect([door.firmware.version, site.complaints]).toEqual(["3.8", []]);
});

test("a loader that waits in vain gives up after 10 s, and the old firmware runs again", () => {
  vi.useFakeTimers();
  const complaints: string[] = [];
  const firmware = new Firmware("K480V2", "2.0", (what) => complaints.push(what));
  firmware.load();
  vi.advanceTimersByTime(9000);
  firmware.take(Buffer.from("K480IPV2 3.0\0"));
  vi.advanceTimersByTime(9999);
  expect(firmware.state).toBe("loading");
  vi.advanceTimersByTime(1);
  expect(firmware.state).toBe("starting");
  vi.advanceTimersByTime(2000);
  expect([firmware.state, firmware.version]).toEqual(["running", "2.0"]);
  firmware.finish();
  expect([firmware.version, complaints]).toEqual(["2.0", [expect.stringContaining("K480IPV2")]]);
  vi.useRealTimers();
});
