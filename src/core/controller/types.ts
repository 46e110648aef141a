import type { Models } from "../../models/registry.ts";
import type { BasicResponse } from "../../utils/response.ts";
import type { AccessGateWayClass } from "../accessGatewayClass.ts";
import type { VantelClient } from "../vantelClient.ts";
import type { MakeCardList } from "./cardWork.ts";

/** One connection of a converter's line. It carries one exchange at a time; once closed, it refuses all others. */
export type Line = Pick<VantelClient, "connState" | "props" | "write">;

/** The way to the controllers of a converter. Every run on a controller takes it: `run(controller, bus, …)`. */
export interface Bus {
  /** The header byte of every frame. */
  readonly header: number;
  readonly line: Line;
}

/** What controller objects use of the rest of the server. */
export interface ControllerServices {
  readonly models: Models;
  readonly accessGate: AccessGateWayClass;
  /** Serves the writes of all cards that nobody gave a list for. Before the first access rules are built there is none. */
  makeCardList?: MakeCardList;
}

/* What a controller tells of itself */

export interface Passport {
  serial: number;
  type: string | undefined;
  /** Cells of 8 bytes in one bank. */
  memorySizeBits: number;
  flags: PassportFlags;
  subFlags?: PassportSubFlags;
  firmwareVersion: string;
  lastWrittenAddres: number;
  lastReadAddress: number;
}

interface PassportFlags {
  /** Card cells of 4 bytes instead of 8. */
  isDoubleMode: boolean;
  isWeigandMode: boolean;
  isJoinMode: boolean;
  /** Cards and zones are written into banks 0 and 1. */
  hasTwoBanks: boolean;
  hasNewEvents: boolean;
}

interface PassportSubFlags {
  hasBlockMode: boolean;
  hasDoubleTimezones: boolean;
  hasDoubleCards: boolean;
  hasExtendedRequest: boolean;
  hasAntipassback: boolean;
  hasBigTime: boolean;
}

/** What the converter's list of controllers holds at one address. */
export interface ScanRecord {
  readonly idOnBus: number;
  readonly passport: BasicResponse<Passport>;
}

/** What we know of a controller's memory: the passport's facts, none before the first scan, and our own counts. */
export interface ControllerInfo extends Partial<Omit<Passport, "serial">> {
  /** The cards that fit. */
  idntifiersMaxQty?: number;
  /** The cards that the controller counts, and those that our tables place in its memory. */
  identifiersQty?: number | null;
  identifiersQtyInMap?: number;
  /** Journal pointers: the controller's own for writing, ours for reading. */
  writeEventPointer?: number;
  readEventPointer?: number;
  /** The code of the last card presented. */
  lastReadCode?: Uint8Array;
}

/* The controller object */

/** How long a controller is left alone after a failure. */
export const REPAIR_TIME_MS = Number(process.env.REPAIR_TIME_MS) || 10_000;

export type { Controller } from "./controller.ts";
export type { ControllerModes, ModeValues } from "./modes.ts";
export type { ControllerProps } from "./props.ts";

/** Values and names are the same: they are shown, stored and compared as text. */
export const ControllerConnSt = {
  ONLINE: "ONLINE",
  OFFLINE: "OFFLINE",
  NOT_IN_SYSTEM: "NOT_IN_SYSTEM",
  DISACTIVE: "DISACTIVE",
  ERROR: "ERROR",
  SYNCING: "SYNCING",
  SKIPED: "SKIPED",
  /** A read failed; it is left alone for a while. */
  WAIT_REPAIR: "WAIT_REPAIR",
} as const;

export type ControllerConnSt = keyof typeof ControllerConnSt;

export const ControllerBusyOperations = {
  READ_EVENTS: "READ_EVENTS",
  READ_CARDS: "READ_CARDS",
  READ_ALL_EVENTS: "READ_ALL_EVENTS",
  IDENTIFIERS_WRITE: "IDENTIFIERS_WRITE",
  CLEAR_MEMORY: "CLEAR_MEMORY",
  SCHEDULE_WRITE: "SCHEDULE_WRITE",
  FIRMWARE: "FIRMWARE",
} as const;

export type ControllerBusyOperations = keyof typeof ControllerBusyOperations;

/** A long operation, shown to operators. The record itself is the token of whoever set it. */
export interface BusyMark {
  operation: ControllerBusyOperations;
  progress: number;
  /** 0 when no progress is shown. */
  total: number;
  startedAt: number;
}

/** A time zone of the controller's memory, with times of day as text: "08:30". */
export interface ZoneDescription {
  number?: number | null;
  active?: boolean | null;
  /** Bit 0 Monday to bit 6 Sunday. */
  days?: number | null;
  from: string;
  to: string;
  /** The mode of the controller within the zone. Only the mode zones have it. */
  mode?: number | null;
}

/** One of the hours of an access zone. A missing time is midnight. */
export type ZonePeriod = Omit<ZoneDescription, "from" | "to"> & Record<"from" | "to", string | null>;

/** Seconds, with one decimal. */
export interface LockTimes {
  lockOpenTime: number;
  waitForOpenTime: number;
  waitForLoseTime: number;
}
