import "../../test/support/dataDirectory.ts";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type Site, startSite } from "../../simulator/index.ts";
import * as trace from "../utils/protocolTrace.ts";
import { build, type LineProps, type VantelClient } from "./vantelClient.ts";
import {
  CMD_TYPE,
  getRandomPacketIdInt,
  HEADER_BYTE,
  OP,
  parseControllersList,
  parseConverterFullInfo,
  replyTo,
  VantelIncomingPacket,
  VantelOutgoingPacket,
} from "./vantelProtocol.ts";

const KEY = "KEY1";
const CONVERTER = "D6";

let site: Site;
let line: VantelClient;
/** Takes the converters that dial in. */
let server: Server;

beforeEach(async () => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  site = await startSite();
  server = createServer();
});

afterEach(async () => {
  await line.close();
  server.close();
  expect(site.complaints).toEqual([]);
  await site.stop();
  vi.restoreAllMocks();
});

function buildLine(props: LineProps, socket?: Socket): VantelClient {
  const client = build(props, socket);
  if (!client) throw new Error(`No line of type ${props.type}`);
  return client;
}

const lines: Record<string, () => Promise<VantelClient>> = {
  TCP: async () => buildLine({ type: "TCP", address: "127.0.0.1", port: site.port }),
  SERIAL: async () => buildLine({ type: "SERIAL", address: await site.openSerial(), port: 230_400 }),
  PROXY: async () => buildLine({ type: "PROXY", address: "127.0.0.1", port: await site.openProxy(KEY) }),
  SERVER: async () => {
    server.listen(0, "127.0.0.1");
    await once(server, "listening");
    const accepted = once(server, "connection");
    await site.dial("127.0.0.1", (server.address() as AddressInfo).port);
    const [socket] = (await accepted) as [Socket];
    return buildLine({ type: "SERVER" }, socket);
  },
};

async function ask(cmd: number, opCode: number, addr: number, payload: number[], timeout = 5000) {
  const id = getRandomPacketIdInt();
  const request = new VantelOutgoingPacket(cmd, { headerByte: HEADER_BYTE, id, opCode, addr, payload });
  const { payload: reply } = await line.write(request.getGenericFormat(), true, timeout, replyTo(id));
  return new VantelIncomingPacket(reply instanceof Uint8Array ? reply : null);
}

/** Reads from the card area of a controller. */
async function readCards(controller: number, size: number, timeout?: number): Promise<number[]> {
  const { dataPacket } = await ask(
    CMD_TYPE.CONTROLLER_CUSTOM,
    OP.READ,
    controller,
    [0, 0xa0, size, 0, 0xc0],
    timeout,
  );
  if (dataPacket.error) throw new Error(dataPacket.error.desc);
  return [...dataPacket.payload.subarray(2)];
}

describe.each(Object.keys(lines))("over a line of type %s", (type) => {
  it("a converter and its controllers are read and written, and the trace tells how", async () => {
    const { fileName } = trace.start();
    line = (await lines[type]?.()) as VantelClient;
    expect(await line.start(CONVERTER, KEY)).toMatchObject({ status: "OK" });
    expect(line).toMatchObject({ connState: "CONNECTED", isStarted: true });

    const banner = await line.write(new VantelOutgoingPacket(CMD_TYPE.GET_FULL_INFO).getGenericFormat());
    expect(parseConverterFullInfo(banner.payload as Uint8Array).data).toEqual({
      type: "K480-WEB",
      serial: "00214",
      firmwareVersion: "3.0.75",
      mode: "Advanced",
    });
    const list = await ask(CMD_TYPE.CONVERTER_CUSTOM, 0, 0, [0, 0]);
    expect(parseControllersList(list.dataPacketRaw).data).toEqual([2, 3, 4, 5]);
    const passport = await ask(CMD_TYPE.CONVERTER_CUSTOM, 0, 2, [0, 0]);
    expect(Buffer.from(passport.dataPacketRaw.subarray(6)).toString("hex")).toBe(
      "4a122507030700000000000024100000",
    );
    const data = Array.from({ length: 96 }, (_, index) => (index * 37) & 0xff);
    const written = await ask(CMD_TYPE.CONTROLLER_CUSTOM, OP.WRITE, 2, [
      0,
      0xa0,
      data.length,
      0,
      0xc0,
      ...data,
    ]);
    expect(written.dataPacketRaw[8]).toBe(0x55);
    expect(await readCards(2, 96)).toEqual(data);

    trace.stop();
    const readTrace = () => readFileSync(String(trace.resolveFile(fileName)), "utf8");
    await vi.waitUntil(() => readTrace().includes("# STOP"));
    expect(readTrace()).toMatch(/<- 1F .* op=0x03\(WRITE\) addr=2 data=\[00 A0 55\] \(\+\d+ мс\)/);
    expect(readTrace()).not.toMatch(/KEY1|4B 45 59 31/);
  });
});

describe("a line that had trouble", () => {
  beforeEach(async () => {
    line = (await lines.TCP?.()) as VantelClient;
    await line.start();
    site.controller(2).memory(0xa0, 0).set([1, 2, 3, 4], 0xc0);
  });

  it("gives each request its own reply after a late one", async () => {
    site.fault("late", { ms: 60 });
    await expect(readCards(2, 4, 20)).rejects.toThrow("Error parse incoming generic packet");
    expect(await readCards(2, 2)).toEqual([1, 2]);
    expect(await readCards(2, 4)).toEqual([1, 2, 3, 4]);
  });

  it("puts a reply in two pieces together", async () => {
    site.fault("split", { ms: 5 });
    expect(await readCards(2, 4)).toEqual([1, 2, 3, 4]);
  });

  it("opens again after it was cut", async () => {
    site.fault("drop");
    await expect(readCards(2, 4)).rejects.toThrow();
    expect(line).toMatchObject({ connState: "DISCONNECTED", isStarted: false });
    expect(await line.start()).toMatchObject({ status: "OK" });
    expect(await readCards(2, 4)).toEqual([1, 2, 3, 4]);
  });
});

describe("a line", () => {
  beforeEach(() => {
    vi.spyOn(console, "log").mockImplementation(() => {});
  });

  it("is made for every kind that carries frames", async () => {
    const serial: LineProps = { type: "SERIAL", address: "/dev/ttyNone", port: 230_400 };
    expect(build(serial)?.props).toEqual({ ...serial, speed: 230_400 });
    expect(serial.speed).toBe(230_400);
    expect(build({ type: "UDP" })).toBeUndefined();
    expect(console.log).not.toHaveBeenCalled();
    expect(build({ type: "RADIO" as "TCP" })).toBeUndefined();
    expect(console.log).toHaveBeenCalledExactlyOnceWith(
      "%s",
      expect.stringContaining("Creating VantelClient. Unknown type: RADIO"),
    );
  });

  it("for a converter that hasn't dialled in yet can't be opened", async () => {
    const waiting = buildLine({ type: "SERVER" });
    expect(await waiting.start()).toEqual({ status: "ERROR_NOT_FOUND", message: "Client not found" });
    expect(await waiting.close()).toEqual({ status: "ERROR_NOT_FOUND", message: "Client not found" });
    expect(waiting.connState).toBe("WAITING_FOR_CONNECT");
  });
});
