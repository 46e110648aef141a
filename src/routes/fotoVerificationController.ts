import type { FVSnaphot } from "../core/foroverificaionClass.ts";
import { isOk } from "../utils/response.ts";
import type { Json } from "./frame/json.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const FOTO_VERIFICATION = "FOTO_VERIFICATION_CONTROLLER";

/** Snapshots that a screen shows when it opens, unless it asks for more. */
const FIRST_PAGE = 10;

export type Snapshot = Json<FVSnaphot>;

/** Where a screen finds the socket. */
export interface ScreenConnection {
  port: number | null;
  /** The value as it stands in the configuration. */
  reconnectTimeMs: string | number;
}

export const router = createRouter();

router.post(
  "/fotoverification/event",
  route(FOTO_VERIFICATION, "EVENTS", "exceptions", async ({ core, body }) => {
    const asked = Number.parseInt(body.limit, 10);
    const read = await core.FotoVerification?.getEvents(body, asked > 0 ? asked : FIRST_PAGE);
    return read && isOk(read) ? { key: "FV_GET_OK", data: read.data } : { key: "FV_GET_ERROR" };
  }),
);

router.get(
  "/fotoverification/connection",
  route(FOTO_VERIFICATION, "CONNECTION", "exceptions", ({ core }) => {
    const { port = null } = core.FotoVerification?.info ?? {};
    const reconnectTimeMs = process.env.FOTOVERIFICATION_RECONECT_FRONT_TIME || 2;
    const data: ScreenConnection = { port, reconnectTimeMs };
    return { key: "FV_GET_OK", data };
  }),
);
