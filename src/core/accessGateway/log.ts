/*
 * Gives the access gateway's modules one shared log under one name.
 */
import { ModuleLog } from "../moduleLog.ts";

export const log = new ModuleLog("ACCESS_GATE_WAY");
