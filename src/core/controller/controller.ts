import type { ControllerRow } from "../../models/controller.ts";
import type { KeptLockTimes, StoredLockTimes } from "../../models/lockTimes.ts";
import { BasicResponse, isOk } from "../../utils/response.ts";
import { ControllerStates } from "../controllersTypes.ts";
import { type MessageKey, SystemMessage } from "../systemLogMessage.ts";
import { getControllerTypeCodeByName } from "../vantelTypes.ts";
import type { MakeCardList, SyncOrigin } from "./cardWork.ts";
import { ClearFlagsClass } from "./clearing.ts";
import type { KnownEvent } from "./eventRing.ts";
import { Failures } from "./failures.ts";
import { FireReason, type FireReport, isGoingIn, isOfInput } from "./fireEvents.ts";
import type { FullWrite } from "./fullWrite.ts";
import { invokeSyncIdentifiers } from "./fullWriteRequest.ts";
import type { ControllerProcess } from "./fullWriteStages.ts";
import { ScheduleSmartSyncStorageClass } from "./hours.ts";
import type { EventStamp, JournalRecord } from "./journalEvents.ts";
import { JournalState } from "./journalState.ts";
import { KnownFires, lastWord } from "./knownFires.ts";
import { log } from "./log.ts";
import { type Run, Runs } from "./longRun.ts";
import { ControllerModes } from "./modes.ts";
import { IdentifiersSmartSyncStorageClass, type StoredAction } from "./pendingCards.ts";
import { type ControllerFields, ControllerProps } from "./props.ts";
import { DeleteCardsClass } from "./removals.ts";
import { CORE } from "./syncLog.ts";
import { startTestEvents } from "./testEvents.ts";
import {
  type BusyMark,
  type ControllerBusyOperations,
  ControllerConnSt,
  type ControllerInfo,
  type ControllerServices,
  REPAIR_TIME_MS,
} from "./types.ts";

/** Polls that a controller may miss before it counts as offline. */
const DEF_OFFLINE_QTY_FORSET = 3;

/** A missed poll and a read that fails are the same to whoever looks for a door that doesn't answer. */
const SILENCE = "SILENCE";

/** What is known of a controller when its object is made, beside its properties. */
interface Beginnings {
  /** Where it was found on the bus last. */
  formerAddress?: number | null;
  info?: ControllerInfo;
  actions?: readonly StoredAction[];
  /** Who has asked for a write of all cards that hasn't ended. */
  cardWrite?: SyncOrigin;
  /** What it has told last of a fire, and the last event of its journal that is stored. */
  fireReport?: FireReport;
  lastEvent?: KnownEvent;
  clearFlag?: { clearMemory: boolean };
  lockTimes?: StoredLockTimes;
}

/**
 * What the server knows of one controller. What it does with controllers stands in functions that take one:
 * `setDoorState(controller, bus, direction)`.
 */
export class Controller {
  readonly props: ControllerProps;
  status: ControllerConnSt;
  info: ControllerInfo;
  /** The modes that the controller reported last. */
  readonly modes = new ControllerModes({ fireMode: false });
  /** Its clock: the time of day on its wall, as if that were UTC. */
  time?: {
    stamp: number;
    /** The same in its parts; January is 0. */
    iso?: { year: number; month: number; day: number; hours: number; minutes: number; seconds: number };
    /** When it was read, on the one clock of the server that nobody sets. */
    readAt?: number;
  };
  /** What goes on at each visit where it was. */
  readonly runs = new Runs(this);
  /** A long operation, shown to operators. */
  busy: BusyMark | null = null;
  /** The key of the last error reported, empty once it is over. */
  error?: string;
  private failures = new Failures();
  /** When it came online. */
  lastConnected = 0;
  lastLockParams?: KeptLockTimes;
  /** They are those of the door, and the device that has come to it doesn't have them yet. */
  owesLockTimes = false;
  /** A command to set them has failed, and can have reached the door all the same. It hasn't told them since. */
  areLockTimesUnsure = false;
  /** A command to switch them has failed, and can have reached the door all the same. It hasn't told them since. */
  areModesUnsure = false;
  /** Of the mode zones written since the controller came online. */
  modePeriodsSignature: string | null = null;

