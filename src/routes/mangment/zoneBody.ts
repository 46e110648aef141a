import type { MessageKey } from "../../core/systemLogMessage.ts";
import {
  anything,
  type Field,
  flag,
  listOf,
  Misfit,
  maybeText,
  optional,
  orNull,
  part,
  recordOf,
  text,
  whole,
} from "../frame/fields.ts";

/** The highest pay for an hour. That of a whole year is still exact to the hundredth. */
const MAX_RATE = 1_000_000_000;

/** Reads the rate as the masked field of the page sends it, "1,234.50". Nothing is 0. */
const hourlyRate: Field<number> = (sent) => {
  const digits = text(sent ?? "").replace(/[\s,]/g, "");
  const rate = Number(digits);
  if (!/^(\d+(\.\d+)?)?$/.test(digits) || rate > MAX_RATE) throw new Misfit();
  return Math.round(rate * 100) / 100;
};

const trimmed: Field<string> = (sent) => text(sent).trim();

const settings = {
  name: optional(trimmed),
  comment: optional(orNull(trimmed)),
  color: maybeText,
  isPeriodInheritance: optional(flag),
};

const period = {
  number: whole,
  days: optional(whole),
  from: optional(whole),
  to: optional(whole),
  active: optional(flag),
};

const controllerId: Field<number> = (sent) => part({ id: whole })(sent).id;

const belongings = {
  controllers: optional(listOf(controllerId)),
  timeZones: optional(listOf(part(period))),
};

interface Refusals {
  empty: MessageKey;
  invalid: MessageKey;
  /** What follows the text of `invalid` when the rate is wrong. */
  rate: (sent: unknown) => string;
}

/** Reads what the zone editor sends, but the parent. */
export function readZone(body: unknown, { empty, invalid, rate: aboutRate }: Refusals) {
  const { info } = recordOf(body, { info: part({ rate: anything }) }, empty);
  const { rate } = recordOf(info, { rate: hourlyRate }, { key: invalid, details: aboutRate(info.rate) });
  const sent = recordOf(body, { info: part(settings), ...belongings }, invalid);
  return { ...sent, info: { ...sent.info, rate } };
}
