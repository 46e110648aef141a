import type { Socket } from "node:net";
import { type BasicResponse, BasicResponseFromError, failure, isOk, ok } from "../utils/response.ts";
import { Turns } from "../utils/turns.ts";
import {
  type Controller,
  ControllerManager,
  type ControllerServices,
  type ScanRecord,
} from "./controllerClass.ts";
import { CommandQueue } from "./converter/commandQueue.ts";
import { OperatorCommands } from "./converter/commands.ts";
import { Connection } from "./converter/connection.ts";
import { updateControllerFirmware } from "./converter/firmware/controllerUpdate.ts";
import { updateFirmware } from "./converter/firmware/converterUpdate.ts";
import { getConverterFullInfo, getConverterFullInfoPack } from "./converter/information.ts";
import { keepLineClosed, keepLineOpen, setControllersOffline } from "./converter/lineUpkeep.ts";
import { log } from "./converter/log.ts";
import { ModeCheck } from "./converter/modeCheck.ts";
import { isSameNumber } from "./converter/number.ts";
import { Polling } from "./converter/polling.ts";
import { isThere } from "./converter/presence.ts";
import { type ConverterFields, ConverterProps } from "./converter/props.ts";
import { Reconnection } from "./converter/reconnection.ts";
import { Scheduler } from "./converter/scheduler.ts";
import { Silence } from "./converter/silence.ts";
import { ConverteMode, type ConverterDescription, type LineRecord } from "./converter/types.ts";
import { isControllerInFire } from "./fireModeLock.ts";
import { build, type VantelClient } from "./vantelClient.ts";
import { type ConverterInfo, HEADER_BYTE } from "./vantelProtocol.ts";
import { type ConverterStatus, getConverterState } from "./vantelTypes.ts";

export {
  type FirmwareProgress,
  firmwareGlobal,
  firmwareSetResult,
  UPDATE_IS_RUNNING,
} from "./converter/firmware.ts";
export { isSameNumber, withoutZeros } from "./converter/number.ts";
export type { ConverterFields } from "./converter/props.ts";
export { ConverteMode, type LineRecord } from "./converter/types.ts";

const SUB_MODULE = "PULL_CONVERTER_INFO";

const DEF_POLLING_INTERVAL = 50;

/** What an operator can change, as columns of the converter's row. */
export interface ConverterChanges {
  name?: string;
  desc?: string;
  address?: string;
  port?: number;
  connType?: LineRecord["type"];
  authKey?: string;
  usbSerial?: string;
}

/**
 * One converter. It keeps the line to the device open and lets it be polled, a step with each tick of its own
 * timer. A converter that was only found is switched off, and its line stays closed.
 */
export class ConvertorClass {
  /** None while it is being replaced, and for a kind of line that carries no frames. */
  client: VantelClient | undefined;
  props = new ConverterProps({});
  controllersManager: ControllerManager;
  /** The state of the line as the last tick saw it; "DISACTIVE" while the operator has switched it off. */
  status: ConverterStatus | undefined;
  internalMode: ConverteMode = ConverteMode.NORMAL;

  /** Another device sits on its USB port. Until its own is back, nothing is done with the line. */
  deviceMismatch: { serial: string; at: number } | null = null;
  /** The serial number that the device on the line has told: on a USB port at once, elsewhere once its bus has been read. */
  toldSerial: string | undefined;
  /** When the search for USB devices saw it last. */
  lastScanSeenStamp = 0;
  /** New firmware goes over its line, to itself or to a controller. */
  firmwareUpdating = false;
  /** New firmware was loaded, and its version isn't stored yet. */
  firmwareVersionSyncDb = false;

  readonly reconnection = new Reconnection();
  readonly modeCheck = new ModeCheck();
  readonly scheduler = new Scheduler();
  readonly queue = new CommandQueue();
  readonly silence = new Silence();
  /** What operators can ask for. */
  readonly commands = new OperatorCommands(this);

  /** The first look at the stored controllers. It never fails. */
  loading: Promise<unknown> | undefined;
  private handlerTimer: NodeJS.Timeout | undefined;
  private disposed = false;
  private isTicking = false;
  private polling: Polling | undefined;
  private readonly turns = new Turns();

  constructor(
    readonly services: ControllerServices,
    public line: LineRecord,
    public info: ConverterDescription = {},
    /** The socket of a converter that dialled in. */
    socket?: Socket,
  ) {
    this.client = build(line, socket);
    this.controllersManager = new ControllerManager(this.props.id, services);
  }