  /** Why it has gone into evacuation or left it, as it has told last: a `FireReason`. */
  fireReason: number;
  /** A fire has begun, or the controller may have forgotten of it, and it hasn't acknowledged our command since. */
  fireOnPending = true;
  /** 0 makes the next one due at once. */
  lastFireCmdStamp = 0;
  /** When it has acknowledged the end of the evacuation that we had begun, by the clock that nobody sets. */
  endHeardAt: number | undefined;
  /** When it has refused evacuation, or had none to offer. Since then its door is only opened, and locks again by itself. */
  heldSince: number | undefined;
  /** How many commands in a row it hasn't answered. */
  missedFireCmds = 0;
  knownFires = new KnownFires();
  /** When we last looked for it on the bus because the converter didn't know its address. */
  lastUnknownDiagStamp?: number;

  /* Journal reading */
  readonly journal: JournalState;
  /** A card number that waits for the record of what happened with the card. */
  pendingKeyNumberEvent: JournalRecord | null = null;
  /** The card that the next events belong to. */
  lastCardCodeInBatch: string | null = null;
  lastEventTime: EventStamp | undefined;
  /** The controller's own pointer when it was last reported to differ from ours. */
  lastEventPointerMismatch: number | null = null;

  /* Card and time-zone writing */
  readonly resources;
  readonly clearFlags: ClearFlagsClass;
  /** A write of all cards was asked for, and hasn't ended. */
  invokeIdentifiersFlag = false;
  /** Another one has to follow, or was asked for while the controller wasn't online. */
  pendingIdentifiersSync: boolean;
  identifiersSyncOrigin: SyncOrigin;
  makeCardList: MakeCardList | undefined;
  listFailedAt: number | undefined;
  /** The one that goes on. */
  fullWrite: FullWrite | undefined;
  readonly process: ControllerProcess = { syncIdentifiers: { status: "IDLE", error: null, map: [] } };
  smartSyncLogLastError: string | null = null;
  /** What an operator has asked for. It waits for a run that goes on, and gives way to removals like all others. */
  maintenance: Run | undefined;
  /** When each kind of writing failed last. */
  readonly writingFailures = new Map<Run, number>();

  /** Where it was on the bus before the line was lost. */
  private formerAddress: number | null;
  /** Where the last command into evacuation has gone. Another device can have got it. */
  evacuatedAddress: number | null;
  /** Where it was when another device was found there. */
  takenAddress: number | null = null;
  private missedPolls = 0;
  /** They end with it. */
  readonly timers = new Set<NodeJS.Timeout>();

  constructor(
    fields: ControllerFields,
    readonly services: ControllerServices,
    {
      formerAddress = null,
      info,
      fireReport,
      lastEvent,
      actions,
      cardWrite,
      clearFlag,
      lockTimes,
    }: Beginnings = {},
  ) {
    this.props = new ControllerProps(fields, services.models);
    this.formerAddress = formerAddress;
    // The last process can have sent one there.
    this.evacuatedAddress = formerAddress;
    this.status = firstStatus(this.props);
    this.info = firstInfo(this.props, info);
    this.fireReason = fireReport?.reason ?? FireReason.OFF_BY_COMMAND;
    this.modes.update({ fireMode: this.fireState === 1 });
    if (fireReport?.isComplete) {
      const wasFree = !this.isHeldByInput || this.isCommandedOpen;
      this.knownFires = new KnownFires(lastWord(this.fireReason, fireReport.pastEnd), wasFree);
    }
    this.journal = new JournalState(this, lastEvent, fireReport?.pastEnd ?? undefined);
    this.resources = {
      identifiersActionsList: new IdentifiersSmartSyncStorageClass(this, actions),
      scheduleSmart: new ScheduleSmartSyncStorageClass(),
      deleteIdentifier: new DeleteCardsClass(),
    };
    this.clearFlags = new ClearFlagsClass(clearFlag);
    this.pendingIdentifiersSync = cardWrite !== undefined;
    this.identifiersSyncOrigin = cardWrite ?? CORE;
    if (lockTimes) this.takeLockTimes(lockTimes);
    log.watch("TIME_ZONE", this.props.timeZoneCheck());
    const testEvents = startTestEvents(this);
    if (testEvents) this.timers.add(testEvents);
  }

