import type { BasicResponse } from "../../utils/response.ts";
import type { Bus, Controller } from "../controller/types.ts";
import type { ConverterState, LineType } from "../vantelTypes.ts";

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

/** The stored properties of a converter. Those that are absent or empty take their defaults. */
export interface ConverterFields {
  id?: number;
  name?: string | null;
  desc?: string | null;
  /** Whether it was added to the system, and not only found. */
  inSystem?: boolean;
  state?: ConverterState | null;
  serial?: string | null;
  /** Of the USB adapter, by which a device is known on whatever port it appears. */
  usbSerial?: string | null;
  type?: string | null;
}

/** An operator's command on its way to a controller. */
export interface QueueEntry {
  readonly controllerId: number;
  /** Takes the controller's object and the line as they are when its turn comes. */
  readonly function: (controller: Controller, bus: Bus) => Promise<BasicResponse>;
  /** It changes the door or the controller, and must not reach either during an evacuation. */
  readonly fireLock: boolean;
  /** When it was queued. */
  readonly timestamp: number;
  /**
   * Somebody waits for the result. Such a command is refused when it can't be sent soon; the others stay in the
   * queue whatever happens to the line.
   */
  readonly isAwaited: boolean;
  readonly callback: (result: BasicResponse) => void;
}
