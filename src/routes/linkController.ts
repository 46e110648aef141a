/*
 * Answers `GET /link` with the machine's address, and with the port and protocol read from the
 * environment on each request.
 */
import { ownAddress } from "../utils/ownAddress.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

/** Where other computers reach the system. */
router.get(
  "/link",
  route("LINK", "LINK_GET", "exceptions", () => ({
    key: "LINK_GET_OK",
    data: { ip: ownAddress(), port: process.env.PORT, protocol: process.env.PROTOCOL_THREAD },
  })),
);