  /** 1 while the controller reports evacuation. */
  get fireState(): 0 | 1 {
    return isGoingIn(this.fireReason) ? 1 : 0;
  }

  /** The reason as our tables get it. The record of a fire that nobody has been told of yet is read anew after a restart. */
  get toldReason(): number {
    if (this.knownFires.late) return FireReason.OFF_BY_COMMAND;
    return this.hasStayed ? FireReason.ON_BY_SENSOR : this.fireReason;
  }

  /** Its own fire input, or the heat, holds it in evacuation. */
  get isHeldByInput(): boolean {
    return isOfInput(this.fireReason) || this.hasStayed;
  }

  /** It has heard of the end, and written nothing of having left: only its own sensors can hold it there. */
  private get hasStayed(): boolean {
    const { endHeardAt, fireReason, journal } = this;
    return (
      fireReason === FireReason.ON_BY_COMMAND && endHeardAt !== undefined && endHeardAt < journal.completeAt
    );
  }

  /** The same while nobody else does, as far as it has told since it has heard of the end of the last fire. */
  get isHeldAfterFire(): boolean {
    const { fireOffPending, isCommandedOpen, isHeldByInput, knownFires, lastFireCmdStamp } = this;
    return isHeldByInput && !isCommandedOpen && !fireOffPending && knownFires.until > lastFireCmdStamp;
  }

  /** The system has put it into evacuation, and nobody has ended that. */
  get isCommandedOpen(): boolean {
    return this.services.models.Evacuation.isOn(this.props.device);
  }

  /** It may still be open because of the system: nobody has ended that, or it hasn't told that it has heard of the end. */
  get isEvacuated(): boolean {
    const { endHeardAt, fireReason, isCommandedOpen } = this;
    return isCommandedOpen || (fireReason === FireReason.ON_BY_COMMAND && endHeardAt === undefined);
  }

  /** In a fire: it has neither acknowledged our command nor told of an evacuation, or it can't be asked any more. */
  get isStillLocked(): boolean {
    return this.fireOnPending && (this.fireState === 0 || this.status !== ControllerConnSt.ONLINE);
  }

  /** The system has ended the evacuation, and the controller hasn't acknowledged that yet. */
  get fireOffPending(): boolean {
    return this.services.models.Evacuation.isOver(this.props.device);
  }

  /** It is there, and has yet to hear that a fire is over. */
  get isLeftOpen(): boolean {
    return this.status === ControllerConnSt.ONLINE && (this.fireOffPending || this.isCommandedOpen);
  }

  /** Where it is on the bus, or was before the line was lost. Until a scan finds it, another device may sit there. */
  get lastAddress(): number | null {
    return this.props.idOnBus ?? this.formerAddress;
  }

  /** Ends its timers. Every object that leaves the list is stopped. */
  stop(): void {
    for (const timer of this.timers) clearTimeout(timer);
    this.timers.clear();
    this.journal.store.stop();
  }

  /**
   * The line was lost: it is off the bus until a scan finds it again. Whatever waits to be written outlives this, and
   * so does an evacuation.
   */
  leaveBus(): void {
    Object.assign(this, { fireOnPending: true, lastFireCmdStamp: 0, missedFireCmds: 0 });
    this.formerAddress = this.lastAddress;
    this.props.idOnBus = null;
    this.status = firstStatus(this.props);
    this.info = { readEventPointer: this.info.readEventPointer };
    this.journal.wasAway = true;
  }

