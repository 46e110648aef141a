import { attempt, type BasicResponse, failure } from "../../utils/response.ts";
import { __SystemSettings } from "../global.ts";

export function setting(name: string): unknown {
  return __SystemSettings?.values.get(name)?.v;
}

export function storeSetting(name: string, value: string): Promise<BasicResponse> {
  return attempt(async () => {
    const stored = await __SystemSettings?.values.get(name)?.set?.(value);
    return stored ?? failure("ERROR_NOT_FOUND", "setting not found");
  });
}
