import { models } from "../../../models/index.ts";
import type { PeriodRow } from "../../../models/periods.ts";
import { type BasicResponse, isOk } from "../../../utils/response.ts";
import type { Answer } from "../../frame/route.ts";
import type { SentPeriod } from "./zoneBody.ts";

/** A zone has one period of each number from 1 to this one. */
const LAST_NUMBER = 7;
const allDay = { days: 127, from: 0, to: 86_340_000, active: true };

/** What became of the periods of a zone in a save. */
interface Outcome {
  failed?: Answer;
  /** Those that were changed have told their listeners. */
  isTold?: boolean;
}

/** A zone that inherits keeps no periods. In any other those that weren't sent stay as they are. */
export async function savePeriods(
  { id, isPeriodInheritance }: { id: number; isPeriodInheritance: boolean | null },
  sent: readonly SentPeriod[] = [],
): Promise<Outcome> {
  const { Period } = models;
  const failed = (key: Answer["key"], { message }: BasicResponse) => ({
    key,
    details: ` Entity ID: [${id}] MESSAGE: [${message}]`,
  });
  const read = await Period.readData(id);
  if (!isOk(read) && read.status !== "ERROR_NOT_FOUND")
    return { failed: failed("ENTITY_DELETE_PERIOD_ERROR", read) };
  const stored = isOk(read) ? read.data : [];
  if (isPeriodInheritance) {
    const deleted = stored.length > 0 && (await Period.deleteObject(id));
    return deleted && !isOk(deleted) ? { failed: failed("ENTITY_DELETE_PERIOD_ERROR", deleted) } : {};
  }
  const { added, changed } = merge(stored, sent);
  const outcome: Outcome = {};
  if (added.length > 0) {
    const made = await Period.add(
      added.map((period) => ({ ...period, entityId: id })),
      id,
    );
    if (!isOk(made)) outcome.failed = failed("ENTITY_ADD_PERIOD_ERROR", made);
  }
  if (changed.length > 0) {
    const edited = await Period.editData(changed);
    outcome.isTold = isOk(edited);
    if (!isOk(edited)) outcome.failed = failed("ENTITY_UPDATE_PERIOD_ERROR", edited);
  }
  return outcome;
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
