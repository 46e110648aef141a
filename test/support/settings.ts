import { assaignSystemSettings } from "../../src/core/global.ts";
import type { SettingName } from "../../src/core/settings.ts";

/** Puts runtime settings into force that nothing stores. */
export function useSettings(settings: Partial<Record<SettingName, unknown>>): void {
  assaignSystemSettings({
    values: new Map(Object.entries(settings).map(([name, v]) => [name, { v }])),
  });
}
