import { setTimeout as delay } from "node:timers/promises";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";
import {
  type Bus,
  type Line,
  type Passport,
  parseControllerInfo,
  type ScanRecord,
} from "../controllerClass.ts";
import { lineRequest } from "../lineRequest.ts";
import type { WriteResult } from "../vantelClient.ts";
import {
  CMD_TYPE,
  type ConverterInfo,
  parseControllersList,
  parseConverterFullInfo,
  parseConverterSmallInfo,
  VantelOutgoingPacket,
} from "../vantelProtocol.ts";
import { log, rawText } from "./log.ts";

const SUB_MODULE = "GET_CONVERTER_FULL_INFO";

/** A converter asks its whole bus for the list of controllers. */
const DEF_GET_SERIAL_CONTROLLER_TIMOUT_MS = Number(process.env.DEF_GET_SERIAL_CONTROLLER_TIMOUT_MS) || 3001;

const fullInfoRequest = new VantelOutgoingPacket(CMD_TYPE.GET_FULL_INFO).getGenericFormat();
const smallInfoRequest = new VantelOutgoingPacket(CMD_TYPE.GET_SMALL_INFO).getGenericFormat();

/** On a bad line. */
const MOST_READINGS = 5;

/** How often a scan asks again for what it didn't get: any answer may get lost. */
const REPEATS = 3;

/** In milliseconds. A bus can be disturbed for a moment. */
const REPEAT_PAUSE = 500;

/** The address that stands for the converter itself. */
const CONVERTER = 0;

/**
 * How a converter describes itself. A text has no checksum: another serial number than the one that we know counts once it
 * has come twice.
 */
export async function getConverterFullInfo(
  line: Line,
  serial: string | undefined,
): Promise<BasicResponse<ConverterInfo>> {
  const told = [serial];
  for (let readings = 0; readings < MOST_READINGS; readings++) {
    const info = await readDescription(line, serial);
    if (!isOk(info) || told.includes(info.data.serial)) return info;
    told.push(info.data.serial);
  }
  return failure("ERROR_INVALID_DATA", "The converter tells another serial number each time");
}

/** The serial number is the one that we know, for the log. */
async function readDescription(
  line: Line,
  serial: string | undefined,
): Promise<BasicResponse<ConverterInfo>> {
  if (line.connState !== "CONNECTED") return failure("ERROR", `Client in state ${line.connState}`);
  const first = await line.write(fullInfoRequest);
  if (first.status !== "OK") return failure(first.status, first.message, first.payload);
  const info = parseConverterFullInfo(first.payload);
  if (isOk(info)) return info;
  const second = parseConverterFullInfo(payloadOf(await line.write(fullInfoRequest)));
  if (isOk(second)) return second;

  const short = payloadOf(await line.write(smallInfoRequest));
  const shortInfo = parseConverterSmallInfo(short);
  if (isOk(shortInfo)) return shortInfo;
  // Anybody can call us. Only what is wrong with a converter that we know belongs into the journal.
  log[serial ? "report" : "console"](
    SUB_MODULE,
    "PARSE_CONVERTER_INFO_ERROR",
    ` S/N: [${serial || "unknown"}] MESSAGE: [${info.message}] RAW: [${rawText(first.payload)}] SMALL RAW: [${rawText(short)}]`,
  );
  return info;
}

/** The bus addresses of the controllers that a converter knows. */
export function getControllerListOrign(bus: Bus): Promise<BasicResponse<number[] | undefined>> {
  const timeout = bus.line.props.type === "SERIAL" ? DEF_GET_SERIAL_CONTROLLER_TIMOUT_MS : undefined;
  return attempt(async () => parseControllersList(await query(bus, CONVERTER, timeout)));
}

/** The passport of the controller at a bus address. */
export function getControllerInfoOrign(bus: Bus, address: number | null): Promise<BasicResponse<Passport>> {
  return attempt(async () => {
    if (typeof address !== "number") return failure("ERROR_INVALID_DATA", "Incoming paramters is null");
    return parseControllerInfo(await query(bus, address));
  });
}

interface BusInformation {
  info: ConverterInfo;
  controllers: ScanRecord[];
}

interface BusReading {
  isLeftOut?(address: number): boolean;
  /** Gets each controller as soon as its passport is read. */
  controllers?: ScanRecord[];
}

/** All that a converter tells of itself and of its bus. A controller that doesn't answer is no failure. */
export function getConverterFullInfoPack(
  bus: Bus,
  serial: string | undefined,
  { isLeftOut = () => false, controllers = [] }: BusReading = {},
): Promise<BasicResponse<BusInformation>> {
  return attempt(async () => {
    // A line on which the converter itself is silent had better be opened anew soon.
    const info = unwrap(await insist(() => getConverterFullInfo(bus.line, serial), 1));
    let addresses = unwrap(await insist(() => getControllerListOrign(bus), REPEATS)) ?? [];
    for (let repeats = REPEATS; addresses.length > 0; repeats--) {
      const missed: number[] = [];
      for (const idOnBus of addresses) {
        if (isLeftOut(idOnBus)) continue;
        const passport = await getControllerInfoOrign(bus, idOnBus);
        if (!isOk(passport))
          log.console(SUB_MODULE, "GET_CONTROLLER_ORIGIN_INFO_ERROR", ` ADDR: [${idOnBus}] ${passport}`);
        if (isOk(passport) || repeats === 0) controllers.push({ idOnBus, passport });
        else missed.push(idOnBus);
      }
      addresses = missed;
      if (missed.length > 0) await delay(REPEAT_PAUSE);
    }
    return ok("Converter information read", { info, controllers });
  });
}

async function insist<T>(ask: () => Promise<BasicResponse<T>>, repeats: number): Promise<BasicResponse<T>> {
  const answer = await ask();
  if (isOk(answer) || repeats === 0) return answer;
  await delay(REPEAT_PAUSE);
  return insist(ask, repeats - 1);
}

/** Gives the body of the answer. A failure is thrown as the result that it is. */
async function query({ header, line }: Bus, addr: number, timeout?: number): Promise<Uint8Array> {
  if (line.connState !== "CONNECTED") throw failure("ERROR", `Client in state ${line.connState}`);
  const fields = { headerByte: header, opCode: 0, addr, payload: [0, 0] };
  const reply = await lineRequest(line, CMD_TYPE.CONVERTER_CUSTOM, fields, timeout);
  const { error } = reply.getDataPacket();
  if (error) throw failure("ERROR", error.desc, error);
  return reply.getDataPacketRaw();
}

function payloadOf(reply: WriteResult): Uint8Array | null {
  return reply.status === "OK" ? reply.payload : null;
}
