import type { Site } from "../../simulator/index.ts";
import { AccessGateWayClass } from "../../src/core/accessGatewayClass.ts";
import { Controller, ControllerManager } from "../../src/core/controllerClass.ts";
import { type ConverterFields, ConvertorClass } from "../../src/core/converterClass.ts";
import { ControllerTypeNum } from "../../src/core/vantelTypes.ts";
import type { Engine } from "../../src/models/database/connection.ts";
import { openModels } from "../../src/models/database/open.ts";
import type { Models } from "../../src/models/registry.ts";
import { unwrap } from "../../src/utils/response.ts";

/** Stores the converter of a simulated site, with its controllers. Answers their ids by address. */
export async function storeDevices(engine: Engine, site: Site): Promise<Map<number, number>> {
  const models = await openModels(engine);
  const line = { address: "127.0.0.1", port: site.port, connType: "TCP", state: "ACTIVE" };
  const converter = await models.Converter.table.insert(line);
  const ids = new Map<number, number>();
  for (const { address, serial, type } of site.controllers) {
    const fields = { idOnBus: address, serial, type: ControllerTypeNum[type] };
    ids.set(address, unwrap(await models.Controller.add(fields, converter.id)).id);
  }
  await models.connection.close();
  return ids;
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
