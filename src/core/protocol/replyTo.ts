import { CMD_TYPE, isCommand, TERMINATOR } from "./commands.ts";
import { parseError } from "./errorCode.ts";
import { bodyOfFrame } from "./incomingPacket.ts";
import { isText } from "./text.ts";

const LINE_FEED = 0x0a;
const ID = 3;

/**
 * Finds the reply to the request with this id among all that a line has received since it was sent. Whatever
 * came late to an earlier request is passed over: taken for the answer, it would report a write as done that
 * never was.
 */
export function replyTo(id: number): (received: Uint8Array) => Uint8Array | undefined {
  return (received) => {
    for (const line of linesOf(received)) if (isCommand(line[0]) && answers(line, id)) return line;
    return undefined;
  };
}

/** Whether noise has damaged the reply, or the request on its way. */
export function isDamaged(reply: Uint8Array): boolean {
  if (reply[0] === CMD_TYPE.ERROR) return parseError(reply).code === "INVALID_CHECKSUM";
  return isCommand(reply[0]) && !isText(reply) && bodyOfFrame(reply) === null;
}

/** Frames and lines of text with their terminators, as far as they are complete. */
export function* linesOf(received: Uint8Array): Generator<Uint8Array> {
  let start = 0;
  for (let end = 0; end < received.length; end++) {
    if (received[end] !== TERMINATOR) continue;
    if (received[start] === LINE_FEED) start++;
    yield received.subarray(start, end + 1);
    start = end + 1;
  }
}

/** A damaged frame counts as the answer: the right one won't come any more. */
function answers(line: Uint8Array, id: number): boolean {
  if (line[0] === CMD_TYPE.ERROR) return true;
  if (isText(line)) return false;
  const body = bodyOfFrame(line);
  return body === null || body[ID] === id;
}
