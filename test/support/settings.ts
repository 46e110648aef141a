import { assaignSystemSettings } from "../../src/core/global.ts";

/** Puts runtime settings into force that nothing stores. */
export function useSettings(settings: Record<string, unknown>): void {
  assaignSystemSettings({
    values: new Map(Object.entries(settings).map(([name, v]) => [name, { v }])),
  });
}
