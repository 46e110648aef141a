import { route } from "./route.ts";
import { createRouter } from "./router.ts";

export const router = createRouter();

router.get(
  "/langs",
  route("LANG", "LANG_LIST_GET", "failures", ({ lang }) => ({ key: "LANG_GET_OK", data: [...lang.keys()] })),
);

router.get(
  "/langs/:langName",
  route("LANG", "LANG_GET", "failures", ({ lang, params }) => {
    const pack = lang.get(String(params.langName));
    return pack ? { key: "LANG_GET_OK", data: pack } : { key: "LANG_GET_ERROR_NOT_FOUND" };
  }),
);
