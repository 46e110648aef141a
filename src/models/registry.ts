/*
 * Gathers the model classes in one object and derives from it the type through which their
 * instances are reached. Models use each other through that type, as in
 * `this.models.EmployeesLockMode.table`, and so don't have to import one another's classes.
 * Nothing is instantiated here, and `Connection` is imported as a type only. The entries of the
 * object are not free to be sorted: JavaScript walks such keys in the order in which they are
 * written.
 */
import { AccessGateWayEvent } from "./accessGateWay.ts";
import { Controller } from "./controller.ts";
import { ControllerAction } from "./controllerActionListModel.ts";
import { ControllerEvent } from "./controllerEvent.ts";
import { ControllerMemory } from "./controllerMemory.ts";
import { ControllerSyncLog } from "./controllerSyncLog.ts";
import { Converter } from "./converter.ts";
import type { Connection } from "./database/connection.ts";
import { Department } from "./departments.ts";
import { DepartmentsHasEmployee } from "./departmentsHasEmployees.ts";
import { Employee } from "./employee.ts";
import { EmployeesLockMode } from "./employeesLockMode.ts";
import { EmployeeLog } from "./employeesLog.ts";
import { Entity } from "./entity.ts";
import { Evacuation } from "./evacuation.ts";
import { FireReport } from "./fireReport.ts";
import { FormerPlace } from "./formerPlaces.ts";
import { Identifier } from "./identifier.ts";
import { IdentifierLog } from "./identifiersLog.ts";
import { IdentifierType } from "./identifierTypes.ts";
import { LockTime } from "./lockTimes.ts";
import { ModePeriods } from "./modePeriods.ts";
import { Parameter } from "./parameters.ts";
import { PassPoint } from "./passPoints.ts";
import { Period } from "./periods.ts";
import { ReasonsLockMode } from "./reasonsLockMode.ts";
import { RequestedCardWrite } from "./requestedCardWrite.ts";
import { Schedule } from "./schedules.ts";
import { SysLogEvent } from "./systemLog.ts";
import { SystemSetting } from "./systemSettingsModel.ts";
import { User } from "./user.ts";
import { UsersAuthLinks } from "./usersAuthLinks.ts";
import { utcTimeZone } from "./utcTimeZones.ts";
import { Version } from "./version.ts";
import { WaitingAccessChange } from "./waitingAccessChange.ts";
import { WaitingAccessEvent } from "./waitingAccessEvent.ts";

/** Every table of the system by its model's name, in the order in which default rows are inserted. */
export const modelClasses = {
  AccessGateWayEvent,
  Controller,
  ControllerAction,
  ControllerEvent,
  ControllerMemory,
  ControllerSyncLog,
  Converter,
  Department,
  DepartmentsHasEmployee,
  Employee,
  EmployeesLockMode,
  EmployeeLog,
  Entity,
  Evacuation,
  FireReport,
  FormerPlace,
  Identifier,
  IdentifierType,
  IdentifierLog,
  LockTime,
  ModePeriods,
  Parameter,
  PassPoint,
  Period,
  ReasonsLockMode,
  RequestedCardWrite,
  Schedule,
  SysLogEvent,
  SystemSetting,
  User,
  UsersAuthLinks,
  utcTimeZone,
  Version,
  WaitingAccessChange,
  WaitingAccessEvent,
};

/**
 * Taken from the value itself, so a class that is added to the object or removed from it changes
 * `Models` along with it.
 */
type ModelClasses = typeof modelClasses;

/** Through it every service reaches the tables, and every model the others. It is filled when the database opens. */
export type Models = {
  /**
   * The same key stands for a class in `modelClasses` and for an instance of it here. Keys are
   * carried over as they are spelt, `utcTimeZone` with its small letter included. `readonly`
   * forbids replacing a model, but only at compile time.
   */
  readonly [Name in keyof ModelClasses]: InstanceType<ModelClasses[Name]>;
} & { readonly connection: Connection };
