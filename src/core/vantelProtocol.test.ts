import { afterEach, describe, expect, it, test, vi } from "vitest";
import {
  CMD_TYPE,
  describePacket,
  fillNVTpacket,
  HEADER_BYTE,
  INIT_MODEM_PAYLOAD,
  OP,
  parseControllersList,
  parseConverterFullInfo,
  parseConverterSmallInfo,
  replyTo,
  VantelIncomingPacket,
  VantelOutgoingPacket,
} from "./vantelProtocol.ts";

const bytes = (hex: string) => new Uint8Array(Buffer.from(hex.replaceAll(" ", ""), "hex"));
const hex = (data: Uint8Array) => Buffer.from(data).toString("hex").toUpperCase().replace(/..\B/g, "$& ");
const ascii = (text: string) => new Uint8Array(Buffer.from(text));

/* What real devices put on the line. */
const lockTimes = "1F C8 D3 C4 EF CF C8 CA C9 EA C8 CA C9 CA CA D4 CA CF 64 CA CA 0D";
const done = "1F 52 C3 EF CF CE EA CA C9 C8 CB 55 CA CA CA CA 0D";
const list =
  "20 39 DF EF CD CF CA CA CA CA CA CF CA CA CA CA CA CA CA CA CA CA CA CA CA CA CA CA CA CA CB 0D";
const unknownController = "02 48 43 0D";
const banner = "K480-WEB converter S/N:00214\r\nVersion 3.0.75\r\nCurrent mode is Advanced\r\n";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

describe("a request", () => {
  const pack = { headerByte: HEADER_BYTE, id: 5, opCode: OP.WRITE, addr: 2 };

  it("carries its fields packed and in the order of the wire", () => {
    const payload = [0x00, 0xa0, 0x03, 0x00, 0x00, 0x1e, 0x05, 0x64];
    const packet = new VantelOutgoingPacket(CMD_TYPE.CONTROLLER_CUSTOM, { ...pack, payload });
    expect(hex(packet.getGenericFormat())).toBe(lockTimes);
  });

  it("is the command alone when it has no data", () => {
    expect(hex(new VantelOutgoingPacket(CMD_TYPE.GET_FULL_INFO).getGenericFormat())).toBe("69 0D");
    expect(hex(fillNVTpacket(INIT_MODEM_PAYLOAD))).toBe("FF FA 2C 01 00 03 84 00 FF F0");
  });

  it("is extended when it is too short for its order", () => {
    const log = vi.spyOn(console, "log").mockImplementation(() => {});
    const short = new VantelOutgoingPacket(CMD_TYPE.CONTROLLER_CUSTOM, { ...pack, payload: [] });
    const long = new VantelOutgoingPacket(CMD_TYPE.CONTROLLER_CUSTOM, { ...pack, payload: [0, 0] });
    expect(short.getGenericFormat()).toEqual(long.getGenericFormat());
    expect(log).toHaveBeenCalledExactlyOnceWith(
      "%s",
      expect.stringContaining("Invalid size after change byte"),
    );
  });

  it("never holds a control character, whatever it carries", () => {
    for (let value = 0; value < 256; value++) {
      const payload = [value, 255 - value, value, value];
      const frame = new VantelOutgoingPacket(CMD_TYPE.CONTROLLER_CUSTOM, { ...pack, id: value, payload });
      expect(Math.min(...frame.getGenericFormat().subarray(1, -1))).toBeGreaterThanOrEqual(0x30);
    }
  });

  it("is shown before packing when a dump is asked for", () => {
    vi.stubEnv("DUMP_OTGOING_PACKET", "1");
    const output = vi.spyOn(process.stdout, "write").mockReturnValue(true);
    new VantelOutgoingPacket(CMD_TYPE.CONVERTER_CUSTOM, {
      ...pack,
      id: 7,
      opCode: 0,
      addr: 0,
      payload: [0, 0],
    });
    expect(output).toHaveBeenCalledExactlyOnceWith("->[4c,08,a5,07,00,00,00,00]\n");
  });
});

