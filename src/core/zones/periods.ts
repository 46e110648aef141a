import type { PeriodRow } from "../../models/periods.ts";
import type { Models } from "../../models/registry.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import { Refusal } from "../outcome.ts";
import type { MessageKey } from "../systemLogMessage.ts";

/** What isn't sent of a known period stays, and a new one covers the whole week. */
export interface SentPeriod {
  number: number;
  days?: number;
  from?: number;
  to?: number;
  active?: boolean;
}

/** A zone has one period of each number from 1 to this one. */
const LAST_NUMBER = 7;
const allDay = { days: 127, from: 0, to: 86_340_000, active: true };

/**
 * A zone that inherits keeps no periods. In any other those that weren't sent stay as they are. Answers whether the doors
 * have been told of changed ones.
 */
export async function savePeriods(
  { Period }: Models,
  { id, isPeriodInheritance }: { id: number; isPeriodInheritance: boolean | null },
  sent: readonly SentPeriod[] = [],
): Promise<boolean> {
  const done = (key: MessageKey, result: BasicResponse) => {
    if (isOk(result)) return;
    throw new Refusal({ key, details: ` Entity ID: [${id}] MESSAGE: [${result.message}]` });
  };
  if (isPeriodInheritance) {
    done("ENTITY_DELETE_PERIOD_ERROR", await Period.deleteObject(id));
    return false;
  }
  const { added, changed } = merge(await Period.table.find({ where: { entityId: id } }), sent);
  const periods = added.map((period) => ({ ...period, entityId: id }));
  if (periods.length > 0) done("ENTITY_ADD_PERIOD_ERROR", await Period.add(periods, id));
  if (changed.length > 0) done("ENTITY_UPDATE_PERIOD_ERROR", await Period.editData(changed));
  return changed.length > 0;
}

function merge(stored: readonly PeriodRow[], sent: readonly SentPeriod[]) {
  const known = new Map(stored.map((period) => [period.number, period]));
  const added: SentPeriod[] = [];
  const changed: PeriodRow[] = [];
  for (const period of new Map(sent.map((one) => [one.number, one])).values()) {
    const own = known.get(period.number);
    if (!own) {
      const isUsual = period.number >= 1 && period.number <= LAST_NUMBER;
      added.push({ ...(isUsual && allDay), ...period });
    } else if (Object.entries(period).some(([name, value]) => own[name as keyof SentPeriod] !== value))
      changed.push({ ...own, ...period });
  }
  return { added, changed };
}
