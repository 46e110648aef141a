import { setTimeout as delay } from "node:timers/promises";
import type { ConverterRow, NewConverter } from "../models/converter.ts";
import { outlast } from "../models/database/outage.ts";
import { type BasicResponse, failure, isOk, ok } from "../utils/response.ts";
import { inRounds } from "../utils/rounds.ts";
import { listSerialPorts } from "../utils/serialPorts.ts";
import { Turns } from "../utils/turns.ts";
import { AGWEventGeneratorClass, type FireAlarm } from "./accessGatewayClass.ts";
import type { Controller, ControllerServices } from "./controllerClass.ts";
import { ConverteMode, type ConverterChanges, ConvertorClass } from "./converterClass.ts";
import { UsbAdapters } from "./deviceManager/adapters.ts";
import { CardRequests } from "./deviceManager/cardRequests.ts";
import { DialIns } from "./deviceManager/dialIns.ts";
import { isEndpointOtherDevice, lostRecord } from "./deviceManager/endpoints.ts";
import { type ExcludedAdapter, ExcludedAdapters } from "./deviceManager/excludedAdapters.ts";
import { FormerPlaces } from "./deviceManager/formerPlaces.ts";
import { deviceLog, log } from "./deviceManager/log.ts";
import { isSamePlace, Merge, type NewcomerProps, NOBODY } from "./deviceManager/merge.ts";
import { ConverterPool } from "./deviceManager/pool.ts";
import { ProxySearch } from "./deviceManager/proxySearch.ts";
import { DeviceSearch } from "./deviceManager/search.ts";
import type { ListPorts } from "./deviceManager/usbPorts.ts";
import { UsbSearch } from "./deviceManager/usbSearch.ts";
import type { LineType } from "./vantelTypes.ts";

export type { Holders } from "./deviceManager/cardRequests.ts";
export type { ConverterEntry } from "./deviceManager/pool.ts";

/** How often devices are looked for; 0 leaves that out. */
const DEF_SERCH_INTEREVAL = Number(process.env.DEF_SERCH_INTEREVAL ?? 5000);

/** So many milliseconds later the table has what the doors have been told or have acknowledged. */
const STORING_INTERVAL = 1000;

/** Whoever has changed the mode waits no longer for the table than so many milliseconds. */
const LONGEST_STORING = 2000;

/** Owns the converters of the running system, and holds the mode of the whole site. */
export class VantelDeviceMangager {
  readonly converter = new ConverterPool();
  /** What the controllers are to do about cards and hours. */
  readonly cards: CardRequests;
  readonly connectionSettings = {
    /** The keys under which converters are looked for at the proxy server: secrets, and in memory only. */
    proxy: { keysArr: [] as string[] },
  };
  private mode: ConverteMode = ConverteMode.NORMAL;
  /** When the mode was set last, or a controller has raised the alarm. */
  private updatedAt = Date.now();
  private readonly adapters = new UsbAdapters(this.converter);
  private readonly excluded: ExcludedAdapters;
  private readonly merge: Merge;
  private readonly usb: UsbSearch;
  private readonly search: DeviceSearch;
  private readonly dialIns: DialIns;
  private readonly proxySearch: ProxySearch;
  private readonly formerPlaces: FormerPlaces;
  private readonly turns = new Turns();
  private timers: NodeJS.Timeout[] = [];
  private stopStoring = () => {};

  constructor(
    private readonly services: ControllerServices,
    listPorts: ListPorts = listSerialPorts,
  ) {
    const { adapters, converter: pool } = this;
    this.cards = new CardRequests(pool, services);
    this.excluded = new ExcludedAdapters(pool, services.models, listPorts);
    this.merge = new Merge(pool, adapters, services, () => this.mode);
    this.usb = new UsbSearch(services, pool, this.merge, adapters, this.excluded, listPorts);
    this.search = new DeviceSearch(services, pool, this.merge, this.usb);
    this.dialIns = new DialIns(services, pool, this.merge);
    this.proxySearch = new ProxySearch(services, pool, this.merge);
    this.formerPlaces = new FormerPlaces(services, pool, this.merge);
    const { AGW_FIRE_ALARM } = AGWEventGeneratorClass.EVENT_TYPES;
    services.accessGate.eventTransmiter.on(AGW_FIRE_ALARM, (alarm) => this.onFireAlarm(alarm));
  }