describe("a reply", () => {
  it("gives its fields in logical order", () => {
    const packet = new VantelIncomingPacket(bytes(done));
    expect(packet.hasError).toBe(false);
    expect(packet.dataPacket).toMatchObject({
      error: null,
      length: 9,
      headerByte: 0xa5,
      id: 5,
      opCode: 3,
      addr: 2,
    });
    expect(hex(packet.dataPacketRaw.subarray(6))).toBe("00 A0 55");
  });

  it("of a firmware loader isn't reordered", () => {
    const packet = new VantelIncomingPacket(bytes("1D 44 C3 EF C3 CE 7E CA CB C8 CB C9 CA CA CA CA 0D"));
    expect(packet.dataPacket).toMatchObject({ id: 9, opCode: 0xfe, addr: 0, payload: bytes("01 02 03") });
  });

  test.each([done, list, "1D 44 C3 EF C3 CE 7E CA CB C8 CB C9 CA CA CA CA 0D"])(
    "is refused when one bit of what it tells is broken: %s",
    (reply) => {
      const whole = bytes(reply);
      const { dataPacketRaw } = new VantelIncomingPacket(whole);
      for (let place = 1; place < whole.length - 1; place++)
        for (let bit = 0; bit < 8; bit++) {
          const damaged = whole.with(place, (whole[place] ?? 0) ^ (1 << bit));
          const packet = new VantelIncomingPacket(damaged);
          // What fills up the last group tells nothing.
          if (!packet.hasError) expect(packet.dataPacketRaw).toEqual(dataPacketRaw);
        }
    },
  );

  const unreadable = { code: "", desc: "Error parse incoming generic packet" };
  const unknown = { code: "CONVETER_UNKNOWN_ERROR", desc: "Converter unknown error" };
  test.each([
    ["nothing", undefined, unreadable],
    ["no bytes", "", unknown],
    ["a zero", "00 48 0D", unknown],
    ["an unknown controller", unknownController, { code: "UNKNOWN_CONTROLLER", desc: "Unknown controller" }],
    [
      "a wrong checksum",
      "02 48 48 0D",
      { code: "INVALID_CHECKSUM", desc: "Invalid checksum or transformation" },
    ],
    [
      "an unknown command",
      "02 20 48 4A 20 0D 31",
      { code: "INVALID_COMMAND_TYPE", desc: "Invalid command type (first byte)" },
    ],
    ["a byte too many", `${done} 0A`, unreadable],
    ["a cut frame", done.slice(0, 30), unreadable],
    ["a changed byte", done.replace("55", "54"), unreadable],
    ["a length beyond the frame", "1F 52 DE EF CF CE 0D", unreadable],
    ["a frame without a body", "1F 0D", unreadable],
  ])("that is %s is an error", (_, reply, error) => {
    const packet = new VantelIncomingPacket(reply === undefined ? undefined : bytes(reply));
    expect(packet.hasError).toBe(true);
    expect(packet.dataPacket).toEqual({ error });
  });

  it("of text is passed on, and its bytes stay as they came", () => {
    expect(new VantelIncomingPacket(ascii("OK\r\n")).dataPacketRaw).toEqual(ascii("OK\r\n"));
    const reply = Buffer.from("K480-WEB S/N:1");
    const packet = new VantelIncomingPacket(reply);
    expect(packet.hasError).toBe(false);
    expect(packet.getRawPacket()?.toString()).toBe("K480-WEB S/N:1");
  });
});

describe("the reply to a request", () => {
  const late = done;
  const own = "1F 51 C3 EF CC CE EA CA C9 C8 CB 55 CA CA CA CA 0D";
  const damaged = own.replace("55", "54");
  const text = hex(ascii(banner));

  test.each([
    ["alone", own, own],
    ["after a late reply to another request", `${late} ${own}`, own],
    ["after a text and a line feed", `${text} ${own}`, own],
    ["after a text that begins like a frame", `${hex(ascii(" i\rit\r"))} ${own}`, own],
    ["before more bytes", `${own} 1F 52`, own],
    ["damaged", damaged, damaged],
    ["an error", `${late} ${unknownController}`, unknownController],
    ["not there yet", `${late} ${own.slice(0, -3)}`, undefined],
    ["not there, but texts", text, undefined],
    ["nothing", "", undefined],
  ])("is found %s", (_, received, reply) => {
    const found = replyTo(6)(bytes(received));
    expect(found && hex(found)).toBe(reply);
  });
});