  /** A scan has found it. What was commanded at its former address doesn't count. */
  joinBus(address: number): void {
    if (this.props.idOnBus === null) this.lastFireCmdStamp = 0;
    this.missedFireCmds = 0;
    this.takenAddress = null;
    this.props.idOnBus = address;
    this.formerAddress = address;
  }

  /** A scan has found another device in its place. */
  loseAddress(): void {
    this.takenAddress = this.lastAddress;
    this.props.idOnBus = null;
    this.formerAddress = null;
  }

  /** The answer to a command into evacuation or out of it hasn't come. The next one doesn't wait its time. */
  missFireCommand(): void {
    this.lastFireCmdStamp = 0;
    this.missedFireCmds++;
  }

  /** Takes over the row as it is now, into the same object: a long run may hold it. */
  renew(row: ControllerRow): void {
    this.props.renew(row);
    log.watch("TIME_ZONE", this.props.timeZoneCheck());
  }

  /** As they are stored. Whether the door has them it has yet to tell. */
  takeLockTimes({ isOwed, ...times }: StoredLockTimes): void {
    this.lastLockParams = times;
    this.owesLockTimes = isOwed;
    this.areLockTimesUnsure = true;
  }

  /** Switches the controller on or off for the operator. */
  async switchState(state: unknown): Promise<BasicResponse<undefined>> {
    const wasOn = this.props.state === ControllerStates.ACTIVE;
    const saved = await this.services.models.Controller.switchState(this.props.id, state);
    if (isOk(saved)) {
      this.props.state = saved.data;
      if (saved.data !== ControllerStates.ACTIVE) this.setDisactiverState();
      else {
        if (this.status === ControllerConnSt.DISACTIVE) this.status = ControllerConnSt.OFFLINE;
        if (!wasOn) await this.forgetOldFires();
      }
    }
    return new BasicResponse(saved.status, saved.message);
  }

  /** Somebody has switched it on, or put it into the system. What happened before is no alarm any more. */
  async forgetOldFires(): Promise<void> {
    this.knownFires = new KnownFires();
    this.knownFires.forgottenAt = performance.now();
    // Its clock may have been set since, and is read anew before its journal.
    this.time = undefined;
    const { FireReport } = this.services.models;
    await FireReport.table
      .delete({ controllerId: this.props.id })
      .catch((error) => log.fault("FORGET_OLD_FIRES", error));
  }

  /** One missed poll, or with `force` the loss of the line. */
  setOfflineState(force = false): void {
    if (this.status === ControllerConnSt.OFFLINE) return;
    this.missedPolls++;
    this.fireOnPending = true;
    this.error = "";
    if (!force && this.missedPolls <= DEF_OFFLINE_QTY_FORSET) return;
    this.status = ControllerConnSt.OFFLINE;
    log.console("SET_OFFLINE_STATE", "OFFLINE_STATE_ALREADY_SET", this.serial);
    if (this.failures.isNews(SILENCE)) log.journal("SET_OFFLINE_STATE", "OFFLINE_STATE_ACTIVE", this.serial);
  }

  setOnlineState(): void {
    const failures = this.failures.takeEnded();
    if (failures !== undefined) {
      const details = this.serial + (failures > 1 ? ` FAILURES: [${failures}]` : "");
      log.journal("SET_ONLINE_STATE", "ONLINE_STATE_ACTIVE", details);
    }
    if (this.status === ControllerConnSt.ONLINE) return;
    this.answered(ControllerConnSt.ONLINE);
    // It may have restarted without them.
    this.modePeriodsSignature = null;
    log.console("SET_ONLINE_STATE", "ONLINE_STATE_ALREADY_SET", this.serial);
    // One that goes on sees to it when it ends.
    if (this.pendingIdentifiersSync && !this.invokeIdentifiersFlag) invokeSyncIdentifiers(this);
  }

