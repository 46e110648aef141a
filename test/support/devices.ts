import { setTimeout as delay } from "node:timers/promises";
import type { Controller as SimulatedController, Site } from "../../simulator/index.ts";
import { AccessGateWayClass } from "../../src/core/accessGatewayClass.ts";
import { Controller, ControllerManager, type ControllerServices } from "../../src/core/controllerClass.ts";
import { type ConverterFields, ConvertorClass, type LineRecord } from "../../src/core/converterClass.ts";
import { ControllerTypeNum } from "../../src/core/vantelTypes.ts";
import type { Engine } from "../../src/models/database/connection.ts";
import { openModels } from "../../src/models/database/open.ts";
import { Evacuation } from "../../src/models/evacuation.ts";
import type { Models } from "../../src/models/registry.ts";
import { unwrap } from "../../src/utils/response.ts";

type Place = Pick<LineRecord, "type" | "address" | "port">;

/** Stores the converter of a simulated site, with its controllers. Answers their ids by address. */
export async function storeDevices(engine: Engine, site: Site): Promise<Map<number, number>> {
  const models = await openModels(engine);
  const { ids } = await store(models, site, tcpPlace(site));
  await models.connection.close();
  return ids;
}

async function store(models: Models, site: Site, { address, port, type }: Place) {
  const row = await models.Converter.table.insert({ address, port, connType: type, state: "ACTIVE" });
  const ids = new Map<number, number>();
  for (const { address, serial, type } of site.controllers) {
    const fields = { idOnBus: address, serial, type: ControllerTypeNum[type] };
    ids.set(address, unwrap(await models.Controller.add(fields, row.id)).id);
  }
  return { row, ids };
}

export function tcpPlace({ port }: { port: number }): Place {
  return { type: "TCP", address: "127.0.0.1", port };
}

/** Adds a simulated converter with its controllers to the system, and drives it. */
export async function driveSite(models: Models, site: Site, place = tcpPlace(site)): Promise<ConvertorClass> {
  const { row } = await store(models, site, place);
  const converter = driveConverter(driverServices(models), row, place);
  const { listMap } = converter.controllersManager;
  const online = () => [...listMap.values()].filter(({ status }) => status === "ONLINE");
  while (online().length < site.controllers.length) await delay(10);
  return converter;
}

/** What the driver takes from the rest of the server. The access gate is ready, though it has read nothing. */
export function driverServices(models: Models): ControllerServices {
  const accessGate = new AccessGateWayClass(models);
  accessGate.isReady = true;
  return { models, accessGate };
}

/** Drives a stored converter. Its controllers have yet to be reached. */
export function driveConverter(
  services: ControllerServices,
  row: ConverterFields,
  place: Place,
): ConvertorClass {
  const converter = new ConvertorClass(services, { num: 1, client: "0.0.0.0", ...place });
  converter.initConverter({ ...row, inSystem: true });
  return converter;
}

/** A test that leaves its doors in a fire would have those of the next one held open. */
export function forgetEvacuations(models: Models): void {
  Object.assign(models, { Evacuation: new Evacuation(models.Evacuation.table, models) });
}

export function controllerOf({ controllersManager }: ConvertorClass, serial: number): Controller {
  const controllers = [...controllersManager.listMap.values()];
  const found = controllers.find(({ props }) => Number(props.serial) === serial);
  if (!found) throw new Error(`There is no controller ${serial}`);
  return found;
}

type ControllerFields = Partial<ConstructorParameters<typeof Controller>[0]>;

/** A converter that nobody polls. */
export function idleConverter(models: Models, props: ConverterFields): ConvertorClass {
  const line = { num: 1, type: "TCP", address: "10.0.0.5", port: 1000, client: "0.0.0.0" } as const;
  const converter = new ConvertorClass({ models, accessGate: new AccessGateWayClass(models) }, line);
  converter.props.update(props);
  converter.controllersManager = new ControllerManager(converter.props.id, converter.services);
  return converter;
}

export function listController({ controllersManager, services }: ConvertorClass, fields: ControllerFields) {
  const controller = new Controller({ id: 1, serial: null, inSystem: true, ...fields }, services);
  controllersManager.listMap.set(controller.props.id, controller);
  return controller;
}

/** The clock of a simulated controller begins anew, with the year 2000. */
export function loseClock(controller: SimulatedController): void {
  controller.memory(0xd0, 0).set([0, 0, 0, 6, 1, 1, 0]);
}