  /** Puts it to work, also again: a found converter that is added to the system stays the same object. */
  initConverter(props: ConverterFields): void {
    this.retire();
    this.props = new ConverterProps(props);
    this.controllersManager = new ControllerManager(this.props.id, this.services);
    this.deviceMismatch = null;
    this.reconnection.retryNow();
    this.disposed = false;
    const interval = Number.parseInt(process.env.CONVERTER_POLLING_INERVAL ?? "", 10);
    this.handlerTimer = setInterval(() => void this.procHandler(), interval || DEF_POLLING_INTERVAL);
    if (this.props.inSystem) this.loading = this.loadControllers();
  }

  /** Takes it out of service. A line that another object goes on using stays open. */
  async dispose({ closeClient = true } = {}): Promise<void> {
    this.disposed = true;
    this.retire();
    if (closeClient) await this.client?.close().catch(() => {});
  }

  private retire(): void {
    clearInterval(this.handlerTimer);
    this.polling?.end();
    this.controllersManager.stop();
  }

  /**
   * Why nobody else may open, close or replace the line now: a device that loses it in the middle of an update may never
   * start again.
   */
  checkLineLock(): BasicResponse<never> | undefined {
    if (!this.firmwareUpdating) return undefined;
    return failure("ERROR_BUSY", `Converter S/N: [${this.props.serial}] is getting new firmware`);
  }

  /** Stores an operator's changes, and opens the line anew with them. */
  async updateProps(changes: ConverterChanges): Promise<BasicResponse> {
    const locked = this.checkLineLock();
    if (locked) return locked;
    const { id } = this.props;
    try {
      const stored = await this.services.models.Converter.updateProps(id, changes);
      if (!isOk(stored)) return stored;
      this.props.update(changes);
      const { address, port, connType, authKey } = changes;
      if (address !== undefined) this.line.address = address;
      if (port !== undefined) this.line.port = port;
      if (connType !== undefined) this.line.type = connType;
      if (authKey !== undefined) this.line.authKey = authKey;
      await this.reinitClient();
      this.reconnection.retryNow();
      return ok(`Update converter propd with id:[${id}] done successfully`, changes);
    } catch (error) {
      log.fault("UPDATE_PROPS", error);
      return new BasicResponseFromError(error);
    }
  }

  /** Replaces the client by one for the line as it is now. The old one closes first: a serial port opens only once. */
  reinitClient(socket?: Socket): Promise<void> {
    // A socket may break while the old client closes, and somebody has to listen to it.
    const next = socket && build(this.line, socket);
    return this.turns.take("client", async () => {
      const { client } = this;
      this.client = undefined;
      await client?.close();
      this.client = next ?? build(this.line);
    });
  }

  /** Goes on with the line of another object for the same device, open or not. */
  takeLine({ line, client: next }: ConvertorClass): Promise<void> {
    return this.turns.take("client", async () => {
      const { client } = this;
      this.client = undefined;
      this.line = line;
      await client?.close();
      this.client = next;
    });
  }

  /** Asks a converter on a new line who it is. */
  async assaignClient(isStarted = false): Promise<BasicResponse<ConverterInfo>> {
    const { client } = this;
    if (!client) return failure("ERROR", "There is no client for the line");
    if (!isStarted) await client.start();
    return getConverterFullInfo(client, this.props.serial);
  }

  /** Whether one of these controllers is on its bus. For a converter that nobody polls. */
  async leadsTo(serials: readonly string[]): Promise<boolean> {
    if (!this.client) return false;
    const controllers: ScanRecord[] = [];
    const isFound = () =>
      controllers.some(({ passport }) => isOk(passport) && serials.includes(String(passport.data.serial)));
    const bus = { header: HEADER_BYTE, line: this.client };
    await getConverterFullInfoPack(bus, this.props.serial, { controllers, isLeftOut: isFound });
    return isFound();
  }

  async loadControllers(): Promise<BasicResponse> {
    const loaded = await this.controllersManager.sync();
    log.console("INIT", "CONTROLLER_MANAGMENT_SYNC_INIT", ` STATUS: [${loaded}] `);
    return loaded;
  }

