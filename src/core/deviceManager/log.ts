import { Log } from "../../utils/logger.ts";
import { RecurringFailures } from "../../utils/recurringFailures.ts";
import { ModuleLog } from "../moduleLog.ts";

export const log = new ModuleLog("DEVICE_MANAGER");

/** The failures of the searches, which begin anew every few seconds. */
export const failures = new RecurringFailures();

/* The logs for whoever watches the devices come and go. */
export const deviceLog = new Log("DEVICE_MANAGER", process.env.DEVICE_MNG_LOG_LEVEL);
export const usbLog = new Log("USB_SCAN", undefined);
