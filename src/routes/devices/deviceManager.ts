import type { Request } from "express";
import type { Controller } from "../../core/controllerClass.ts";
import type {
  ConverterChanges,
  ConverterDescription,
  Convertor,
  LineRecord,
} from "../../core/converterClass.ts";
import type { ConverterRow, NewConverter } from "../../models/converter.ts";
import type { BasicResponse } from "../../utils/response.ts";
import { idOf } from "../read.ts";

export interface ConverterEntry {
  info: ConverterDescription;
  props: Convertor["props"];
  line: LineRecord;
}

export interface DeviceManager {
  readonly converter: {
    readonly workList: Map<number, Convertor>;
    getController(id: unknown): Controller | undefined;
    getlist(): ConverterEntry[];
  };
  readonly connectionSettings: { proxy: { keysArr: string[] } };
  getMode(): string;
  setMode(mode: unknown): BasicResponse;
  createConverter(
    fields: NewConverter,
    options?: { restore?: boolean },
  ): Promise<BasicResponse<ConverterRow>>;
  updateConverter(id: number, changes: ConverterChanges): Promise<BasicResponse>;
  deleteConverter(id: number): Promise<BasicResponse>;
}

export function deviceManager({ core }: Request): DeviceManager {
  if (!core.DeviceManager) throw new Error("The device manager hasn't started");
  return core.DeviceManager as unknown as DeviceManager;
}

export function pooledConverter(request: Request, id: unknown): Convertor | undefined {
  return deviceManager(request).converter.workList.get(idOf(id));
}
