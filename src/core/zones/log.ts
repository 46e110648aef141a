/*
 * Makes the one log, tagged ENTITY, that importing modules share.
 */
import { ModuleLog } from "../moduleLog.ts";

export const log = new ModuleLog("ENTITY");