  async init(): Promise<BasicResponse> {
    const { Evacuation } = this.services.models;
    await outlast(() => Evacuation.load());
    this.stopStoring = inRounds(
      STORING_INTERVAL,
      () => Evacuation.store(),
      (caught) => log.reportFault("EVACUATIONS", caught),
    );
    this.excluded.loadExcludedAdapters();
    const loaded = await this.loadConvertersDB();
    log.console("INIT", "CONVERTERS_LOAD_DB_INFO", `  STATUS: [${loaded.status}]`);
    log.console("INIT", "DEVICE_SCAN_STATUS");
    if (DEF_SERCH_INTEREVAL > 0)
      this.timers = [
        setInterval(() => void this.scanDevice(), DEF_SERCH_INTEREVAL),
        setInterval(() => void this.connectionHandler(), DEF_SERCH_INTEREVAL),
      ];
    // Whoever can order an evacuation means every door, also if we are killed right after that.
    await Promise.all([...this.converter.workList.values()].map(({ loading }) => loading));
    return ok("Init Device Manager done successfully");
  }

  async stop(): Promise<void> {
    this.stopStoring();
    for (const timer of this.timers) clearInterval(timer);
    const searches = [this.search, this.dialIns, this.proxySearch, this.formerPlaces];
    await Promise.all(searches.map((one) => one.stop()));
    await this.empty();
  }

  /** Takes every stored converter into the pool that isn't there yet. */
  async loadConvertersDB(): Promise<BasicResponse<ReadonlyMap<number, ConvertorClass>>> {
    log.console("LOAD_CONVERTERS_DB", "CONVERTERS_LOAD_DB_INFO");
    const rows = await outlast(() => this.services.models.Converter.table.findAll());
    const serial = rows.filter(({ connType }) => connType === "SERIAL");
    for (const row of rows) {
      await this.take(row);
      const converter = this.converter.workList.get(row.id);
      const isShared = serial.includes(row) && serial.filter((other) => isSamePlace(other, row)).length > 1;
      // Which of the devices is on the port now, only the search for devices can tell.
      if (!isShared || !converter || converter.deviceMismatch) continue;
      if (converter.isAnswering || converter.checkLineLock()) continue;
      await converter.setDeviceMismatch("");
      const what = `Converters share endpoint [${row.address}]. Polling suspended until scan.`;
      deviceLog.info(`${what} S/N: [${row.serial}]`);
    }
    return ok("Load converters from db done succsessfully.", this.converter.workList);
  }

  /** Begins anew after the tables were replaced. Nobody works on the old rows any more once this has been called. */
  async reloadConverters(): Promise<BasicResponse> {
    await this.empty();
    const loaded = await this.loadConvertersDB();
    const details = ` RELOADED: [${this.converter.workList.size}] STATUS: [${loaded.status}]`;
    log.console("LOAD_CONVERTERS_DB", "CONVERTERS_LOAD_DB_INFO", details);
    return loaded;
  }

  /**
   * Adds a converter to the system. A stored one in the same place comes back instead when the pool has lost it, unless
   * `restore` forbids that.
   */
  createConverter(fields: NewConverter, { restore = true } = {}): Promise<BasicResponse<ConverterRow>> {
    return this.turns.take("create", async () => {
      const { Converter } = this.services.models;
      const { address, connType, serial } = fields;
      const port = Number(fields.port);
      const isProxy = connType === "PROXY";
      const stored = isProxy
        ? await Converter.checkBySerial(serial)
        : await Converter.checkEndpointOnEntry(address, port);
      if (!isOk(stored) && stored.status !== "ERROR_NOT_FOUND") return stored as BasicResponse<never>;

      if (isOk(stored)) {
        // A proxy server has one address for all its converters.
        const where = isProxy ? { serial } : { address, port };
        const records = await Converter.table.find({ where });
        if (isProxy || !isEndpointOtherDevice(records, fields)) {
          const lost = restore ? lostRecord(records, this.converter) : undefined;
          return lost ? this.restore(lost) : alreadyAssigned();
        }
      }
      const added = await Converter.add({ ...fields, port });
      if (isOk(added)) await this.take(added.data);
      return added;
    });
  }

