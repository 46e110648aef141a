import { Log } from "../../utils/logger.ts";
import { toHexString } from "../helpers.ts";

export const logger = new Log("VANTEL_PROTOCOL", process.env.VANTEL_PROTOCOL_LOG_LEVEL);

/** Shows the bare bytes to whoever watches a line, whatever the level of the log. */
export function dump(direction: "->" | "<-", body: Uint8Array): void {
  if (process.env.DUMP_OTGOING_PACKET !== undefined)
    process.stdout.write(`${direction}[${toHexString(body, ",")}]\n`);
}
