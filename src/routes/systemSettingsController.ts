/*
 * Stores the language that a signed-in user picks for their own account, and reports a refusal or
 * a failed update under separate keys.
 */
import { models } from "../models/index.ts";
import { isOk } from "../utils/response.ts";
import { recordOf, text } from "./frame/fields.ts";
import { route, withStatus } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

/** The language of one's own pages; the next login hands it back to the browser. */
router.put(
  "/change-language",
  route("SYSTEM_SETTING", "LANGUAGE_UPDATE", "always", async ({ body, user }) => {
    const { lang } = recordOf(body, { lang: text }, "SYSTEM_SETTINGS_ERROR_EMPTY_DATA");
    // The field check asks for text; this one also turns away an empty string and a request
    // without a user.
    if (!lang || !user) return { key: "SYSTEM_SETTINGS_ERROR_EMPTY_DATA" };
    const changed = await models.User.changeLanguage(user, lang);
    if (isOk(changed)) return { key: "LANG_UPDATE_OK" };
    return { key: "LANG_UPDATE_ERROR", details: withStatus(changed) };
  }),
);
