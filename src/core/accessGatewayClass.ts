import { type BasicResponse, failure } from "../utils/response.ts";
import { AGWEventGeneratorClass } from "./accessGateway/eventGenerator.ts";
import type { IncomingEvent, LastAccess } from "./accessGateway/types.ts";

export { AGWEventGeneratorClass } from "./accessGateway/eventGenerator.ts";
export type { AccessEvent, FireAlarm, IncomingEvent, LastAccess } from "./accessGateway/types.ts";

/** The way of every access event from the controllers into the access journal, which isn't there yet. */
export class AccessGateWayClass {
  readonly eventTransmiter = new AGWEventGeneratorClass();
  /** Where everybody was seen last, by the ids of the employees. */
  readonly userMap: ReadonlyMap<number, LastAccess> = new Map();
  /** Until then the controllers keep their journals to themselves. */
  readonly isReady: boolean = false;

  pushEvent(_event: IncomingEvent): BasicResponse {
    return failure("ERROR_NOT_READY", "Access gateway not ready.");
  }
}
