import { buildSnapshot, sendTelemetry, sysInfoSnapshot } from "../core/systemInfo.ts";
import { Log } from "../utils/logger.ts";
import { isOk } from "../utils/response.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const log = new Log("SYSTEM_INFO", process.env.SYSTEM_INFO_LOG_LEVEL);

export const router = createRouter();

router.get(
  "/sysinfo",
  route("SYSTEM_INFO", "SYSTEM_INFO_INFO", "exceptions", async ({ core, headers }) => {
    const snapshot = await buildSnapshot(core, headers);
    const written = await sysInfoSnapshot.write(snapshot);
    if (!isOk(written)) log.error(`Could not write [${sysInfoSnapshot.FILE}] MESSAGE: [${written.message}]`);
    return { key: "SYSTEM_LOG_GET_OK", data: snapshot };
  }),
);

router.get(
  "/sysinfosend",
  route("SYSTEM_INFO", "SYSTEM_INFO_INFO", "exceptions", async ({ core, headers, query }) => {
    const snapshot = await buildSnapshot(core, headers);
    void sendTelemetry(snapshot, String(query.errorinfo));
    return { key: "SYSTEM_LOG_GET_OK", data: snapshot };
  }),
);