  /** Whether the device on the line is the one of the record, as far as it has told. Another can have got its address. */
  get isItself(): boolean {
    const { props, toldSerial } = this;
    return !toldSerial || !props.serial || isSameNumber(toldSerial, props.serial);
  }

  /**
   * Another device takes the place of the record's own once it leads to a door of it. Where there are none, it does if
   * neither itself nor a door behind it belongs to another record.
   */
  private async isSuccessor(serial: string): Promise<boolean> {
    const { controllersManager, props, services } = this;
    if (this.hasDoorBehind(this)) return true;
    const { Controller, Converter } = services.models;
    const known = await Promise.all([
      Controller.table.count({ converterId: props.id }),
      Controller.table.count({ serial: controllersManager.foundSerials }),
      Converter.table.count({ serial }),
    ]);
    return known.every((quantity) => quantity === 0);
  }

  /** Whether a door of it is on the bus of this converter now. */
  hasDoorBehind({ controllersManager }: ConvertorClass): boolean {
    const { foundSerials } = controllersManager;
    return this.doorSerials.some((serial) => foundSerials.includes(serial));
  }

  /** Takes over what the device tells of itself, and stores what its row lacks. */
  async learn({ type, serial, firmwareVersion, mode }: ConverterInfo): Promise<void> {
    const { info, props } = this;
    this.toldSerial = serial;
    if (type && type !== info.type)
      log.console(SUB_MODULE, "CONVERTER_TYPE_CHANGE", ` src: [${info.type}] read: [${type}]`);
    this.info = {
      ...info,
      mode,
      serial,
      type: type || info.type,
      firmwareVersion: firmwareVersion || info.firmwareVersion,
    };

    const isOther = serial && serial !== props.serial;
    const news = {
      ...(isOther && (this.isItself || (await this.isSuccessor(serial))) && { serial }),
      ...(type && !props.type && { type }),
      ...(firmwareVersion && this.firmwareVersionSyncDb && { firmwareVersion }),
    };
    if (Object.keys(news).length === 0) return;
    props.update(news);
    const stored = await this.services.models.Converter.updateProps(props.id, news);
    if (isOk(stored) && "firmwareVersion" in news) this.firmwareVersionSyncDb = false;
    log.console(SUB_MODULE, "CONVERTER_UPDATE_INFO_MAN", ` S/N: [${serial}] ${stored}`);
  }

  /** Closes a line on which the converter didn't answer, so that it opens anew with nothing left in it. */
  async restartLineAfterExchangeError(): Promise<void> {
    // A converter that dialled in has to close the line itself.
    if (!this.client || this.line.type === "SERVER") return;
    await this.client.close();
  }

  /** Loads new firmware into the converter itself. */
  updateFirmware(file: Buffer): Promise<BasicResponse> {
    return updateFirmware(this, file);
  }

  updateControllerFirmware(controllerId: number, file: Buffer, fileName: string): Promise<BasicResponse> {
    return updateControllerFirmware(this, controllerId, file, fileName);
  }

  /** Given the serial number of the device that sits on the port, it pauses the converter. Without one it lets it go on. */
  async setDeviceMismatch(serial?: string): Promise<BasicResponse> {
    const before = this.deviceMismatch;
    if (serial === undefined) {
      this.deviceMismatch = null;
      if (!before) return ok("Device mismatch already cleared", { mismatch: null, changed: false });
      this.reconnection.retryNow();
      return ok("Device mismatch cleared", { mismatch: null, changed: true });
    }
    const mismatch = { serial, at: Date.now() };
    this.deviceMismatch = mismatch;
    await this.client?.close();
    this.status = "DISCONNECTED";
    return ok("Device mismatch set", { mismatch, changed: before?.serial !== serial });
  }

  /** The operator's switch. The next ticks close the line or open it. */
  async setState(state: string): Promise<BasicResponse> {
    const locked = this.checkLineLock();
    if (locked) return locked;
    const stored = await this.services.models.Converter.setState(this.props.id, state);
    if (isOk(stored)) {
      this.props.state = getConverterState(state) ?? this.props.state;
      if (this.props.state === "ACTIVE") {
        for (const { knownFires } of this.controllersManager.listMap.values()) knownFires.forgetEnded();
        this.reconnection.retryNow();
      } else this.polling?.end();
    }
    return stored;
  }

