import { messageLine } from "../core/systemLogMessage.ts";
import { Log, Loglevel } from "./logger.ts";

/** Printed whatever the level of the line's own logger is. */
const logger = new Log("TRANSPORT_ERROR", Loglevel.ERROR);

/** The text of a failure: an exception, a result of a line, or a text. */
export function describe(error: unknown): string {
  if (error === null || error === undefined) return "unknown error";
  const { message, status, code } = error as { message?: string; status?: string; code?: string };
  let text = message || String(error);
  if (status) text += ` (status: ${status})`;
  if (code && !text.includes(code)) text += ` (code: ${code})`;
  return text;
}

export function formatLogMessage(endpoint: string, error: unknown): string {
  return `${messageLine("CONVERTER_TRANSPORT_ERROR")} ENDPOINT: [${endpoint}] ERROR: [${describe(error)}]`;
}

export function log(endpoint: string, error: unknown): void {
  logger.error(formatLogMessage(endpoint, error));
}
