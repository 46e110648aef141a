import type { FireReportRow } from "../../models/fireReport.ts";
import type { Models } from "../../models/registry.ts";
import type { FireAlarm } from "../accessGatewayClass.ts";
import { EventType } from "../vantel_event_info.ts";
import { doorTimeOf, type JournalRecord, ROUNDING_MS } from "./journalEvents.ts";
import { log } from "./log.ts";
import type { Controller } from "./types.ts";

const FIRE_EVENT_MAX_AGE_MS = 60_000;

/** A controller that has restarted tells within so many milliseconds that its fire input is still closed. */
const SENSING_MS = 10_000;

/** Why a controller went into evacuation or left it. Odd codes are for going in. */
const FIRE_EVENT_REASON = [
  "Off by command",
  "On by command",
  "Off by sensor Fire",
  "On by sensor Fire",
  "Off by temperature sensor",
  "On by temperature sensor",
];

/** Those of the reasons that we look for. */
export const FireReason = { OFF_BY_COMMAND: 0, ON_BY_COMMAND: 1, ON_BY_SENSOR: 3 } as const;

/** The bits of the state that comes with a fire event. */
const FIRE_EVENT_STATES = ["ON", "FIRE", "TEMP", "CMD"];

/** What tells whether a controller is in evacuation. */
const typesOfFires: readonly number[] = [EventType.EVENT_FIRE, EventType.EVENT_REBOOT];

/** What a controller has told last of a fire, as it is stored. */
export interface FireReport extends Pick<FireReportRow, "reason" | "pastEnd"> {
  /** Its whole journal had been looked through by then. */
  isComplete: boolean;
}

interface FireEvent {
  flags?: number | null;
  /** On the controller's clock, as if that showed UTC. */
  time?: number | null;
  /** Where it stands in the journal. */
  addrInBank?: number;
}

/** A fire that a controller has noticed by itself, and when. */
export interface HeardFire {
  alarm: FireAlarm;
  time: number;
  addrInBank: number | undefined;
  /** Only its place in the journal says that it is a new one. By its time it is from long ago, or still to come. */
  isOddlyTimed: boolean;
}

/** People may be in danger: their doors wait neither for the database nor for anything else on the line. */
export function lookForFires(controller: Controller, records: readonly JournalRecord[]): void {
  for (const record of records) {
    if (record.type.code === EventType.EVENT_REBOOT) handleRestart(controller, doorTimeOf(record));
    if (record.type.code === EventType.EVENT_FIRE) handleFireEvent(controller, fireEvent(record));
  }
}

/** Counts the fires of a read-back. However long ago they were, the controller has told since what is now. */
export function passOverFires(
  { journal, props }: Controller,
  records: readonly JournalRecord[],
  isEnd: boolean,
): void {
  journal.pastFires += records.filter(({ type }) => type.code === EventType.EVENT_FIRE).length;
  if (!isEnd || journal.pastFires === 0) return;
  const details = ` S/N: [${props.serial}] HISTORICAL: [${journal.pastFires}] FIRE MODE NOT CHANGED`;
  log.report("FIRE_EVENT", "FIRE_EVENT_INFO", details);
  journal.pastFires = 0;
}

/**
 * The controller has gone round its journal without us, and its word of the end can be lost. It would take neither cards nor
 * commands any more. Only of an evacuation that we have begun do we know that it goes on.
 */
export function forgetLostFire(controller: Controller): void {
  if (controller.isCommandedOpen) return;
  controller.knownFires.wasClosed = isKnownClosed(controller);
  leaveEvacuation(controller);
}

/** Of the newest records, which are read ahead of the rest, only the last word on fires counts. */
export function lookAheadForFires(controller: Controller, newest: readonly JournalRecord[]): void {
  const { knownFires } = controller;
  const last = newest.findLast(({ type }) => typesOfFires.includes(type.code));
  // If the input was closed, only the records before that one tell whether it has opened since.
  if (last?.type.code !== EventType.EVENT_FIRE || isKnownClosed(controller)) return;
  const fire = newFire(controller, fireEvent(last));
  if (!fire) return;
  const isSure = !fire.isOddlyTimed || knownFires.glimpsed === fire.time;
  knownFires.glimpsed = fire.time;
  if (isSure) raise(controller, fire);
}

/** All that the controller had written by then has been looked through. */
export function endLookingForFires(controller: Controller, at: number): void {
  const { journal, knownFires } = controller;
  const { late } = knownFires;
  // What lies ahead is from before the server's clock was set back.
  knownFires.until = Math.max(Math.min(knownFires.until, Date.now()), at);
  knownFires.areComplete = true;
  if (late?.isOddlyTimed) {
    // A false reply can have led us to old records. Then the next look brings all those behind them.
    late.isOddlyTimed = false;
    return;
  }
  knownFires.late = undefined;
  if (late) raise(controller, late);
  journal.keepUp();
}