  /** Puts the whole bus into evacuation, or has it hear of the end. */
  setInternalMode(mode: ConverteMode): BasicResponse {
    if (!Object.hasOwn(ConverteMode, mode))
      return failure("ERROR_INVALID_PARAMETER", "Wrong modfe value", mode);
    const controllers = [...this.controllersManager.listMap.values()];
    // A server that has restarted in a fire is in normal mode before its end.
    const isEnd = mode === ConverteMode.NORMAL && controllers.some(({ fireOffPending }) => fireOffPending);
    if (mode !== this.internalMode || isEnd) {
      const fireOnPending = mode === ConverteMode.FIRE;
      for (const controller of controllers)
        Object.assign(controller, { fireOnPending, lastFireCmdStamp: 0, missedFireCmds: 0 });
      if (fireOnPending) this.services.models.Evacuation.begin(this.findStandIns());
      this.internalMode = mode;
      this.queue.refuse(({ fireLock }) => (fireLock ? this.checkFireLock() : undefined));
    }
    return ok("Set mode value successfull", mode);
  }

  /** The devices that nobody has added yet, but that were found where a door of the system had its own. */
  private findStandIns(): string[] {
    const controllers = [...this.controllersManager.listMap.values()];
    const isMissing = ({ props }: Controller) => props.inSystem && props.state === "ACTIVE";
    const taken = new Set(controllers.filter(isMissing).flatMap(({ takenAddress }) => takenAddress ?? []));
    return controllers
      .filter(({ lastAddress, props }) => !props.inSystem && taken.has(lastAddress ?? 0))
      .map(({ props }) => props.device);
  }

  /** The serial numbers of its controllers that are in the system. */
  get doorSerials(): string[] {
    const controllers = [...this.controllersManager.listMap.values()];
    return controllers.filter(({ props }) => props.inSystem).map(({ props }) => String(props.serial));
  }

  /** Some of its doors are still open since a fire. Once it is off, nobody can tell them that it is over. */
  get hasOpenDoors(): boolean {
    return [...this.controllersManager.listMap.values()].some(({ isLeftOpen }) => isLeftOpen);
  }

  /**
   * Why operators can't command a controller now. To open its door would end its evacuation, and leave the door
   * locked afterwards.
   */
  checkFireLock(controller?: Controller): BasicResponse | undefined {
    const isByInput = this.internalMode !== ConverteMode.FIRE && controller?.isHeldByInput;
    const data = { fireLock: true, isByInput };
    const refuse = (message: string) =>
      failure("ERROR_ACCESS_DENIED", `${message}: equipment control is locked`, data);
    if (this.internalMode === ConverteMode.FIRE) return refuse("Fire mode is active");
    if (controller?.isCommandedOpen || isControllerInFire(controller))
      return refuse(`Controller S/N: [${controller?.props.serial}] is in evacuation`);
    return undefined;
  }

  /** Whether the converter itself is there on the open line. */
  get isAnswering(): boolean {
    return this.polling?.isAnswered ?? false;
  }

  /** The same of one that nobody polls, or that may have gone without a word. It takes as long at most, in milliseconds. */
  async isThere(patience?: number): Promise<boolean> {
    return this.isItself && isThere(this, patience);
  }

  /** What is under way on the line. A firmware update has to wait for it. */
  get operation(): Promise<void> {
    return this.polling?.operation ?? Promise.resolve();
  }

  /** The tick. One that still waits for the line makes the next ones pass. */
  private async procHandler(): Promise<void> {
    const { client } = this;
    const isOff = this.props.state === "DISACTIVE";
    if (!client || this.disposed || this.isTicking || (this.deviceMismatch && !isOff)) return;
    if (this.firmwareUpdating) return;
    this.isTicking = true;
    try {
      if (isOff) await keepLineClosed(this, client);
      else if (await keepLineOpen(this, client)) this.poll(client);
    } catch (error) {
      log.reportFault("PROC_HANDLER", error);
    } finally {
      this.isTicking = false;
    }
  }

  private poll(client: VantelClient): void {
    if (!this.polling?.isOn(client)) {
      this.polling?.end();
      const connection = new Connection(client, this.silence, () => {
        this.toldSerial = undefined;
        this.queue.refuseAwaited();
        this.reconnection.lose(connection.hasAnswered);
        // What is asked of them is put off from now on.
        if (!this.disposed) setControllersOffline(this);
      });
      this.polling = new Polling(this, connection);
    }
    this.polling.step();
  }
}
