/*
 * Serves the system settings over HTTP: read them, change several at once, or reset them to
 * defaults. Each handler takes the settings object from the request's `core`, answers with an
 * error key if it is absent, and turns the outcome into a key with data or details.
 */
import type { SettingName } from "../core/settings.ts";
import type { SettingRecord } from "../models/systemSettingsModel.ts";
import { isOk } from "../utils/response.ts";
import { hasBody } from "./frame/read.ts";
import { route, withStatus } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

/** A refusal has none, so that any may be missing. */
export type Settings = Partial<Record<SettingName, SettingRecord>>;

export const router = createRouter();

router.get(
  "/system-settings",
  route("SYSTEM_SETTING", "SYSTEM_SETTING_GET", "failures", ({ core: { SytemSettings } }) => {
    if (!SytemSettings) return { key: "SYSTEM_SETTINGS_GET_ERROR_INVALID_DATA" };
    // Only `props` of each record goes out: a pair `["a", { props: p }]` ends up as `{ a: p }` in
    // the answer.
    const records = [...SytemSettings.values].map(([name, { props }]) => [name, props]);
    return { key: "SYSTEM_SETTINGS_GET_OK", data: Object.fromEntries(records) };
  }),
);

router.put(
  "/system-settings",
  route("SYSTEM_SETTING", "SYSTEM_SETTINGS_UPDATE", "always", async (request) => {
    const { SytemSettings } = request.core;
    if (!SytemSettings || !hasBody(request)) return { key: "SYSTEM_SETTINGS_UPDATE_ERROR_INVALID_DATA" };
    const changed = await SytemSettings.setBatch(request.body);
    // `data` here is the whole model response, status included, unlike the plain object by name
    // that the GET route sends.
    if (isOk(changed)) return { key: "SYSTEM_SETTINGS_UPDATE_OK", data: changed };
    return { key: "SYSTEM_SETTINGS_UPDATE_ERROR", details: withStatus(changed) };
  }),
);

router.post(
  "/system-settings/default",
  route("SYSTEM_SETTING", "SETTINGS_TO_DEFAULT_SET", "always", async ({ core: { SytemSettings } }) => {
    if (!SytemSettings) return { key: "SYSTEM_SETTINGS_TO_DEFAULT_SET_ERROR_INVALID_DATA" };
    const reset = await SytemSettings.setToDefault();
    if (isOk(reset)) return { key: "SYSTEM_SETTINGS_TO_DEFAULT_SET_OK", data: reset };
    return { key: "SYSTEM_SETTINGS_TO_DEFAULT_SET_ERROR", details: withStatus(reset) };
  }),
);
