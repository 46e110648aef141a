import { EventEmitter } from "node:events";
import { log } from "./log.ts";
import type { AccessEvent, FireAlarm } from "./types.ts";

const EVENT_TYPES = Object.freeze({
  AGW_ACCESS_EVENT: "AGW_ACCESS_EVENT",
  AGW_FIRE_ALARM: "AGW_FIRE_ALARM",
});

/** Tells the rest of the server what happens at the doors. The listeners have run when it returns. */
export class AGWEventGeneratorClass extends EventEmitter<{
  AGW_ACCESS_EVENT: [AccessEvent];
  AGW_FIRE_ALARM: [FireAlarm];
}> {
  static readonly EVENT_TYPES = EVENT_TYPES;

  /** Whoever listens must not keep a passage out of the journal. */
  transmit(event: AccessEvent): void {
    try {
      this.emit(EVENT_TYPES.AGW_ACCESS_EVENT, event);
    } catch (error) {
      log.fault("TRANSMIT", error);
    }
  }

  transmitFireAlarm(alarm: FireAlarm): void {
    this.emit(EVENT_TYPES.AGW_FIRE_ALARM, alarm);
  }
}
