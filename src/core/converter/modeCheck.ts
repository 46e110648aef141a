import { type BasicResponse, BasicResponseFromError, failure, isOk, ok } from "../../utils/response.ts";
import type { Line } from "../controllerClass.ts";
import { CMD_TYPE, parseConverterSmallInfo, VantelOutgoingPacket } from "../vantelProtocol.ts";
import {
  ConverterModeNum,
  type ConverterModeStr,
  getConverterModeName,
  isConverterModeAdvanced,
} from "../vantelTypes.ts";
import { log, rawText } from "./log.ts";

const DEF_CONVERTER_MODE_PROBE_TIMEOUT_MS = 400;

/** How often a converter in another mode is asked again. */
export const DEF_CONVERTER_MODE_RECHECK_INTERVAL = 30_000;

interface Banner {
  mode: number;
  modeName: ConverterModeStr;
  serial: string | undefined;
  type: string | undefined;
}

/** Asks for the line of text with which a converter answers in every mode. */
async function readConverterMode(line: Line): Promise<BasicResponse<Banner>> {
  try {
    const request = new VantelOutgoingPacket(CMD_TYPE.GET_SMALL_INFO).getGenericFormat();
    const reply = await line.write(request, true, DEF_CONVERTER_MODE_PROBE_TIMEOUT_MS);
    if (reply.status !== "OK") return failure(reply.status, reply.message, reply.payload);
    const banner = parseConverterSmallInfo(reply.payload);
    if (!isOk(banner) || banner.data.mode === undefined) {
      const raw = `Answer is not a converter banner: [${rawText(reply.payload)}]`;
      return failure("ERROR_INVALID_DATA", raw, { raw });
    }
    const { type, serial } = banner.data;
    const mode = Number.parseInt(banner.data.mode, 10);
    return ok("Converter mode read", { mode, modeName: getConverterModeName(mode), serial, type });
  } catch (error) {
    return new BasicResponseFromError(error);
  }
}

/** Whether a converter is in Advanced mode. In the others, which a jumper sets, it doesn't take frames. */
export class ModeCheck {
  /** The last mode read. */
  converterMode: number | undefined;
  wrongMode = false;
  /** Whether there was an answer to the last question. Only a converter gives one. */
  isAnswered = false;
  /** The serial number in it. */
  serial: string | undefined;

  /**
   * Reads the mode and answers whether to work with the converter. Older ones don't answer, so without an
   * answer the last verdict holds.
   */
  async checkConverterMode(line: Line, serial: string | undefined): Promise<boolean> {
    const read = await readConverterMode(line);
    this.isAnswered = isOk(read);
    if (!isOk(read)) return !this.wrongMode;
    this.serial = read.data.serial;
    const wasWrong = this.wrongMode;
    this.converterMode = read.data.mode;
    this.wrongMode = !isConverterModeAdvanced(read.data.mode);
    if (this.wrongMode !== wasWrong) this.reportVerdict(serial ?? read.data.serial);
    return !this.wrongMode;
  }

  /** For lines other than serial ones, which lead only to converters that take frames. */
  pass(): true {
    this.wrongMode = false;
    return true;
  }

  /** What operators are told while the mode is wrong. */
  get refusal(): BasicResponse | undefined {
    if (!this.wrongMode) return undefined;
    const mode = `${this.converterMode} ${getConverterModeName(this.converterMode)}`;
    return failure("ERROR_NOT_READY", `Converter is not in Advanced mode (mode ${mode})`);
  }

  private reportVerdict(serial: string | undefined): void {
    const mode = ` S/N: [${serial}] MODE: [${this.converterMode}] (${getConverterModeName(this.converterMode)})`;
    if (this.wrongMode)
      log.report(
        "CHECK_CONVERTER_MODE",
        "CONVERTER_WRONGMODE",
        `${mode}, требуется Advanced (${ConverterModeNum.Advanced})`,
      );
    else log.report("CHECK_CONVERTER_MODE", "CONVERTER_MODE_OK", mode);
  }
}
