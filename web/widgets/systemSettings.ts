import type { SettingName, SettingValues } from "../../src/core/settings.ts";
import type { Settings } from "../../src/routes/SysytemSettingsController.ts";
import { Turns } from "../../src/utils/turns.ts";
import { type Command, runCommand } from "../runtime/command.ts";
import { getRecord } from "../runtime/requests.ts";

const changes = new Turns();

/** Changes settings, one after another, so that the last choice holds. True once the server has taken them. */
export function putSystemSettings(
  values: SettingValues,
  telling: Pick<Command<unknown>, "button" | "message"> = {},
): Promise<boolean> {
  return changes.take("settings", async () => {
    const reply = await runCommand({ url: "system-settings", method: "PUT", data: values, ...telling });
    return reply !== undefined;
  });
}

/** What the server has once the changes before are through. Nothing after a failure. */
export function pullSystemSettings(): Promise<Settings | undefined> {
  return changes.take("settings", () => getRecord<Settings>("system-settings"));
}

/** The control of a setting has its name, with hyphens. */
export function controlName(setting: SettingName): string {
  return setting.replaceAll("_", "-");
}
