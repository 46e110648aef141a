import { EventEmitter } from "node:events";
import { outlast } from "../models/database/outage.ts";
import type { Models } from "../models/registry.ts";
import type { SettingRecord, SettingValue } from "../models/systemSettingsModel.ts";
import {
  attempt,
  type BasicResponse,
  BasicResponseFromError,
  failure,
  isOk,
  ok,
  unwrap,
} from "../utils/response.ts";
import { isCronExpression } from "./cron.ts";
import { ModuleLog } from "./moduleLog.ts";
import { labelled, reasonOf } from "./outcome.ts";
import { type SettingName, setting } from "./settings.ts";

/** The value of `time_zone_value` while no zone has been chosen. */
const DEFAULT_TIME_ZONE_ID = 666;

/** An invalid schedule would never run, so it is never stored. */
const CRON_SETTINGS: readonly SettingName[] = ["backup_system_schedule", "dbmaint_schedule"];

const log = new ModuleLog("SYSTEM_SETTINGS");

/** One setting. It changes in the table first, then here, and then its listeners hear of it. */
export class SystemSettingClass {
  constructor(
    readonly props: SettingRecord,
    private readonly parent: SytemSettingsClass,
  ) {}

  get v(): SettingValue {
    return this.props.value;
  }

  /** Serves those who don't need to know whether it worked. */
  set v(value: SettingValue) {
    void attempt(() => this.set(value));
  }

  async set(value: SettingValue): Promise<BasicResponse<SettingRecord>> {
    const { name, dataType } = this.props;
    if (typeof value !== dataType) {
      const message = `wrong type src type: ${typeof value} -> dst type: ${dataType}`;
      const refusal = failure("ERROR_BAD_FORMAT", message, this.props);
      log.console("SET", "SYSTEM_SETTING_ERROR_WRONG_TYPE", labelled(reasonOf(refusal)));
      this.parent.emit("change", refusal);
      return refusal;
    }
    if (CRON_SETTINGS.includes(name) && !isCronExpression(String(value))) {
      const refusal = failure("ERROR_BAD_FORMAT", `wrong cron expression [${value}] for ${name}`, this.props);
      log.console("SET", "SYSTEM_SETTING_ERROR_WRONG_CRON", labelled(reasonOf(refusal)));
      return refusal;
    }
    const stored = await this.store(value);
    if (!isOk(stored)) {
      log.console("SET", "SYSTEM_SETTING_SET_ERROR", labelled(reasonOf(stored)));
      return stored as BasicResponse<never>;
    }
    this.props.value = value;
    const result = ok(`Update ${name}`, this.props);
    this.parent.emit(name, result);
    return result;
  }

  /** When the site's common time ends, the doors that followed it keep it as their own, together with the change. */
  private store(value: SettingValue): Promise<BasicResponse<unknown>> {
    const { models } = this.parent;
    const change = async () => models.SystemSetting.set({ ...this.props, value });
    if (this.props.name !== "time_zone_state" || value || !this.v) return change();
    return attempt(() =>
      models.connection.transaction(async () => {
        const zone = await models.utcTimeZone.table.findById(setting("time_zone_value", this.parent));
        if (zone)
          await models.Controller.table.update({ utcTimeZoneId: zone.id }, { activeGeneralTime: true });
        return ok("The common time has ended", unwrap(await change()));
      }),
    );
  }
}

type Announcements = Record<SettingName, [BasicResponse<SettingRecord>]> & {
  change: [refusal: BasicResponse];
};

/** The runtime settings. An event named after a setting tells that it has changed. */
export class SytemSettingsClass extends EventEmitter<Announcements> {
  values = new Map<string, SystemSettingClass>();

  constructor(readonly models: Models) {
    super();
  }

  /**
   * Never fails: without settings their readers have fall-backs of their own. But with these the doors would keep another
   * time, so that a database that is away is waited for.
   */
  static async build(models: Models): Promise<SytemSettingsClass> {
    const settings = new SytemSettingsClass(models);
    try {
      const stored = await outlast(async () => unwrap(await models.SystemSetting.get()));
      settings.hold(await withTimeZone(stored, models));
    } catch (caught) {
      const reason = labelled(reasonOf(new BasicResponseFromError(caught)));
      log.console("BUILD", "BUILD_SYSTEM_SETTING_WARN", reason);
    }
    return settings;
  }

  /** Changes the named settings one after another. Those that work stay changed when others are refused. */
  setBatch(batch: Record<string, SettingValue> | null): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (!batch) return failure("ERROR_INVALID_PARAMETER", "Null incoming batch value");
      const changed: string[] = [];
      const refused: string[] = [];
      for (const [name, value] of Object.entries(batch)) {
        const result = await this.values.get(name)?.set(value);
        if (!result) continue;
        if (isOk(result)) changed.push(name);
        else refused.push(`${name}: ${result.message}`);
      }
      return refused.length > 0
        ? failure("ERROR", `Set values failed for ${refused.join("; ")}`)
        : ok(`Set new values for ${changed.join(",")}`);
    });
  }

  /** Listeners hear nothing of it: schedules go on as they are until their next change or a restart. */
  async setToDefault(): Promise<BasicResponse<SettingRecord[]>> {
    const result = await this.models.SystemSetting.setToDefault();
    if (!isOk(result)) {
      log.console("SET_TO_DEFAULT", "SYSTEM_SETTING_SET_DEFAULT_ERROR", labelled(reasonOf(result)));
      return result;
    }
    const records = await withTimeZone(result.data, this.models);
    this.hold(records);
    return ok(result.message, records);
  }

  private hold(records: SettingRecord[]): void {
    this.values = new Map(records.map((record) => [record.name, new SystemSettingClass(record, this)]));
  }
}

/**
 * Chooses the host's time zone where none has been chosen. Door clocks without one would run on UTC, and the
 * access hours with them.
 */
async function withTimeZone(records: SettingRecord[], models: Models): Promise<SettingRecord[]> {
  const setting = records.find(({ name }) => name === "time_zone_value");
  if (setting?.value !== DEFAULT_TIME_ZONE_ID) return records;
  const zones = await models.utcTimeZone.getAllByPrm(-new Date().getTimezoneOffset() * 60);
  const zone = isOk(zones) ? zones.data[0] : undefined;
  if (!zone) return records;
  setting.value = zone.id;
  await models.SystemSetting.set(setting);
  return records;
}
