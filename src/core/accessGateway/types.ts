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
  /** A number of `EventType`, and its name. */
  type: { code: number; name?: string };
  utcTimeZoneInfo: { id: number };
  isWeigandMode: boolean | null;
}

/** The same with the people and cards behind it. One event can become two records: a zone left and one entered. */
export interface AccessEvent extends Pick<IncomingEvent, "cntrlId" | "code" | "direction" | "time"> {
  type: number;
  utcTimeZoneId: number | null;
  identId: number | null;
  identProps?: IdentifierRecord;
  emploeeProps: DetailedEmployee | null;
  /** The rest is known once the zone is. */
  entityId?: number | null;
  passPointId?: number | null;
  /** Whether the journal shows this one of the two. */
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
