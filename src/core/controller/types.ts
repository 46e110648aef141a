import type { Models } from "../../models/registry.ts";
import type { BasicResponse } from "../../utils/response.ts";
import type { AccessGateWayClass } from "../accessGatewayClass.ts";
import type { ControllerStates } from "../controllersTypes.ts";
import type { VantelClient } from "../vantelClient.ts";
import type { ClearFlagsClass, Resources } from "./synchronisation.ts";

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

export interface PassportFlags {
  /** Card cells of 4 bytes instead of 8. */
  isDoubleMode: boolean;
  isWeigandMode: boolean;
  isJoinMode: boolean;
  /** Cards and zones are written into banks 0 and 1. */
  hasTwoBanks: boolean;
  hasNewEvents: boolean;
}

export interface PassportSubFlags {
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
export interface ControllerInfo extends Partial<Omit<Passport, "serial" | "type">> {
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

export interface ModeValues {
  blockMode?: number;
  fireMode?: boolean | number | null;
  securMode?: boolean | number | null;
  doorState?: number;
  buttonState?: number;
  doorBlock?: number;
  lockState?: number;
}

export interface ControllerModes {
  readonly blockMode: { code: number; name?: string };
  fire: boolean | number | null | undefined;
  security: boolean | number | null | undefined;
  /** Takes over the given values. */
  update(values: ModeValues): void;
}

/** A time zone of the controller's memory, with times of day as text: "08:30". */
export interface ZoneDescription {
  number?: number;
  active?: boolean;
  /** Bit 0 Monday to bit 6 Sunday. */
  days?: number;
  from?: string;
  to?: string;
  mode?: number;
}

/** Seconds, with one decimal. */
export interface LockTimes {
  lockOpenTime: number;
  waitForOpenTime: number;
  waitForLoseTime: number;
}

/** The stored properties of a controller. */
export interface ControllerProps {
  /** Of its row; one that a scan has found has a temporary one. */
  readonly id: number;
  state: ControllerStates | undefined;
  name: string | undefined;
  desc: string | undefined;
  serial: string | number | null;
  /** Its address on the bus, once a scan has found it. */
  idOnBus: number | null;
  type: string | undefined;
  inSystem: boolean;
  readonly utcTimeZone: { id: number; GMTOffset: number | undefined };
  readonly modes: ControllerModes;
  /** Takes over the given modes that differ, at once, and then stores them. */
  updateModes(modes: Pick<ModeValues, "blockMode" | "fireMode" | "securMode">): Promise<BasicResponse>;
  /** Lets a controller that follows the site's time zone change with it, and repeats a look-up that failed. */
  timeZoneCheck(): Promise<void>;
}

/**
 * What the server knows of one controller. What it does with controllers stands in functions that take one:
 * `setDoorState(controller, bus, direction)`.
 */
export interface Controller {
  readonly services: ControllerServices;
  readonly props: ControllerProps;
  readonly status: ControllerConnSt;
  info: ControllerInfo;
  /** The modes that the controller reported last. */
  readonly modes: ControllerModes;
  /** Its clock: the time of day on its wall, as if that were UTC. */
  time?: {
    stamp: number;
    iso: { year: number; month: number; day: number; hours: number; minutes: number; seconds: number };
  };
  readonly busy: BusyMark | null;
  /** The key of the last error reported, empty once it is over. */
  readonly error?: string;
  lastLockParams?: LockTimes & { readAt: number };
  /** Of the mode zones written since the controller came online. */
  modePeriodsSignature: string | null;

  /** 1 while the controller reports evacuation. */
  fireState: 0 | 1;
  /** The system has left fire mode, and the controller hasn't been told yet. */
  fireOffPending: boolean;
  lastFireCmdStamp: number;
  /** When we last looked for it on the bus because the converter didn't know its address. */
  lastUnknownDiagStamp?: number;

  /* Card and time-zone writing */
  readonly resources: Resources;
  readonly clearFlags: ClearFlagsClass;
  invokeSyncShceduleFlag: boolean;
  invokeIdentifiersFlag: boolean;

  /** One missed poll, or with `force` the loss of the line. */
  setOfflineState(force?: boolean): void;
  setOnlineState(): void;
  setSyncState(): void;
  setDisactiverState(): void;
  /** The key is a message's, or the status of a failed result. */
  setRepairState(errorKey: string, detail: string): void;
  setErrorState(errorKey: string, detail: string): void;

  getTypeCode(): number | null;
  /** Whether it knows block, security and fire mode. */
  isActMode(): boolean;

  startBusy(operation: ControllerBusyOperations, total?: number): BusyMark | null;
  updateBusy(token: BusyMark | null, progress?: number, total?: number): void;
  setBusyOperation(token: BusyMark | null, operation: ControllerBusyOperations, total?: number): void;
  endBusy(token: BusyMark | null): void;

  /** Ends its timers. Every object that leaves the list is stopped. */
  stop(): void;
}

/** The controllers of one converter: those of the system, and those that a scan has found. */
export interface ControllerManager {
  /** By id. */
  readonly listMap: ReadonlyMap<number, Controller>;
  /** Loads the stored controllers. One that is in the list already keeps its object. */
  sync(): Promise<BasicResponse>;
  /** Every address goes to the controller found there, before anything is awaited. */
  syncControllerListByScan(found: readonly ScanRecord[]): Promise<void>;
  /** The next controller to serve; none at the end of a lap. */
  getNextActiveController(reset?: boolean): Controller | undefined;
  add(props: unknown): Promise<BasicResponse & { isNew?: boolean }>;
  delete(id: unknown): Promise<BasicResponse>;
  /** Stops all its controllers. */
  stop(): void;
}
