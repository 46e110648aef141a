import type { AccessGateWayEventRow } from "../../models/accessGateWay.ts";
import type { DetailedEmployee } from "../../models/employee.ts";
import type { IdentifierRecord } from "../../models/identifier.ts";

/** What happened at a door, as its controller tells it. */
export interface IncomingEvent {
  cntrlId: number;
  /** The card in 12 upper-case hexadecimal digits: zeros when none was presented, null when we couldn't tell. */
  code: string | null;
  /** 0 to come in, 1 to go out. */
  direction: number;
  /** The site's wall clock, written as if it were UTC. */
  time: number;
  /** When we heard of it or, if that was late, the same time as an instant. Older versions have kept events without it. */
  instant?: number;
  /** The clock of the door was wrong: nobody knows when it happened. */
  isMisdated?: boolean;
  /** A number of `EventType`, and its name. */
  type: { code: number; name?: string };
  /** The time zone of the controller; it has no row while no zone is chosen. */
  utcTimeZoneInfo: { id: number; rowId: number | null; GMTOffset?: number };
  /** The id of its row, if it waits in one. */
  waitingId?: number;
}

/** The card of an event, and whose it is. */
export interface Presented {
  identId: number | null;
  /** What is known of a card that was let in, or refused for itself. */
  identProps?: IdentifierRecord;
  emploeeProps: DetailedEmployee | null;
  /** Since the event the card was taken back, or somebody else has got it. */
  hasChangedHands?: boolean;
  /** Its holder was seen elsewhere since the event, which is read late. */
  hasGoneOn?: boolean;
}

/** An event on its way into the journal. */
export interface AccessEvent extends Presented, Pick<IncomingEvent, "code" | "direction" | "time"> {
  cntrlId: number | null;
  type: number;
  utcTimeZoneId: number | null;
  /** The time as an instant, by which events of different doors can be compared. */
  instant: number;
  /* What each of its records adds */
  entityId?: number | null;
  passPointId?: number | null;
  displayFlag?: boolean;
  /** Somebody left to the outside of all zones. */
  exitZone?: boolean;
}

/** The last record of an employee. Whoever shows it changes a copy. */
export type LastAccess = AccessGateWayEventRow & { exitZone?: boolean };

/** A controller that went into evacuation by itself. */
export interface FireAlarm {
  controllerId: number;
  serial: string | number | null;
  reason: number;
  reasonName: string;
}
