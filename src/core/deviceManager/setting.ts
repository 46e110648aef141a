import { __SystemSettings } from "../global.ts";

export function setting(name: string): unknown {
  return __SystemSettings?.values.get(name)?.v;
}