/** What the controllers have told last of a fire, by their ids. */
export async function readEvacuations(
  { ControllerEvent, FireReport }: Models,
  ids: number[],
): Promise<Map<number, FireReport>> {
  const reports = new Map<number, FireReport>();
  for (const { controllerId, ...report } of await FireReport.table.findAll({ controllerId: ids }))
    reports.set(controllerId, { ...report, isComplete: true });
  // Of those that have told nothing since there are reports, the events know.
  const others = ids.filter((id) => !reports.has(id));
  for (const [id, event] of await ControllerEvent.newestOf(others, [...typesOfFires])) {
    const isFire = event.type_num === EventType.EVENT_FIRE;
    const reason = isFire ? reasonOf(event).reason : FireReason.OFF_BY_COMMAND;
    reports.set(id, { reason, pastEnd: null, isComplete: false });
  }
  return reports;
}

/**
 * Takes over what a controller reports of its evacuation. One that has begun without us puts the whole site into
 * fire mode, unless the site knows of it already.
 */
export function handleFireEvent(controller: Controller, event: FireEvent): void {
  const { knownFires } = controller;
  const { flags } = event;
  const isOn = isGoingIn(flags);
  const fire = newFire(controller, event);
  const states = FIRE_EVENT_STATES.filter((_, bit) => (flags ?? 0) & (0x100 << bit));
  const about = `CONTROLLER S/N: [${controller.props.serial}] REASON: [${reasonOf(event).reasonName}]`;
  const details = ` ${about} FLAGS: [Fire[${states.join(",") || "Norm"}]] FRESH: [${isFresh(controller, event)}]`;
  const { reason } = reasonOf(event);
  // All doors answer our command. In the system journal that would hide the alarm.
  log[reason <= FireReason.ON_BY_COMMAND ? "console" : "report"]("FIRE_EVENT", "FIRE_EVENT_INFO", details);

  // What comes once its journal was read to the end is of another evacuation.
  const { endHeardAt = Number.POSITIVE_INFINITY, journal } = controller;
  if (endHeardAt < journal.completeAt) controller.endHeardAt = undefined;
  controller.fireReason = reason;
  controller.modes.update({ fireMode: isOn });
  if (!isOn) knownFires.late = undefined;
  knownFires.wasClosed = false;
  knownFires.restartedAt = undefined;
  if (!fire) return;
  // Of an older one the next records may tell the end.
  const isOld = fire.isOddlyTimed || ageOf(controller, event) > FIRE_EVENT_MAX_AGE_MS;
  if (isOld || mayBeOver(controller, fire)) knownFires.late ??= fire;
  else raise(controller, fire);
}

function fireEvent(record: JournalRecord): FireEvent {
  return { flags: record.flags, time: doorTimeOf(record), addrInBank: record.addrInBank };
}

/** What a record is worth an alarm for: nothing that we have commanded, that is long over or that was told before. */
function newFire(controller: Controller, event: FireEvent): HeardFire | undefined {
  const { journal, knownFires, props, services } = controller;
  const { reason, reasonName } = reasonOf(event);
  const { addrInBank, time } = event;
  if (!isOfInput(reason) || !time || isSensing(controller, time)) return undefined;
  if (isOfPast(controller, time)) return undefined;
  const isOddlyTimed = !isFresh(controller, event);
  const isNext = knownFires.areComplete && !journal.isDoubtful;
  if (isOddlyTimed && !isNext && !knownFires.wasFree) return undefined;
  if (services.accessGate.heardFires.has(nameOf(props, event))) return undefined;
  const alarm = { controllerId: props.id, serial: props.serial, reason, reasonName };
  return { alarm, time, addrInBank, isOddlyTimed };
}

function reasonOf({ flags }: FireEvent) {
  const reason = (flags ?? 0) & 0xff;
  return { reason, reasonName: FIRE_EVENT_REASON[reason] ?? `Unknown reason ${reason}` };
}

/** A lost line or a long journal can have kept us from a record for longer than a minute. */
function isFresh(controller: Controller, event: FireEvent): boolean {
  const age = ageOf(controller, event);
  const sinceKnown = Math.max(Date.now() - controller.knownFires.until, 0);
  return age >= -FIRE_EVENT_MAX_AGE_MS && age <= FIRE_EVENT_MAX_AGE_MS + sinceKnown;
}

