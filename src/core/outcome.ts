import type { BasicResponse } from "../utils/response.ts";
import type { ResultStatus } from "./genericTypes.ts";
import type { MessageKey } from "./systemLogMessage.ts";

/** What became of an operation: the message that names it, and what comes with it. */
export interface Outcome {
  key: MessageKey;
  /** Stands in for the text of the message. */
  text?: string;
  /** Follows the text, in the reply and in the logs. */
  details?: string;
  /** An empty record unless it is given; null leaves it out of the reply. */
  data?: unknown;
  /** The name in the logs, where it isn't that of whoever is being served. */
  user?: string;
}

/** Thrown by whatever ends an operation early. */
export class Refusal {
  constructor(readonly outcome: Outcome) {}
}

type Named = MessageKey | readonly [key: MessageKey, details: string];

/** The outcome that goes with the status of a result. */
export function answerTo(
  { status }: BasicResponse,
  outcomes: Partial<Record<ResultStatus, Named>>,
  otherwise: Named = "DEFAULT_MESSAGE",
): Outcome {
  const outcome = outcomes[status] ?? otherwise;
  const [key, details] = typeof outcome === "string" ? [outcome] : outcome;
  return { key, details };
}

/* What follows the text of a message that tells of a failed result. */

export function because({ message }: BasicResponse): string {
  return `  MESSAGE: [${message}]`;
}

export function withStatus({ status, message }: BasicResponse): string {
  return `  STATUS: [${status}] MESSAGE: [${message}]`;
}

/* The same with each value behind its label. */

export function labelled(values: Record<string, unknown>): string {
  return Object.entries(values)
    .map(([label, value = ""]) => ` ${label}: [${value}]`)
    .join("");
}

/** What is to be labelled, with whatever else the message names. */
export function reasonOf({ status, message }: BasicResponse) {
  return { STATUS: status, MESSAGE: message };
}
