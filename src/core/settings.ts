import { attempt, type BasicResponse, failure } from "../utils/response.ts";
import { __SystemSettings, type Settings } from "./global.ts";

/** Name, type and value of every setting, in the order in which a new database gets them. */
const defaults = [
  ["auto_add_unknown_id", "boolean", "true"],
  ["idtnf_def_act_state", "boolean", "true"],
  ["idtnf_def_period", "number", "7889229000"],
  ["idtnf_max_period", "number", "0"],
  ["dep_inheritance_mode", "boolean", "true"],
  ["entity_inheritance_mode", "boolean", "true"],
  ["access_mngr_auto_upd_state", "boolean", "false"],
  ["access_mngr_auto_upd_period", "number", "86400000"],
  ["auto_build_access_rule", "boolean", "true"],
  ["backup_system_schedule", "string", "0 0 * * *"],
  ["backup_system_state", "string", "ACTIVE"],
  ["controller_auto_clear_after_add", "boolean", "true"],
  ["auto_sync_time_zone", "boolean", "true"],
  ["auto_sync_identifiers", "boolean", "true"],
  ["tcp_server_state", "boolean", "true"],
  ["tcp_server_port", "number", "25000"],
  ["tcp_proxi_state", "boolean", "false"],
  ["tcp_proxi_ip", "string", "proxy.invalid"],
  ["tcp_proxi_port", "number", "25001"],
  ["time_zone_state", "boolean", "true"],
  ["time_zone_value", "number", "666"],
  ["display_em_marine_format", "boolean", "true"],
  ["display_dallas_format", "boolean", "false"],
  ["display_decimal_format", "boolean", "false"],
  ["display_code_format", "boolean", "false"],
  ["display_employee_sex", "boolean", "false"],
  ["dbmaint_schedule", "string", "0 0 * * *"],
  ["dbmaint_state", "string", "DISACTIVE"],
  ["dbmaint_last_run", "string", ""],
  ["rotation_log_size", "number", "100000"],
  ["rotation_evnt_size", "number", "1000000"],
  ["rotation_pass_size", "number", "1000000"],
  ["rotation_sync_size", "number", "10000"],
  ["display_extra_employee_info", "boolean", "false"],
  ["max_last_event_age", "number", "0"],
  ["max_backups_age", "number", "2592000000"],
  ["max_logs_age", "number", "2592000000"],
  ["rotation_cntrl_events_size", "number", "20000"],
  ["usb_adapters_excluded", "string", "[]"],
] as const;

interface Types {
  boolean: boolean;
  number: number;
  string: string;
}

type Values = { [Setting in (typeof defaults)[number] as Setting[0]]: Types[Setting[1]] };

export type SettingName = keyof Values;
export type SettingValues = Partial<Values>;

/** The value in force. There is none before the settings have been read, or when they couldn't be. */
export function setting<Name extends SettingName>(
  name: Name,
  settings: Settings | undefined = __SystemSettings,
): Values[Name] | undefined {
  return settings?.values.get(name)?.v as Values[Name] | undefined;
}

/** Changes it in the table first, and then for everybody who reads it. */
export function changeSetting(
  name: SettingName,
  value: string,
  settings: Settings | undefined = __SystemSettings,
): Promise<BasicResponse> {
  return attempt(async () => {
    const changed = await settings?.values.get(name)?.set?.(value);
    return changed ?? failure("ERROR_NOT_FOUND", "setting not found");
  });
}

export const SystemSettingDeafultBin = defaults.map(([name, dataType, value]) => ({
  name,
  dataType,
  value,
  groupId: 0,
}));
