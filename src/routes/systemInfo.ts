/*
 * Builds a snapshot of the system for each request and returns it. One route also writes the
 * snapshot through sysInfoSnapshot, the other also hands it to telemetry.
 */
import { ModuleLog } from "../core/moduleLog.ts";
import { buildSnapshot, sendTelemetry, sysInfoSnapshot } from "../core/systemInfo.ts";
import { models } from "../models/index.ts";
import { isOk } from "../utils/response.ts";
import type { Json } from "./frame/json.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const log = new ModuleLog("SYSTEM_INFO");

/**
 * Derived from buildSnapshot, so the type follows whatever that function returns.
 */
export type SystemInfo = Json<Awaited<ReturnType<typeof buildSnapshot>>>;

export const router = createRouter();

router.get(
  "/sysinfo",
  route("SYSTEM_INFO", "SYSTEM_INFO_INFO", "exceptions", async ({ core, headers }) => {
    const snapshot = await buildSnapshot(models, core, headers);
    const written = await sysInfoSnapshot.write(snapshot);
    // A failed write is logged and goes no further: the caller still gets the snapshot.
    if (!isOk(written)) log.fault("SYSTEM_INFO_INFO", written);
    return { key: "SYSTEM_LOG_GET_OK", data: snapshot };
  }),
);

router.get(
  "/sysinfosend",
  route("SYSTEM_INFO", "SYSTEM_INFO_INFO", "exceptions", async ({ core, headers, query }) => {
    const { TELEMETRY_HOST } = process.env;
    // Checked before the snapshot is built, so an installation without a host does no needless
    // work.
    if (!TELEMETRY_HOST) return { key: "ERROR", details: " MESSAGE: [TELEMETRY_HOST is not set]" };
    const snapshot = await buildSnapshot(models, core, headers);
    // Not awaited, so the reply neither waits for the sending nor tells how it ended.
    void sendTelemetry(TELEMETRY_HOST, snapshot, String(query.errorinfo));
    return { key: "SYSTEM_LOG_GET_OK", data: snapshot };
  }),
);
