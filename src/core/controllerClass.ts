/** The controllers behind a converter: what is known of them, and everything that is done with them. */

export { isEmptyCardCell, isInvalidCardCode, parseCardMemoryCell } from "./controller/cardCells.ts";
export { getCardsCapacity } from "./controller/cardMemory.ts";
export {
  type Card,
  type CardAction,
  type MakeCardList,
  PeriodsClass,
  removalOf,
  type SyncOrigin,
} from "./controller/cardWork.ts";
export { invokeSmartSyncIdentifiers, smartSyncIdentifiersThread } from "./controller/changedCards.ts";
export { clearAllResourceThread } from "./controller/clearing.ts";
export { Controller } from "./controller/controller.ts";
export {
  getLockParams,
  hasLockTimes,
  hasModes,
  setDoorState,
  setLockParams,
  setMode,
  switchModes,
} from "./controller/door.ts";
export {
  controllerEventDedupKey,
  eventDedupTimeTolerance,
  fixFutureEventTime,
  normalizeEventReadPointer,
  planFullEventRing,
} from "./controller/eventRing.ts";
export { isFireCommandDue, syncFireModeTask } from "./controller/fire.ts";
export { FireReason } from "./controller/fireEvents.ts";
export { checkControllerFirmwareSupported, checkControllerRomForDevice } from "./controller/firmwareCheck.ts";
export { firmwareUpdateControllerK480Vantel, LONGEST_FIRMWARE_DATA } from "./controller/firmwareLoader.ts";
export { isFullWriteDue, syncIdentifiersThread } from "./controller/fullWrite.ts";
export { invokeSyncIdentifiers } from "./controller/fullWriteRequest.ts";
export { syncGenericInfoTask } from "./controller/genericInfo.ts";
export { smartSyncScheduleThread } from "./controller/hours.ts";
export { type ImportOptions, importAllData } from "./controller/importData.ts";
export { syncEventsThread } from "./controller/journal.ts";
export { LongRun, type Run } from "./controller/longRun.ts";
export { maintain } from "./controller/maintenance.ts";
export { type AddedController, ControllerManager } from "./controller/manager.ts";
export { clearMemoryKeepSettings } from "./controller/memoryClear.ts";
export {
  DEFAULT_MODE_PERIODS,
  getModeTimeZones,
  updateModeTimeZones,
} from "./controller/modeZones.ts";
export { parseControllerInfo, pushBasicInfo } from "./controller/passport.ts";
export { isListedRevocation } from "./controller/pendingCards.ts";
export { hasRemovals, isAboutToWrite, isInQuestion, syncDeleteIdentifiers } from "./controller/removals.ts";
export { takeOverDoor } from "./controller/succession.ts";
export type {
  Bus,
  ControllerServices,
  Line,
  LockTimes,
  ModeValues,
  Passport,
  ScanRecord,
} from "./controller/types.ts";
export { ControllerConnSt, REPAIR_TIME_MS } from "./controller/types.ts";
