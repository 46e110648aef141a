/*
 * Fills the registry with the long-lived services, in an ordered list of asynchronous steps. The
 * steps share nothing but the `core` object: the settings stored by the first serve the backups
 * later, and the access gate serves the devices and the photo verification. Where an init reports
 * failure in its result, that is only logged and the work goes on, whereas a thrown error rejects
 * the step.
 */
import { AccessGateWayClass } from "../core/accessGatewayClass.ts";
import { BackupSystemClass } from "../core/backupSytemClass.ts";
import { removeUploads } from "../core/databaseLoad.ts";
import { DbMaintenanceClass } from "../core/dbMaintenanceClass.ts";
import { VantelDeviceMangager } from "../core/deviceManager.ts";
import { FotoVerificationClass } from "../core/foroverificaionClass.ts";
import { assaignSystemSettings } from "../core/global.ts";
import { ModuleLog } from "../core/moduleLog.ts";
import type { Core } from "../core/registry.ts";
import { RewriteIdentifierClass } from "../core/rewriteCardClass.ts";
import type { MessageKey } from "../core/systemLogMessage.ts";
import { SytemSettingsClass } from "../core/systemSettingsClass.ts";
import { SystemUserClass } from "../core/systemUserClass.ts";
import { WorkersMangementHandlerClass } from "../core/workersManagment.ts";
import { models } from "../models/index.ts";
import { type BasicResponse, isOk } from "../utils/response.ts";
import { socketRefusal } from "./access.ts";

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
    tell(await accessGate.init(), "INIT_ACCESS_GATE_WAY_OK", "INIT_ACCESS_GATE_WAY_ERROR");
    core.DeviceManager = new VantelDeviceMangager({ models, accessGate });
    await core.DeviceManager.init();
    // Both work on the cards of the device manager, so they come after it has been made and
    // initialised.
    core.WorkersMangement = new WorkersMangementHandlerClass(models, core.DeviceManager.cards);
    core.RewriteIdentifier = new RewriteIdentifierClass(models, core.DeviceManager.cards);
  },
  async (core) => {
    const { SystemLogHandler, SytemSettings } = core;
    // No step here makes the journal, so it has to be in the registry beforehand.
    if (!SystemLogHandler || !SytemSettings) throw new Error("Backups need the settings and the journal.");
    core.backupSystem = new BackupSystemClass(SytemSettings);
    tell(await core.backupSystem.init(), "BACKUP_INIT_SYSTEM_OK", "BACKUP_INIT_SYSTEM_ERROR");
    await removeUploads();
    // Maintenance receives the backup system itself, hence its place after it.
    core.dbMaintenance = new DbMaintenanceClass(SytemSettings, SystemLogHandler, core.backupSystem);
    await core.dbMaintenance.init();
  },
  async (core) => {
    // The callback binds the registry and the path, so the service has to pass only the handshake.
    core.FotoVerification = new FotoVerificationClass(models, core.AccessGateWay, (handshake) =>
      socketRefusal(core, "/fotoverification/connection", handshake),
    );
    const begun = await core.FotoVerification.init();
    const details = `  STATUS: [${begun.status}]   MESSAGE: [${begun}]`;
    // Unlike `tell`, this logs the details on success too, and only the last argument differs.
    log.console("INIT_CORE", "FOTOVERIFICATION_INIT_STATUS", details, isOk(begun) ? undefined : "ERROR");
  },
  (core) => {
    core.SystemUser = new SystemUserClass();
    core.SystemUser.init();
  },
];

/**
 * Doesn't throw on a failed result, so the service stays in the registry and the step continues.
 */
function tell(result: BasicResponse, done: MessageKey, failed: MessageKey): void {
  if (isOk(result)) log.console("INIT_CORE", done);
  else log.console("INIT_CORE", failed, `  STATUS: [${result.status}]  MESSAGE: [${result.message}]`);
}
