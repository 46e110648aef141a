/*
 * Declares one shape in which the services travel together from the start-up to the code that
 * handles requests. It has types only, so importing it loads none of the service modules and can't
 * close a circle of imports at run time. Since every member is optional, a reader has to rule out
 * undefined before using one, even when another is already there.
 */
import type { AccessGateWayClass } from "./accessGatewayClass.ts";
import type { BackupSystemClass } from "./backupSytemClass.ts";
import type { DbMaintenanceClass } from "./dbMaintenanceClass.ts";
import type { VantelDeviceMangager } from "./deviceManager.ts";
import type { FotoVerificationClass } from "./foroverificaionClass.ts";
import type { RewriteIdentifierClass } from "./rewriteCardClass.ts";
import type { Catalogue } from "./systemLogMessage.ts";
import type { SytemSettingsClass } from "./systemSettingsClass.ts";
import type { SystemUserClass } from "./systemUserClass.ts";
import type { SystemLogClass } from "./sytemLogClass.ts";
import type { WorkersMangementHandlerClass } from "./workersManagment.ts";

/** The long-lived services. Each is here from the moment when the start-up has made it; every request carries them. */
export interface Core {
  SystemLogHandler?: SystemLogClass;
  SytemSettings?: SytemSettingsClass;
  SystemUser?: SystemUserClass;
  AccessGateWay?: AccessGateWayClass;
  responseAction?: Catalogue;
  DeviceManager?: VantelDeviceMangager;
  FotoVerification?: FotoVerificationClass;
  WorkersMangement?: WorkersMangementHandlerClass;
  RewriteIdentifier?: RewriteIdentifierClass;
  backupSystem?: BackupSystemClass;
  dbMaintenance?: DbMaintenanceClass;
}
