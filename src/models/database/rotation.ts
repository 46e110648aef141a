import { type SettingName, setting } from "../../core/settings.ts";
import type { Log } from "../../utils/logger.ts";
import { attempt, type BasicResponse, failure, ok } from "../../utils/response.ts";
import type { Columns } from "./columns.ts";
import { errorLoggedBy } from "./model.ts";
import type { Table } from "./table.ts";

const EVENTS_KEPT = 1_000_000;

/** The rows that a journal keeps: a runtime setting, NaN when it is no number. */
export function rowsKept(name: SettingName, otherwise: number): number {
  const value = setting(name);
  return value === undefined ? otherwise : Number.parseInt(String(value), 10);
}

/**
 * Deletes the oldest rows of an event journal, which keeps as many as the runtime setting says. Two at a time would each
 * delete what is too much.
 */
export function rotateEvents<C extends Columns>(
  table: Table<C>,
  limitedBy: SettingName,
  log: Log,
): Promise<BasicResponse<number | undefined>> {
  return attempt<number | undefined>(async () => {
    const limit = rowsKept(limitedBy, EVENTS_KEPT);
    if (!(limit >= 1)) return ok("OK", 0);
    const excess = (await table.count()) - limit;
    if (excess <= 0) return failure("ERROR_NOT_FOUND", "Events not found.");
    const deleted = await table.deleteFirst(excess);
    // What has come in meanwhile is none of the excess.
    if (deleted < excess && (await table.count()) > limit)
      return failure("ERROR", "Error delete events for rotation");
    return ok("Ok delete events for rotation");
  }, errorLoggedBy(log));
}
