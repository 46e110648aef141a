import { CMD_TYPE, isCommand, TERMINATOR } from "./commands.ts";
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
    let start = 0;
    for (let end = 0; end < received.length; end++) {
      if (received[end] !== TERMINATOR) continue;
      if (received[start] === LINE_FEED) start++;
      if (isCommand(received[start])) {
        const line = received.subarray(start, end + 1);
        if (answers(line, id)) return line;
      }
      start = end + 1;
    }
    return undefined;
  };
}

/** A damaged frame counts as the answer: the right one won't come any more. */
function answers(line: Uint8Array, id: number): boolean {
  if (line[0] === CMD_TYPE.ERROR) return true;
  if (isText(line)) return false;
  const body = bodyOfFrame(line);
  return body === null || body[ID] === id;
}
