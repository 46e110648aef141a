/*
 * Reports the application's version; the branch, hash and snapshot beside it are fixed texts.
 */
import { APP_VERSION } from "../core/global.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

router.get(
  "/version",
  route("VERSION", "VERSION_GET", "exceptions", () => ({
    key: "VERSION_INFO_GET_OK",
    data: { branch: "HEAD", hash: "00000000", version: APP_VERSION, snapshot: "------" },
  })),
);