describe("a converter's description", () => {
  const read = (reply: string) => parseConverterFullInfo(ascii(reply));

  test.each([
    [banner, "K480-WEB"],
    [`\r\n${banner}`, "K480-WEB"],
    [banner.replace("K480-WEB converter", "W-2T WEB mini"), "W2T-WEB mini"],
    [banner.replace("converter", "X").trimEnd(), "K480-WEB X"],
  ])("of a new device: %j", (reply, type) => {
    const data = { type, serial: "00214", firmwareVersion: "3.0.75", mode: "Advanced" };
    expect(read(reply)).toMatchObject({ status: "OK", message: "Parse done successfully", data });
  });

  it("of an old device has its version and mode further down", () => {
    const lines = ["K480-IP Vantel S/N:7", "a", "b", "c", "Version 1.2", "d", "Current mode is Normal"];
    expect(read(lines.join("\r\n")).data).toEqual({
      type: "K480-IP",
      serial: "7",
      firmwareVersion: "1.2",
      mode: "Normal",
    });
  });

  test.each([
    ["K480", "error incoming raw is null"],
    ["K480-WEB\r\n", "incoming raw is not a full converter info"],
    ["K480-WEB\r\n\r\n\r\n\r\n", "error incoming raw is incomplete"],
  ])("is refused: %j", (reply, message) => {
    expect(read(reply)).toMatchObject({ status: "ERROR_INVALID_DATA", message });
  });

  test.each([
    ["K480-Vantel S/N:00214,Mode:0\r", { type: "K480-Vantel", serial: "00214", mode: "0" }],
    ["\r\n \r\nK480-Vantel s/n: 00214 , mode: 12x", { type: "K480-Vantel", serial: "00214", mode: "12" }],
    ["S/N:00214", { type: "", serial: "00214", mode: undefined }],
  ])("in short: %j", (reply, info) => {
    expect(parseConverterSmallInfo(reply).data).toEqual({ ...info, firmwareVersion: "" });
  });

  test.each([
    ["", "error incoming raw is null"],
    ["K480-Vantel", "Can't parse small converter info"],
    ["K480-Vantel S/N: ,Mode:1", "Can't parse small converter info"],
  ])("in short is refused: %j", (reply, message) => {
    expect(parseConverterSmallInfo(ascii(reply))).toMatchObject({ status: "ERROR_INVALID_DATA", message });
  });
});

test("the list of controllers is read from its bits", () => {
  const body = new VantelIncomingPacket(bytes(list)).dataPacketRaw;
  expect(parseControllersList(body).data).toEqual([2, 4, 105]);
  expect(parseControllersList(body.subarray(0, 20))).toMatchObject({ status: "OK" });
  expect(parseControllersList(body.subarray(0, 20)).data).toBeUndefined();
});

describe("a line of the trace", () => {
  test.each([
    [
      lockTimes,
      true,
      "CONTROLLER_CUSTOM(0x1F) hdr=165 id=5 op=0x03(WRITE) addr=2 data=[00 A0 03 00 00 1E 05 64]",
    ],
    [done, false, "CONTROLLER_CUSTOM(0x1F) hdr=165 id=5 op=0x03(WRITE) addr=2 data=[00 A0 55]"],
    ["69 0D", true, "GET_FULL_INFO(0x69)"],
    ["FF FA 2C 01 00 03 84 00 FF F0", true, "NVT (инициализация модема)"],
    [unknownController, false, 'ERROR "HC" UNKNOWN_CONTROLLER: Unknown controller'],
    [hex(ascii("K480\r\n")), false, 'TEXT "K480.."'],
    [hex(ascii("i\t\r")), false, 'GET_FULL_INFO(0x69) не упакован: "."'],
    ["1F 52 DE EF CF CE 0D", false, "CONTROLLER_CUSTOM(0x1F) ошибка распаковки"],
    ["", true, "EMPTY"],
  ])("%s", (data, isOutgoing, text) => {
    expect(describePacket(bytes(data), isOutgoing)).toBe(text);
  });
});
