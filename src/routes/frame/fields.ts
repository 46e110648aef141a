import { Refusal } from "../../core/outcome.ts";
import type { MessageKey } from "../../core/systemLogMessage.ts";
import { LONGEST_STRING } from "../../models/database/columns.ts";
import { isPicture } from "../../utils/fileSystem.ts";
import { naturalNumber } from "../../utils/numbers.ts";
import type { Answer } from "./route.ts";

/** Gives what was sent the type of the field, and throws a `Misfit` where that can't be. A route may add its own. */
export type Field<Value> = (sent: unknown) => Value;

type Fields = Record<string, Field<unknown>>;

type Optional<F extends Fields> = { [Name in keyof F]: undefined extends ReturnType<F[Name]> ? Name : never };

/** The record that a description gives. */
export type RecordOf<F extends Fields> = {
  [Name in Exclude<keyof F, Optional<F>[keyof F]>]: ReturnType<F[Name]>;
} & { [Name in Optional<F>[keyof F]]?: ReturnType<F[Name]> };

export class Misfit extends Error {}

/**
 * The described fields of a body, a path or a query, and nothing else. Where one is missing or misshapen, the request
 * ends there with the route's own answer.
 */
export function recordOf<F extends Fields>(
  sent: unknown,
  fields: F,
  refusal: MessageKey | Answer,
): RecordOf<F> {
  try {
    return part(fields)(sent);
  } catch (caught) {
    if (!(caught instanceof Misfit)) throw caught;
    throw new Refusal(typeof refusal === "string" ? { key: refusal } : refusal);
  }
}

/* Values. */

export const text: Field<string> = (sent) => {
  if (typeof sent === "string") return sent;
  return typeof sent === "number" ? String(sent) : misfit();
};

/** Fits a column of names. */
export function short(field: Field<string>): Field<string> {
  return (sent) => {
    const words = field(sent);
    return words.length <= LONGEST_STRING ? words : misfit();
  };
}

/** A text with more than blanks in it. */
export const filled: Field<string> = (sent) => {
  const words = text(sent);
  return words.trim() ? words : misfit();
};

/** Of a text the leading digits count: "12abc" is 12. */
export const whole: Field<number> = (sent) => {
  const number = typeof sent === "string" ? Number.parseInt(sent, 10) : Math.trunc(decimal(sent));
  return Number.isSafeInteger(number) ? number : misfit();
};

/** A number that stands for something, as 0 doesn't. */
export const given: Field<number> = (sent) => whole(sent) || misfit();

export const decimal: Field<number> = (sent) => {
  const number = typeof sent === "string" && sent.trim() ? Number(sent) : sent;
  return typeof number === "number" && Number.isFinite(number) ? number : misfit();
};

const flags = new Map<unknown, boolean>([
  ...[true, 1, "true", "1"].map((on) => [on, true] as const),
  ...[false, 0, "false", "0"].map((off) => [off, false] as const),
]);

export const flag: Field<boolean> = (sent) => flags.get(sent) ?? misfit();

export function oneOf<const Value extends string | number | boolean>(...values: Value[]): Field<Value> {
  return (sent) => values.find((value) => value === sent) ?? misfit();
}

const id: Field<number> = (sent) => naturalNumber(sent) ?? misfit();

/** Ids as numbers or texts, in a list or joined by commas. */
export const ids: Field<number[]> = (sent) => {
  if (typeof sent !== "string") return listOf(id)(sent);
  return sent === "" ? [] : sent.split(",").map(id);
};

/** The `updatedAt` of a record, as a reply has given it. */
export const stamp: Field<number> = (sent) => {
  const time = Date.parse(text(sent));
  return Number.isNaN(time) ? misfit() : time;
};

/* What is made of others. */

/** Long lists in a query arrive as records. */
export function listOf<Value>(field: Field<Value>): Field<Value[]> {
  return (sent) => Object.values(isObject(sent) ? sent : misfit()).map((value) => field(value));
}

/** A record in a record. */
export function part<F extends Fields>(fields: F): Field<RecordOf<F>> {
  return (sent) => {
    const values = isObject(sent) ? sent : misfit();
    const read = Object.entries(fields).map(([name, field]) => [name, field(values[name])]);
    return Object.fromEntries(read.filter(([, value]) => value !== undefined));
  };
}

/** The record has no such key where nothing was sent, so that it can be laid over another one. */
export function optional<Value>(field: Field<Value>): Field<Value | undefined> {
  return (sent) => (sent === undefined ? undefined : field(sent));
}

export function orNull<Value>(field: Field<Value>): Field<Value | null> {
  return (sent) => (sent === null ? null : field(sent));
}

/** What a picker sends: an empty text where nothing is chosen. */
export function chosen<Value>(field: Field<Value>): Field<Value | null> {
  return (sent) => (sent === null || sent === "" ? null : field(sent));
}

/** Reads values that may be missing or misshapen without harm. */
export function orElse<Value>(field: Field<Value>, otherwise: Value): Field<Value> {
  return (sent) => {
    try {
      return field(sent);
    } catch {
      return otherwise;
    }
  };
}

/** A text that may be missing, or null. */
export const maybeText = optional(orNull(text));

/** The same for a column of names. */
export const maybeShort = optional(orNull(short(text)));

const uploaded = part({ type: maybeText, raw: text });

/** A picture that was chosen for somebody, if one was. */
export const picture = optional(
  chosen((sent) => {
    const file = uploaded(sent);
    return isPicture(file) ? file : misfit();
  }),
);

/** Leaves a value as it is, for the route to look at. */
export const anything: Field<unknown> = (sent) => sent;

function isObject(sent: unknown): sent is Record<string, unknown> {
  return typeof sent === "object" && sent !== null;
}

function misfit(): never {
  throw new Misfit();
}