  async deleteConverter(id: number): Promise<BasicResponse> {
    const { workList } = this.converter;
    const locked = workList.get(id)?.checkLineLock();
    if (locked) return locked;
    const deleted = await this.services.models.Converter.delete(id);
    if (!isOk(deleted)) return deleted;
    const converter = workList.get(id);
    await converter?.dispose();
    workList.delete(id);
    if (converter) this.tellOfOpenDoors(converter);
    return deleted;
  }

  async updateConverter(id: number, changes: ConverterChanges): Promise<BasicResponse> {
    const converter = this.converter.workList.get(id);
    if (!converter)
      return failure("ERROR_INVALID_PARAMETER", `Converter with id:[${id}] not found wrong arguments.`);
    // Whoever enters another address knows where the converter is.
    if (!isSamePlace({ ...converter.line, ...changes }, converter.line))
      await this.services.models.FormerPlace.forget(id);
    return converter.updateProps(changes);
  }

  getExcludedAdapters(): Promise<ExcludedAdapter[]> {
    return this.excluded.list();
  }

  /** Takes one adapter off the list, or all. The converters that it has kept out of the pool come back. */
  async clearExcludedAdapters(serial?: string): Promise<BasicResponse<string[]>> {
    const cleared = await this.excluded.clear(serial);
    if (!isOk(cleared)) return cleared;
    this.usb.forgetPorts();
    const loaded = await this.loadConvertersDB();
    if (!isOk(loaded)) deviceLog.warn(`Load converters after excluded adapters clear: ${loaded.message}`);
    const details = `S/N: [${cleared.data.join(", ")}] WORKLIST: [${this.converter.workList.size}]`;
    deviceLog.info(`Excluded USB adapters cleared. ${details}`);
    return cleared;
  }

  getMode(): ConverteMode {
    return this.mode;
  }

  /** What an open page shows of a fire: also the doors that are left in one in which the server has restarted. */
  getFireState() {
    const { converter, mode } = this;
    const isFire = mode === ConverteMode.FIRE;
    return {
      mode,
      updatedAt: this.updatedAt,
      stillLocked: isFire ? converter.stillLocked : 0,
      stillEvacuated: isFire ? 0 : converter.stillEvacuated,
      heldByInputs: isFire ? 0 : converter.heldByInputs,
    };
  }

  /** Whether there is a fire, or an alarm, that somebody who has seen the state of then doesn't know of. */
  isNewFire(updatedAt: unknown): boolean {
    return this.mode === ConverteMode.FIRE && updatedAt !== this.updatedAt;
  }

  /**
   * Puts the whole site into fire mode or ends it, before it returns. After a restart the mode is normal again, and the
   * doors can still be in the evacuation that the server had begun.
   */
  setMode(mode: unknown): BasicResponse {
    const known = Object.values(ConverteMode).find((one) => one === mode);
    if (!known) return failure("ERROR_INVALID_PARAMETER", "Wrong mode value", mode);
    this.mode = known;
    this.touch();
    const { Evacuation } = this.services.models;
    const doors = [...this.converter.controllers()];
    const devices = (some: readonly Controller[]) => some.map(({ props }) => props.device);
    // Who is switched on later has to open, too, also after a restart.
    if (known === ConverteMode.FIRE) Evacuation.begin(devices(doors));
    // The database can have been away while they were commanded, and the server have restarted since.
    else Evacuation.end(devices(doors.filter(({ fireState }) => fireState === 1)));
    const converters = [...this.converter.workList.values()];
    const results = converters.map((one) => one.setInternalMode(known));
    return results.every(isOk) ? ok("Set mode successfully") : failure("ERROR", "Set mode done with errors");
  }

