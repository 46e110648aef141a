/*
 * Turns the result of a job into a route answer: the success key alone, or the failure key with
 * the result's status and message as details.
 */
import type { MessageKey } from "../../core/systemLogMessage.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import type { Answer } from "../frame/route.ts";

/** Answers a command to the backup system or the maintenance. */
export function jobAnswer(result: BasicResponse, done: MessageKey, failed: MessageKey): Answer {
  return isOk(result) ? { key: done } : { key: failed, details: refusalOf(result) };
}

export function refusalOf({ status, message }: BasicResponse): string {
  return ` STATUS: [${status}]  MESSAGE: [${message}]`;
}
