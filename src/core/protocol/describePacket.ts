import { nameFinder } from "../vantelTypes.ts";
import { CMD_TYPE, isCommand, OP, TERMINATOR } from "./commands.ts";
import { getError } from "./errorCode.ts";
import { toLogicalOrder, unpackReply, unpackRequest } from "./packing.ts";
import { isText, printable } from "./text.ts";
import { REPLY_ORDER, REQUEST_ORDER } from "./wire.ts";

const commandName = nameFinder(CMD_TYPE);

const { BASIC_MODE_SET: _, ...operations } = OP;
const operationName = nameFinder(operations);

/** One line that tells a reader of the trace what the bytes mean. */
export function describePacket(bytes: Uint8Array | null | undefined, isOutgoing: boolean): string {
  if (!bytes?.length) return "EMPTY";
  if (bytes[0] === 0xff && bytes[1] === 0xfa) return "NVT (инициализация модема)";
  if (bytes[0] === CMD_TYPE.ERROR) return describeError(bytes);
  if (!isCommand(bytes[0]) || (bytes.length > 2 && isText(bytes))) return `TEXT "${printable(bytes)}"`;
  return describeFrame(bytes, isOutgoing);
}

function describeError(bytes: Uint8Array): string {
  const text = printable(bytes.filter((byte) => byte !== CMD_TYPE.ERROR && byte !== TERMINATOR)).trim();
  const { code, desc } = getError(text);
  return `ERROR "${text}" ${code}: ${desc}`;
}

function describeFrame(bytes: Uint8Array, isOutgoing: boolean): string {
  const [command = 0] = bytes;
  const name = `${commandName(command)}(0x${hex(command)})`;
  const packed = bytes.subarray(1, bytes.at(-1) === TERMINATOR ? -1 : undefined);
  if (packed.length === 0) return name;
  if (packed.length % 5 !== 0) return `${name} не упакован: "${printable(packed)}"`;
  const body = isOutgoing ? unpackRequest(packed) : unpackReply(packed);
  if (!body) return `${name} ошибка распаковки`;

  const fields = toLogicalOrder(command, body, isOutgoing ? REQUEST_ORDER : REPLY_ORDER);
  const [, , header = "-", id = "-", operation = 0, address = "-"] = fields;
  const known = command === CMD_TYPE.CONTROLLER_CUSTOM ? operationName(operation) : undefined;
  const data = Array.from(fields.subarray(6), hex).join(" ");
  return `${name} hdr=${header} id=${id} op=0x${hex(operation)}${known ? `(${known})` : ""} addr=${address} data=[${data}]`;
}

function hex(byte: number): string {
  return byte.toString(16).toUpperCase().padStart(2, "0");
}
