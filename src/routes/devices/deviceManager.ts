import type { Request } from "express";
import type { ConvertorClass } from "../../core/converterClass.ts";
import type { VantelDeviceMangager } from "../../core/deviceManager.ts";
import { idOf } from "../frame/read.ts";
import { serviceOf } from "../frame/service.ts";

export function deviceManager(request: Request): VantelDeviceMangager {
  return serviceOf(request, "DeviceManager");
}

export function pooledConverter(request: Request, id: unknown): ConvertorClass | undefined {
  return deviceManager(request).converter.workList.get(idOf(id));
}
