import type { BasicResponse } from "../../utils/response.ts";
import type { Bus, Controller } from "../controller/types.ts";
import type { LineType } from "../vantelTypes.ts";

/** The mode of the whole site, as its converters know it. */
export const ConverteMode = { NORMAL: "NORMAL", FIRE: "FIRE" } as const;

export type ConverteMode = keyof typeof ConverteMode;

/** Where and how a converter is reached. */
export interface LineRecord {
  /** Always 1. */
  num: number;
  type: LineType;
  /** A host, or the path of a serial port. */
  address: string;
  /** A TCP port, or the speed of a serial line. */
  port: number;
  /** Our own end of the line. */
  client: string;
  /** The converter's key at the proxy server: a secret. */
  authKey?: string;
}

/** What is known of the device itself. */
export interface ConverterDescription {
  type?: string;
  serial?: string;
  firmwareVersion?: string;
  mode?: string;
  controllerQty?: number;
  status?: string;
}

/** An operator's command on its way to a controller. */
export interface QueueEntry {
  readonly controllerId: number;
  /** Takes the controller's object and the line as they are when its turn comes. */
  readonly function: (controller: Controller, bus: Bus) => Promise<BasicResponse>;
  /** It changes the door or the controller, and must not reach either during an evacuation. */
  readonly fireLock: boolean;
  /**
   * Why it can't be sent now. Only commands whose sender waits for the result have it: they are refused when
   * the line is lost, or busy for too long. The others stay in the queue.
   */
  readonly refusal?: () => BasicResponse | undefined;
}
