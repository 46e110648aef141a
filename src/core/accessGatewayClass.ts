import { EventEmitter } from "node:events";
import { type BasicResponse, failure } from "../utils/response.ts";

/** A controller that went into evacuation by itself. */
export interface FireAlarm {
  controllerId: number;
  serial: string | number | null;
  reason: number;
  reasonName: string;
}

/** What happened at a door, as its controller tells it. */
export interface IncomingEvent {
  cntrlId: number;
  code: string | null;
  direction: number;
  /** Epoch milliseconds. */
  time: number;
  type: { code: number; name?: string };
  utcTimeZoneInfo: { id: number };
  isWeigandMode: boolean | null;
}

/** Tells the rest of the server what happens at the doors. */
export class AGWEventGeneratorClass extends EventEmitter {
  static readonly EVENT_TYPES = Object.freeze({
    AGW_ACCESS_EVENT: "AGW_ACCESS_EVENT",
    AGW_FIRE_ALARM: "AGW_FIRE_ALARM",
  });

  transmitFireAlarm(alarm: FireAlarm): void {
    this.emit(AGWEventGeneratorClass.EVENT_TYPES.AGW_FIRE_ALARM, alarm);
  }
}

/** The way of every access event from the controllers into the access journal, which isn't there yet. */
export class AccessGateWayClass {
  readonly eventTransmiter = new AGWEventGeneratorClass();
  readonly isReady = false;

  pushEvent(_event: IncomingEvent): BasicResponse {
    return failure("ERROR_NOT_READY", "Access gateway is not ready");
  }
}
