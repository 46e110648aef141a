import type { Request } from "express";
import type { ConvertorClass } from "../../core/converterClass.ts";
import type { VantelDeviceMangager } from "../../core/deviceManager.ts";
import { idOf } from "../frame/read.ts";

export function deviceManager({ core }: Request): VantelDeviceMangager {
  if (!core.DeviceManager) throw new Error("The device manager hasn't started");
  return core.DeviceManager;
}

export function pooledConverter(request: Request, id: unknown): ConvertorClass | undefined {
  return deviceManager(request).converter.workList.get(idOf(id));
}