/** By the server's clock or by the controller's own. Once one of them was set, they differ until the next visits. */
function ageOf(controller: Controller, { time }: FireEvent): number {
  if (!time) return Number.NaN;
  const age = serverAgeOf(controller, time);
  const ownAge = ownAgeOf(controller, time) ?? age;
  return Math.abs(ownAge) < Math.abs(age) ? ownAge : age;
}

function serverAgeOf({ props }: Controller, time: number): number {
  return Date.now() + (props.utcTimeZone.GMTOffset ?? 0) - time;
}

/** By the controller's own clock. Records have no year, and a clock that has begun anew has a wrong one. */
export function ownAgeOf({ time: clock }: Controller, time: number): number | undefined {
  if (clock?.readAt === undefined) return undefined;
  const shown = (clock.iso && doorTimeOf({ time: clock.iso })) ?? clock.stamp;
  return shown + performance.now() - clock.readAt - time;
}

/**
 * Whether it began before somebody has switched the controller on, or put it into the system. Only what it has written since
 * its clock was read can be of another clock, and in doubt it is a fire.
 */
function isOfPast(controller: Controller, time: number): boolean {
  const { areHeard, forgottenAt } = controller.knownFires;
  if (areHeard || forgottenAt === undefined) return false;
  const isSince = (moment: number, age: number) =>
    age >= -ROUNDING_MS && age <= performance.now() - moment + ROUNDING_MS;
  const age = serverAgeOf(controller, time);
  const ownAge = ownAgeOf(controller, time) ?? age;
  return !isSince(forgottenAt, ownAge) && !isSince(controller.time?.readAt ?? forgottenAt, age);
}

/** Whoever has ended the last fire, or switched the controller on since, has ended this one, too, if it is over. */
function mayBeOver(controller: Controller, { time }: HeardFire): boolean {
  const { endedAt = Number.NEGATIVE_INFINITY } = controller.services.models.Evacuation;
  // After a restart of the server that can have been at any time.
  const { areHeard, forgottenAt = areHeard ? endedAt : performance.now() } = controller.knownFires;
  const since = Math.max(endedAt, forgottenAt - ROUNDING_MS);
  // The controller's clock is the one that nobody has set since, if its line was away.
  const age = ownAgeOf(controller, time) ?? ageOf(controller, { time });
  return age >= performance.now() - since;
}

/** A controller that has restarted is out of evacuation, whatever it was told before, and its door is locked. */
function handleRestart(controller: Controller, time = Number.NaN): void {
  const { isCommandedOpen, knownFires } = controller;
  // As long as nobody has ended a fire it has to be heard again: the other doors can have restarted, too.
  const isClosed = !isCommandedOpen && (isKnownClosed(controller) || isSensing(controller, time));
  knownFires.restartedAt = isClosed ? time : undefined;
  knownFires.wasClosed = false;
  leaveEvacuation(controller);
  controller.lastFireCmdStamp = 0;
  controller.fireOnPending = true;
}

function isKnownClosed({ isHeldByInput, knownFires: { late, wasClosed } }: Controller): boolean {
  return wasClosed || (isHeldByInput && !late);
}

/** A fire input that is still closed after a restart is told of anew, but no new fire. */
function isSensing({ knownFires: { restartedAt } }: Controller, time: number): boolean {
  return restartedAt !== undefined && Math.abs(time - restartedAt) <= SENSING_MS;
}

function leaveEvacuation(controller: Controller): void {
  controller.fireReason = FireReason.OFF_BY_COMMAND;
  controller.modes.update({ fireMode: false });
  controller.knownFires.late = undefined;
}

export function isGoingIn(flags: number | null | undefined): boolean {
  return ((flags ?? 0) & 1) === 1;
}

/** Whether the fire input, or the heat, is the reason. */
export function isOfInput(reason: number): boolean {
  return isGoingIn(reason) && reason !== FireReason.ON_BY_COMMAND;
}

/** The time alone isn't enough: clocks without a battery begin anew with each power cut. */
function nameOf({ device }: Controller["props"], { addrInBank, time }: FireEvent): string {
  return `${device} at ${time}, ${addrInBank}`;
}

function raise({ props, services }: Controller, fire: HeardFire): void {
  const { eventTransmiter, heardFires } = services.accessGate;
  heardFires.add(nameOf(props, fire));
  try {
    eventTransmiter.transmitFireAlarm(fire.alarm);
  } catch (error) {
    // Whoever listens must not keep the rest of the journal from being read.
    log.fault("FIRE_EVENT", error);
  }
}
