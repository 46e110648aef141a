import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { assaignSystemSettings } from "../core/global.ts";
import { ModuleLog } from "../core/moduleLog.ts";
import type { Core } from "../core/registry.ts";
import { SytemSettingsClass } from "../core/systemSettingsClass.ts";
import { SystemUserClass } from "../core/systemUserClass.ts";
import { WorkersMangementHandlerClass } from "../core/workersManagment.ts";
import { models } from "../models/index.ts";
import { isOk } from "../utils/response.ts";

/** Makes one service, or a few that belong together, and puts them into the registry. */
export type CoreStep = (core: Core) => void | Promise<void>;

const log = new ModuleLog("APP");

/** Every step relies on those before it, and starts when they have finished. */
export const coreSteps: CoreStep[] = [
  async (core) => {
    core.SytemSettings = await SytemSettingsClass.build(models);
    assaignSystemSettings(core.SytemSettings);
  },
  async (core) => {
    const accessGate = new AccessGateWayClass(models);
    core.AccessGateWay = accessGate;
    const result = await accessGate.init();
    const details = `  STATUS: [${result.status}]  MESSAGE: [${result.message}]`;
    if (isOk(result)) log.console("INIT_CORE", "INIT_ACCESS_GATE_WAY_OK");
    else log.console("INIT_CORE", "INIT_ACCESS_GATE_WAY_ERROR", details);
    core.DeviceManager = new VantelDeviceMangager({ models, accessGate });
    await core.DeviceManager.init();
    core.WorkersMangement = new WorkersMangementHandlerClass(models, core.DeviceManager.cards);
  },
  (core) => {
    core.SystemUser = new SystemUserClass();
    core.SystemUser.init();
  },
];