  /**
   * Ends once a restart can't make us forget what the doors have been told, or have yet to be told, nor which alarms we have
   * heard. They know already: a database that is away holds up nobody for long, and gets it later.
   */
  async storeEvacuations(): Promise<void> {
    const evacuations = this.services.models.Evacuation.store().catch(() => {});
    const journals = [...this.converter.controllers()].map(({ journal }) => journal.storeRead());
    const limit = delay(LONGEST_STORING, undefined, { ref: false });
    await Promise.race([Promise.all([evacuations, ...journals]), limit]);
  }

  /** A controller has begun an evacuation by itself: its fire input, or the heat. */
  private onFireAlarm({ serial, reasonName }: FireAlarm): void {
    this.touch();
    if (this.mode === ConverteMode.FIRE) return;
    const { status } = this.setMode(ConverteMode.FIRE);
    log.watch("FIRE_ALARM", this.storeEvacuations());
    const details = ` CONTROLLER S/N: [${serial}] REASON: [${reasonName}] STATUS: [${status}]`;
    log.report("FIRE_ALARM", "FIRE_MODE_AUTO_ON", details);
  }

  /** Each time is another one, also when two fall together or the clock was set back. */
  private touch(): void {
    this.updatedAt = Math.max(Date.now(), this.updatedAt + 1);
  }

  /** Nobody tells the doors of a deleted converter any more that a fire is over, unless another one has them by now. */
  private tellOfOpenDoors({ controllersManager, props }: ConvertorClass): void {
    const open = [...controllersManager.listMap.values()].filter(
      (door) => door.isEvacuated && !this.converter.getController(door.props.id),
    );
    if (open.length === 0) return;
    const doors = open.map((door) => `${door.props.name ?? ""} S/N ${door.props.serial}`.trim());
    const details = ` CONVERTER S/N: [${props.serial}] DOORS: [${doors.join(", ")}]`;
    log.report("DELETE_CONVERTER", "DOORS_LEFT_OPEN", details);
  }

  private async restore(record: ConverterRow): Promise<BasicResponse<ConverterRow>> {
    const { address, port, serial } = record;
    await this.take(record);
    const details = ` S/N: [${serial}] ADDRESS: [${address}] PORT: [${port}]`;
    log.report("RESTORE_CONVERTER", "CONVERTER_RESTORED_FROM_DB", details);
    return ok(`Converter with same props found in DB and restored in list. S/N: [${serial}]`, record);
  }

  /** Takes a converter object into the pool, or what it tells into the one that is there for the same device. */
  cesspool(newConverter: ConvertorClass, props: NewcomerProps): Promise<void> {
    return this.merge.cesspool(newConverter, props);
  }

  private take(row: ConverterRow): Promise<void> {
    const { address, port, type, firmwareVersion, mode, authKey } = row;
    const line = { num: 1, type: row.connType as LineType, address, port, client: NOBODY };
    const converter = new ConvertorClass(
      this.services,
      { ...line, ...(authKey && { authKey }) },
      {
        type: type ?? undefined,
        firmwareVersion: firmwareVersion ?? undefined,
        mode: mode ?? undefined,
      },
    );
    return this.cesspool(converter, { ...row, inSystem: true });
  }

  /** What comes in meanwhile stays. */
  private async empty(): Promise<void> {
    const { workList } = this.converter;
    const empty = async ([id, converter]: [number, ConvertorClass]) => {
      await converter.dispose();
      workList.delete(id);
    };
    await Promise.all([...workList].map(empty));
  }

  /** Looks for converters on the network and on the USB ports. */
  scanDevice(): Promise<void> {
    return this.search.scanDevice();
  }

  /** Sees to the lines that begin elsewhere: of converters that dial in, that a proxy server holds, or that are back. */
  async connectionHandler(): Promise<void> {
    log.watch("FORMER_PLACES", this.formerPlaces.search(this.mode));
    try {
      this.dialIns.tcpServerHandler();
      await this.proxySearch.proxyHandler(this.connectionSettings.proxy.keysArr);
    } catch (error) {
      log.reportFault("PROXY_HANDLER", error);
    }
  }
}

function alreadyAssigned(): BasicResponse<never> {
  return failure("ERROR_ALREADY_ASSIGNED", "Converter with same props add in sysytem");
}
