import type { FireAlarm } from "../accessGatewayClass.ts";
import { EventType } from "../vantel_event_info.ts";
import { doorTimeOf, type JournalRecord } from "./journalEvents.ts";
import { log } from "./log.ts";
import type { Controller } from "./types.ts";

const FIRE_EVENT_MAX_AGE_MS = 60_000;

/** Why a controller went into evacuation or left it. Odd codes are for going in. */
const FIRE_EVENT_REASON = [
  "Off by command",
  "On by command",
  "Off by sensor Fire",
  "On by sensor Fire",
  "Off by temperature sensor",
  "On by temperature sensor",
];
const ON_BY_COMMAND = 1;

/** The bits of the state that comes with a fire event. */
const FIRE_EVENT_STATES = ["ON", "FIRE", "TEMP", "CMD"];

/** People may be in danger: their doors wait neither for the database nor for anything else on the line. */
export function lookForFires(controller: Controller, records: readonly JournalRecord[]): void {
  for (const record of records) {
    const { type, flags } = record;
    if (type.code === EventType.EVENT_REBOOT) handleRestart(controller);
    if (type.code === EventType.EVENT_FIRE)
      handleFireEvent(controller, { flags, time: doorTimeOf(record, controller) });
  }
}

/** All that the controller had written by then has been looked through. */
export function endLookingForFires(controller: Controller, at: number): void {
  const { lateFireAlarm } = controller;
  controller.firesKnownAt = Math.max(controller.firesKnownAt, at);
  controller.lateFireAlarm = undefined;
  if (lateFireAlarm) raise(controller, lateFireAlarm);
}

/** Whether a controller was in evacuation when it wrote the last record that tells of it. */
export function isEvacuating({ type_num, flags }: { type_num: number; flags: number | null }): boolean {
  return type_num === EventType.EVENT_FIRE && isGoingIn(flags);
}

/**
 * Takes over what a controller reports of its evacuation. One that has begun without us puts the whole site into
 * fire mode, unless that was long ago. The time is the controller's own, as if its clock showed UTC.
 */
export function handleFireEvent(
  controller: Controller,
  { flags = 0, time }: { flags?: number | null; time?: number | null },
): void {
  const { props } = controller;
  const reason = (flags ?? 0) & 0xff;
  const reasonName = FIRE_EVENT_REASON[reason] ?? `Unknown reason ${reason}`;
  const states = FIRE_EVENT_STATES.filter((_, bit) => (flags ?? 0) & (0x100 << bit));
  const now = Date.now();
  const age = time ? now + (props.utcTimeZone.GMTOffset ?? 0) - time : Number.NaN;
  // A lost line can have kept us from it.
  const isFresh =
    age >= -FIRE_EVENT_MAX_AGE_MS && age <= FIRE_EVENT_MAX_AGE_MS + now - controller.firesKnownAt;
  const isOn = isGoingIn(flags);

  controller.fireState = isOn ? 1 : 0;
  controller.modes.update({ fireMode: isOn });
  if (!isOn) controller.lateFireAlarm = undefined;
  log.report(
    "FIRE_EVENT",
    "FIRE_EVENT_INFO",
    ` CONTROLLER S/N: [${props.serial}] REASON: [${reasonName}] FLAGS: [Fire[${states.join(",") || "Norm"}]] FRESH: [${isFresh}]`,
  );
  if (!isOn || reason === ON_BY_COMMAND || !isFresh) return;
  const alarm = { controllerId: props.id, serial: props.serial, reason, reasonName };
  // Of an older one the next records may tell the end.
  if (age > FIRE_EVENT_MAX_AGE_MS) controller.lateFireAlarm = alarm;
  else raise(controller, alarm);
}

/** A controller that has restarted is out of evacuation, whatever it was told before, and its door is locked. */
function handleRestart(controller: Controller): void {
  controller.fireState = 0;
  controller.modes.update({ fireMode: false });
  controller.lateFireAlarm = undefined;
  controller.lastFireCmdStamp = 0;
  controller.fireOnPending = true;
}

function isGoingIn(flags: number | null): boolean {
  return ((flags ?? 0) & 1) === 1;
}

function raise({ services }: Controller, alarm: FireAlarm): void {
  try {
    services.accessGate.eventTransmiter.transmitFireAlarm(alarm);
  } catch (error) {
    // Whoever listens must not keep the rest of the journal from being read.
    log.fault("FIRE_EVENT", error);
  }
}