  setDisactiverState(): void {
    if (this.status === ControllerConnSt.DISACTIVE) return;
    this.status = ControllerConnSt.DISACTIVE;
    this.error = "";
    this.failures = new Failures();
    log.journal("SET_DISACTIVER_STATE", "DISACTIVE_STATE_ACTIVE", this.serial);
  }

  /** Leaves the controller alone for a while. The key is a message's, or the status of a failed result. */
  setRepairState(errorKey: string, detail: string): void {
    this.leaveAlone(REPAIR_TIME_MS);
    this.reportOnce("WAIT_REPAIR", errorKey, detail, SILENCE);
  }

  /** For so many milliseconds it can't answer, or had better not be asked. */
  leaveAlone(ms: number): void {
    this.status = ControllerConnSt.WAIT_REPAIR;
    this.fireOnPending = true;
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      this.endRepair();
    }, ms);
    this.timers.add(timer);
  }

  /** From now on it is polled again. */
  endRepair(): void {
    if (this.status === ControllerConnSt.WAIT_REPAIR) this.status = ControllerConnSt.OFFLINE;
  }

  setErrorState(errorKey: string, detail: string): void {
    this.status = ControllerConnSt.ERROR;
    this.reportOnce("SET_ERROR_STATE", errorKey, detail);
  }

  getTypeCode(): number | null {
    return getControllerTypeCodeByName(this.props.type);
  }

  /** Whether it knows block, security and fire mode. */
  isActMode(): boolean {
    const type = this.getTypeCode() ?? 0;
    return (type >= 0x28 && type <= 0x2f) || this.info.subFlags?.hasBlockMode === true;
  }

  /** Answers with the token for the other operations; none within another operation, whose mark stays. */
  startBusy(operation: ControllerBusyOperations, total = 0): BusyMark | null {
    if (this.busy) return null;
    this.busy = { operation, progress: 0, total, startedAt: Date.now() };
    return this.busy;
  }

  updateBusy(token: BusyMark | null, progress?: number, total?: number): void {
    if (!token || token !== this.busy) return;
    token.progress = progress ?? token.progress;
    token.total = total ?? token.total;
  }

  /** Goes on to another operation under the same mark. */
  setBusyOperation(token: BusyMark | null, operation: ControllerBusyOperations, total = 0): void {
    if (token && token === this.busy) Object.assign(token, { operation, progress: 0, total });
  }

  endBusy(token: BusyMark | null): void {
    if (token === this.busy) this.busy = null;
  }

  private get serial(): string {
    return `  S/N: [${this.props.serial}]`;
  }

  private answered(status: ControllerConnSt): void {
    this.status = status;
    this.missedPolls = 0;
    this.error = "";
    this.lastConnected = Date.now();
    this.journal.wasAway = true;
  }

  private reportOnce(subModule: string, errorKey: string, detail: string, kind = errorKey): void {
    if (errorKey === this.error) return;
    this.error = errorKey;
    const key = Object.hasOwn(SystemMessage, errorKey) ? (errorKey as MessageKey) : "DEFAULT_MESSAGE";
    const details = ` CONTROLLER S/N: [${this.props.serial}] ERROR: [${errorKey}][${detail}]`;
    log[this.failures.isNews(kind) ? "report" : "console"](subModule, key, details);
  }
}

function firstStatus({ inSystem, state }: ControllerProps): ControllerConnSt {
  if (!inSystem) return ControllerConnSt.NOT_IN_SYSTEM;
  return state === ControllerStates.ACTIVE ? ControllerConnSt.OFFLINE : ControllerConnSt.DISACTIVE;
}

function firstInfo({ readEventPointer }: ControllerProps, info: ControllerInfo = {}): ControllerInfo {
  return { ...info, readEventPointer: info.readEventPointer ?? readEventPointer ?? undefined };
}
