import { createHash } from "node:crypto";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

router.get(
  "/langs",
  route("LANG", "LANG_LIST_GET", "failures", ({ lang }) => ({ key: "LANG_GET_OK", data: [...lang.keys()] })),
);

router.get(
  "/langs/:langName",
  // Anybody may ask: rows about languages that aren't there could push the others out of the journal.
  route("LANG", "LANG_GET", "exceptions", ({ lang, params }, { response }) => {
    const pack = lang.get(String(params.langName));
    if (!pack) return { key: "LANG_GET_ERROR_NOT_FOUND" };
    // The envelope carries the time, so that it alone would never let a browser keep the pack.
    response.set("ETag", `W/"${createHash("sha256").update(JSON.stringify(pack)).digest("base64url")}"`);
    return { key: "LANG_GET_OK", data: pack };
  }),
);
