/** The controllers behind a converter: what is known of them, and everything that is done with them. */
export {
  controllerEventDedupKey,
  eventDedupTimeTolerance,
  fixFutureEventTime,
  normalizeEventReadPointer,
  planFullEventRing,
} from "./controller/eventRing.ts";
export { parseControllerInfo, pushBasicInfo } from "./controller/passport.ts";
export * from "./controller/synchronisation.ts";
export type {
  Bus,
  Controller,
  ControllerInfo,
  ControllerManager,
  ControllerServices,
  Line,
  LockTimes,
  ModeValues,
  Passport,
  ScanRecord,
} from "./controller/types.ts";
export { ControllerBusyOperations, ControllerConnSt } from "./controller/types.ts";
