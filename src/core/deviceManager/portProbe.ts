/*
 * Finds out what is on a serial port by opening it, sending one request and collecting what comes
 * back within a time limit. For converters the speeds are tried in turn until an answer reads as a
 * banner. For desktop readers there is one question at one speed, and the caller judges the text
 * with a separate check. Both ways share one probe, whose undefined means that there was nothing
 * to ask, while an empty string means silence.
 */
import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { SerialClient } from "../../utils/serialClient.ts";
import {
  CMD_TYPE,
  type ConverterInfo,
  parseConverterSmallInfo,
  VantelOutgoingPacket,
} from "../vantelProtocol.ts";

export const DEF_SERIAL_SPEED = 230_400;
const READER_SPEED = 9600;
const CONVERTER_PROBE_BAUDRATES = [DEF_SERIAL_SPEED, 9600];
const DEF_CONVERTER_PROBE_TIMEOUT_MS = 400;
const READER_PROBE_TIMEOUT_MS = 1000;

const CONVERTER_BANNER_SIGNATURE = /K480/i;
const USB_READER_SIGNATURES = /ADAPTER|R8USB-MIFARE|R-8_USB-MF-I/i;

interface Question {
  readonly request: Uint8Array | string;
  readonly speed: number;
  readonly waitMs: number;
  /** Ends the wait for more. */
  readonly isWhole?: (answer: string) => boolean;
}

/** Whoever asks tells of a port that doesn't open. */
class ProbeClient extends SerialClient {
  protected override logFailure(): void {}
}

/** Asks whatever is on a port, and closes the port again. Without an answer when it doesn't open. */
async function probePort(path: string, question: Question): Promise<string | undefined> {
  const { request, speed, waitMs, isWhole } = question;
  const client = new ProbeClient({ type: "SERIAL", address: path, speed });
  if (!isOk(await client.connect())) return undefined;
  // Taken only after the port has opened, so a slow opening doesn't shorten the time for the
  // answer.
  const end = performance.now() + waitMs;
  // Some devices never fall silent.
  const { status } = await client.write(request, true, waitMs, (received) =>
    performance.now() > end || isWhole?.(String(received)) ? received : undefined,
  );
  const answer = client.reciveBuffer?.toString();
  await client.close();
  // An empty string lets the converter probe go on to its next speed, whereas undefined ends it at
  // once with ERROR_NOT_READY.
  return answer ?? (status === "OK" ? "" : undefined);
}

/** A converter answers with one line of text in every mode. */
function parseConverterBanner(answer: string): BasicResponse<ConverterInfo> {
  const banner = parseConverterSmallInfo(answer);
  if (isOk(banner) && CONVERTER_BANNER_SIGNATURE.test(banner.data.type ?? ""))
    return ok("Converter banner recognized", banner.data);
  return failure("ERROR_INVALID_DATA", "Answer is not a converter banner", { raw: answer });
}

export async function identifyConverter(path: string): Promise<BasicResponse<ConverterInfo>> {
  const request = new VantelOutgoingPacket(CMD_TYPE.GET_SMALL_INFO).getGenericFormat();
  // Wants a line end after something visible: `\r\nK480` is not whole yet, `\r\nK480\r` is. A
  // leading line break alone would otherwise cut the banner off.
  const isWhole = (answer: string) => /\S.*[\r\n]/.test(answer);
  const answers: string[] = [];
  for (const speed of CONVERTER_PROBE_BAUDRATES) {
    const waitMs = DEF_CONVERTER_PROBE_TIMEOUT_MS;
    const answer = await probePort(path, { request, speed, waitMs, isWhole });
    if (answer === undefined) return failure("ERROR_NOT_READY", `Port [${path}] cannot be opened`);
    const banner = parseConverterBanner(answer);
    if (isOk(banner)) return banner;
    answers.push(answer);
  }
  return failure("ERROR_INVALID_DATA", "Device is not a converter", { raw: answers });
}

/** Asks a device as desktop readers are asked. */
export function checkPort(path: string): Promise<string | undefined> {
  // Without isWhole the probe has no early end, so a device that keeps sending is heard until the
  // 1000 ms are over.
  return probePort(path, { request: "I", speed: READER_SPEED, waitMs: READER_PROBE_TIMEOUT_MS });
}

export function isUsbReaderAnswer(answer: string): boolean {
  return USB_READER_SIGNATURES.test(answer);
}
