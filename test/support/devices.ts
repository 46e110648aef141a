import { AccessGateWayClass } from "../../src/core/accessGatewayClass.ts";
import { Controller, ControllerManager } from "../../src/core/controllerClass.ts";
import { type ConverterFields, ConvertorClass } from "../../src/core/converterClass.ts";
import type { Models } from "../../src/models/registry.ts";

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
