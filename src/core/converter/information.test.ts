import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { openBus } from "../../../test/support/bus.ts";
import { isOk } from "../../utils/response.ts";
import type { Controller, Line } from "../controllerClass.ts";
import { diagnoseUnknownController } from "./diagnosis.ts";
import { getConverterFullInfo, getConverterFullInfoPack } from "./information.ts";
import { log } from "./log.ts";
import { ModeCheck } from "./modeCheck.ts";

vi.spyOn(console, "error").mockImplementation(() => {});

const FULL = "K480-WEB converter S/N:00214\r\nVersion 3.0.75\r\nCurrent mode is Advanced\r\n";
const CUT = "K480-WEB converter S/N:00";
const REFUSED = "\x02HJ\r";
const SHORT = "K480-WEB S/N:00214,Mode:1\r";
const [DAMAGED, OTHER] = [FULL.replace("214", "215"), FULL.replace("214", "300")];

/** A line on which each request gets the next of these texts; null is silence. */
function lineWith(...replies: (string | null)[]) {
  const write = vi.fn<Line["write"]>(async () => {
    const reply = replies.shift();
    return { status: "OK", message: "", payload: reply ? Buffer.from(reply) : null };
  });
  return { connState: "CONNECTED", props: { type: "SERIAL" }, write } as const;
}

describe("the description of a converter", () => {
  test.each([
    ["at once", [FULL], "3.0.75"],
    ["after an answer that was cut short", [CUT, FULL], "3.0.75"],
    ["from its short answer", [REFUSED, REFUSED, SHORT], ""],
  ])("is read %s", async (_, replies, firmwareVersion) => {
    const line = lineWith(...replies);
    const info = await getConverterFullInfo(line, "00214");
    expect(info).toMatchObject({ data: { type: "K480-WEB", serial: "00214", firmwareVersion } });
    expect(line.write).toHaveBeenCalledTimes(replies.length);
  });

  test.each([
    ["a damaged number", "00214", [DAMAGED, FULL], "00214"],
    ["the number of another converter", "00214", [OTHER, OTHER], "00300"],
    ["the number of an unknown one", undefined, [DAMAGED, FULL, FULL], "00214"],
    [
      "another number each time",
      "00214",
      [5, 6, 7, 8, 9].map((digit) => FULL.replace("4\r", `${digit}\r`)),
      undefined,
    ],
  ])("is asked for again after %s", async (_, known, replies, serial) => {
    const line = lineWith(...replies);
    const info = await getConverterFullInfo(line, known);
    expect(isOk(info) ? info.data.serial : undefined).toBe(serial);
    expect(line.write).toHaveBeenCalledTimes(replies.length);
  });

  test("fails with what came instead", async () => {
    const report = vi.spyOn(log, "report").mockImplementation(() => {});
    expect(isOk(await getConverterFullInfo(lineWith(CUT, null, null), "00214"))).toBe(false);
    expect(report.mock.calls[0]?.[2]).toMatch(
      /^ S\/N: \[00214\] MESSAGE: \[.*\] RAW: \[4b343830.*\] SMALL RAW/,
    );
  });
});

describe("the mode of a converter", () => {
  test.each([
    ["Advanced", SHORT, false],
    ["Normal", "K480-WEB S/N:00214,Mode:0\r", true],
    ["an unknown one", "K480-WEB S/N:00214,Mode:7\r", true],
    ["silence", null, false],
    ["a text without a mode", "K480-WEB S/N:00214\r", false],
  ])("%s", async (_, reply, wrongMode) => {
    const check = new ModeCheck();
    expect(await check.checkConverterMode(lineWith(reply), "00214")).toBe(!wrongMode);
    expect(check.wrongMode).toBe(wrongMode);
  });

  test("stays wrong until the right one is read, and each change is told once", async () => {
    const report = vi.spyOn(log, "report").mockImplementation(() => {});
    report.mockClear();
    const check = new ModeCheck();
    const verdicts = [];
    for (const reply of ["K S/N:1,Mode:0\r", "K S/N:1,Mode:0\r", null, "K S/N:1,Mode:1\r"])
      verdicts.push(await check.checkConverterMode(lineWith(reply), undefined));
    expect(verdicts).toEqual([false, false, false, true]);
    expect(report.mock.calls.map(([, ...told]) => told)).toEqual([
      ["CONVERTER_WRONGMODE", " S/N: [1] MODE: [0] (Normal), требуется Advanced (1)"],
      ["CONVERTER_MODE_OK", " S/N: [1] MODE: [1] (Advanced)"],
    ]);
  });
});

describe("on a bus", () => {
  let opened: Awaited<ReturnType<typeof openBus>>;

  beforeEach(async () => {
    opened = await openBus();
  });

  afterEach(() => opened.close());

  test("a controller that doesn't answer is still listed", async () => {
    const { site, bus } = opened;
    site.controller(3).offline("mute");
    site.controller(5).offline("gone");
    const read = await getConverterFullInfoPack(bus, undefined);
    const found = isOk(read) ? read.data.controllers : [];
    expect(found.map(({ idOnBus, passport }) => [idOnBus, passport.status])).toEqual([
      [2, "OK"],
      [4, "OK"],
      [3, "ERROR_PATH_NOT_FOUND"],
    ]);
  });

  test("a scan asks again for what was lost", async () => {
    const { line } = opened.bus;
    const write = line.write.bind(line);
    // Of the converter, its list and the first passport.
    const lost = [1, 3, 5];
    let asked = 0;
    vi.spyOn(line, "write").mockImplementation(async (...request) =>
      lost.includes(++asked) ? { status: "ERROR_TIMEOUT", message: "" } : write(...request),
    );
    const read = await getConverterFullInfoPack(opened.bus, "00214");
    const found = isOk(read) ? read.data.controllers : [];
    expect(found.map(({ idOnBus, passport }) => [idOnBus, passport.status]).sort()).toEqual(
      [2, 3, 4, 5].map((address) => [address, "OK"]),
    );
  });

  test("one that the converter doesn't know any more is looked for every five minutes", async () => {
    const { site, bus } = opened;
    const report = vi.spyOn(log, "report").mockImplementation(() => {});
    report.mockClear();
    site.controller(2).address = 9;
    const lost = { props: { serial: "4682", idOnBus: 2 } } as Controller;
    const others = [3, 4, 5].map((idOnBus) => ({ props: { idOnBus } }) as Controller);
    const diagnose = () =>
      diagnoseUnknownController(bus, lost, { serial: "00214", controllers: [lost, ...others] });
    await diagnose();
    await diagnose();
    expect(report).toHaveBeenCalledTimes(1);
    expect(report.mock.calls[0]?.[2]).toContain(
      "RESULT: [MOVED TO ADDR 9] CONVERTER LIST: [3,4,5,9] FREE ADDR S/N: [9=4682]",
    );
  });
});
