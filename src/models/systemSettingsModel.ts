/*
 * Keeps settings as rows of text and gives them their types on the way out. `get` converts each
 * value by the row's `dataType`, and `set` turns it back into text. `default` adds the rows that
 * are missing, whereas `setToDefault` replaces the whole table and then reads it back through
 * `get`. Both run through `initialise`, which logs a failure and still returns it, so callers have
 * to look at the status.
 */
import { type SettingName, SystemSettingDeafultBin } from "../core/settings.ts";
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { ifEmpty, integer, primaryKey, stamps, string, text } from "./database/columns.ts";
import { errorFromModel, Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  dataType: string({ required: true, refuse: ifEmpty("'dataType'") }),
  name: string({ required: true, refuse: ifEmpty("'name'") }),
  value: text({ required: true }),
  groupId: integer(),
  ...stamps,
};

type Columns = typeof columns;

export type SettingValue = string | number | boolean | null;

/** A setting as everybody sees it: its value has the type that `dataType` names. */
export interface SettingRecord {
  id: number;
  /** Settings of another version, which nobody reads, have other names. */
  name: SettingName;
  groupId: number | null;
  dataType: string;
  value: SettingValue;
}

const log = new Log("SYSTEM_SETTING", undefined);
/**
 * The stored text "12.5" becomes 12 as a `number` and 12.5 as a `float`. Text that doesn't start
 * with a number gives NaN, and only the exact text "true" is true. A type without a reader here
 * makes `get` answer null as the value.
 */
const readers: Partial<Record<string, (stored: string) => SettingValue>> = {
  string: (stored) => stored,
  number: (stored) => Number.parseInt(stored, 10),
  float: (stored) => Number.parseFloat(stored),
  boolean: (stored) => stored === "true",
};

/** The settings that administrators change while the system runs, stored as text. */
export class SystemSetting extends Model<Columns> {
  static readonly definition = defineTable("SystemSettings", columns);

  /** One setting, or all of them. */
  async get(id?: number): Promise<BasicResponse<SettingRecord[]>> {
    const result = await attempt(async () => {
      // An id that no row has gives an empty list with the status OK.
      const rows = await this.table.find({ where: id ? { id } : undefined });
      return ok(
        "Pull srttings done successfully.",
        rows.map(({ id, name, groupId, dataType, value }) => ({
          id,
          name: name as SettingName,
          groupId,
          dataType,
          value: readers[dataType]?.(value) ?? null,
        })),
      );
    }, errorFromModel);
    if (result.status !== "OK") log.error(result.data);
    return result;
  }

  set(setting: SettingRecord | null): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (!setting) return failure("ERROR_INVALID_PARAMETER", "Try to set null setting.", [setting]);
      const { id, name, groupId, dataType, value } = setting;
      // Only null and undefined are refused. An empty string, 0 and false are proper values and
      // are stored.
      if (value === undefined || value === null) throw new Error(`The setting ${name} has no value.`);
      // `String` writes what the readers understand, such as "true" or "12.5". The `dataType` is
      // overwritten together with the value, so the two have to fit each other.
      const changed = await this.table.update({ name, groupId, dataType, value: String(value) }, { id });
      return changed > 0
        ? ok("Update values in DB, done successfully.", changed)
        : failure("ERROR", "Update values in DB, done with errors.", changed);
    });
  }

  override default(): Promise<BasicResponse<undefined>> {
    return this.initialise(async () => {
      // Names are enough to find the gaps. With the defaults a, b and c and the stored rows a and
      // c, only b is inserted, and the values of a and c stay as they are.
      const names = (await this.table.find({ columns: ["name"] })).map(({ name }) => name);
      if (names.length === 0) log.warn("Init SystemSetting in base");
      // As many rows as there are defaults means that nothing is missing, whatever their names.
      if (names.length !== SystemSettingDeafultBin.length)
        await this.table.insertAll(SystemSettingDeafultBin.filter(({ name }) => !names.includes(name)));
      return ok("Default settings are in base.");
    });
  }

  setToDefault(): Promise<BasicResponse<SettingRecord[]>> {
    return this.initialise(async () => {
      log.warn("Init SystemSetting in base");
      // Without the transaction, a failing insert would leave the system with no settings at all.
      // `get` runs after it, and so reads what has been committed.
      await this.table.connection.transaction(async () => {
        await this.table.delete();
        await this.table.insertAll(SystemSettingDeafultBin);
      });
      const result = await this.get();
      return result.status === "OK"
        ? ok("Set to default settings done successfully.", result.data as SettingRecord[])
        : result;
    });
  }

  private async initialise<T>(body: () => Promise<BasicResponse<T>>): Promise<BasicResponse<T>> {
    const result = await attempt(body);
    if (result.status !== "OK") log.error("Init system settings in base", result.data);
    return result;
  }
}
