import { ownAddress } from "../../utils/ownAddress.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import { Turns } from "../../utils/turns.ts";
import type { ControllerServices } from "../controllerClass.ts";
import {
  type ConverteMode,
  type ConverterFields,
  ConvertorClass,
  isSameNumber,
  type LineRecord,
} from "../converterClass.ts";
import { temporaryId, withTemporaryId } from "../temporaryIds.ts";
import type { ConverterInfo } from "../vantelProtocol.ts";
import { getUsbAdapterSerial, type UsbAdapters } from "./adapters.ts";
import { log, usbLog } from "./log.ts";
import type { ConverterPool } from "./pool.ts";

const SUB_MODULE = "CESSPOOL";

/** What a search on the network tells of a line that nobody holds. */
export const NOBODY = "0.0.0.0";

/** What is known of a converter that may be new. One that was only found has a temporary id. */
export type NewcomerProps = ConverterFields & { id: number };

/** Far more than a network has. Anybody on it can name a serial number, hang up, and name another. */
const FOUND_LIMIT = 1000;

/**
 * The one way into the pool. A converter that is loaded, added or found becomes a member, or the member that there is
 * for the same device learns from it: where it is now, or that it belongs to the system. A device is known by its serial
 * number first, and by its place only after that.
 */
export class Merge {
  private readonly turns = new Turns();

  constructor(
    private readonly pool: ConverterPool,
    private readonly adapters: UsbAdapters,
    private readonly services: ControllerServices,
    private readonly getMode: () => ConverteMode,
  ) {}

  cesspool(newcomer: ConvertorClass, props: NewcomerProps): Promise<void> {
    return this.turns.take("pool", async () => {
      try {
        const member = this.find(newcomer, props);
        if (member && props.inSystem && !member.props.inSystem) await this.promote(member, newcomer, props);
        else if (member) await this.follow(member, newcomer, props);
        else if (props.inSystem || props.serial || newcomer.line.type === "TCP")
          await this.enter(newcomer, props);
      } catch (error) {
        log.reportFault(SUB_MODULE, error);
      }
      // The device would refuse the member's own connection while this one is open.
      const isUsed = [...this.pool.workList.values()].some(({ client }) => client === newcomer.client);
      if (!isUsed) await newcomer.client?.close();
    });
  }

  /** Takes in a converter that was only found. Somebody may add it to the system later. */
  admit(found: ConvertorClass, info: Partial<ConverterInfo>, usbSerial?: string): Promise<void> {
    const { type, serial, firmwareVersion } = info;
    found.info = { type, serial, firmwareVersion };
    const known = { serial: usbSerial ?? serial, usbSerial, type };
    return this.cesspool(found, { id: temporaryId(new Set()), inSystem: false, ...known });
  }

  /** Puts a converter to work in the pool. */
  place(converter: ConvertorClass, props: NewcomerProps): void {
    if (props.inSystem && converter.line.type === "PROXY") converter.line.client = ownAddress();
    converter.initConverter(props);
    this.pool.workList.set(props.id, converter);
    converter.setInternalMode(this.getMode());
  }

  private find({ line }: ConvertorClass, props: NewcomerProps): ConvertorClass | undefined {
    const members = [...this.pool.workList.values()];
    const own = members.find((one) => one.props.inSystem && one.props.id === props.id);
    if (props.inSystem && own) return own;

    // Two records can have the same serial number or place. Each of them is a converter of its own.
    const candidates = props.inSystem ? members.filter((one) => !one.props.inSystem) : members;
    const isHere = (one: ConvertorClass) => isSamePlace(one.line, line);
    const same = candidates.filter((one) => isSameNumber(one.props.serial, props.serial));
    const known = same.find(isHere) ?? same[0];
    if (known || !["SERIAL", "TCP"].includes(line.type)) return known;
    return candidates.find((one) => isHere(one) && (line.type === "TCP" || !waitsForOther(one, props)));
  }

  private async enter(newcomer: ConvertorClass, props: NewcomerProps): Promise<void> {
    const { line } = newcomer;
    // A serial port opens only once.
    if (line.type === "SERIAL")
      for (const one of [...this.pool.workList.values()])
        if (!one.props.inSystem && isSamePlace(one.line, line))
          await this.adapters.removeExcludedAdapterFromWorkList(getUsbAdapterSerial(one), one.props.id);

    if (props.inSystem) await this.vacate(props.id);
    else this.makeRoom();
    const id = props.inSystem ? props.id : await this.candidateId(props.id);
    this.place(newcomer, { ...props, id });
  }

  /** The found converter is added to the system. It stays the same object, and a line that is open stays open. */
  private async promote(
    member: ConvertorClass,
    newcomer: ConvertorClass,
    props: NewcomerProps,
  ): Promise<void> {
    const { id, usbSerial } = member.props;
    if (isSameLine(member.line, newcomer.line)) member.line = newcomer.line;
    else await member.takeLine(newcomer);
    this.pool.workList.delete(id);
    await this.vacate(props.id);
    this.place(member, props);
    // The record knows only the device's own number.
    if (usbSerial) await this.adapters.rememberUsbAdapter(member, usbSerial);
  }

  /** The device is somewhere else now, or has dialled in again. */
  private async follow(
    member: ConvertorClass,
    newcomer: ConvertorClass,
    { usbSerial }: NewcomerProps,
  ): Promise<void> {
    const { line } = newcomer;
    const before = member.line;
    const isDialIn = before.type === "SERVER" && line.type === "SERVER";
    if (member === newcomer || (isSameLine(before, line) && !isDialIn)) return;
    if (member.checkLineLock()) return;
    // Somebody else holds its line.
    if (line.type === "TCP" && before.type !== "TCP" && line.client !== NOBODY) return;
    // Anybody on the network can name a serial number. Adapters don't lie: whoever answers at their old port is another.
    const isPlugged = before.type === "SERIAL" && usbSerial && usbSerial === getUsbAdapterSerial(member);
    if (member.props.inSystem && isAnswering(member) && !isDialIn && !isPlugged) return;
    const occupant = member.props.inSystem && before.type === "TCP" ? this.occupantOf(line) : undefined;
    if (occupant && (mayBeRight(occupant) || occupant.checkLineLock())) return;

    const stored = isSameLine(before, line) ? undefined : await this.store(member, line, usbSerial);
    // Each connection from outside has another port.
    if (stored && !isDialIn) {
      report(member, before, line, stored);
      if (!isOk(stored)) return;
      if (before.type === "TCP") await this.services.models.FormerPlace.leave(member.props.id, before, line);
    }
    await member.takeLine(newcomer);
    if (line.type === "SERIAL") {
      if (usbSerial) member.props.usbSerial = usbSerial;
      await this.adapters.clearDeviceMismatch(member);
      await this.adapters.pauseAddressOccupants(line.address, member, getUsbAdapterSerial(member));
    }
    member.reconnection.retryNow();
    // Its own converter is elsewhere, or there is a new one, which may have got the place that is free now.
    if (occupant) await this.follow(occupant, new ConvertorClass(this.services, before), occupant.props);
  }

  /** Whoever of the system has this network address. */
  private occupantOf(line: LineRecord): ConvertorClass | undefined {
    if (line.type !== "TCP") return undefined;
    return [...this.pool.workList.values()].find((one) => one.props.inSystem && isSameLine(one.line, line));
  }

  /** Only converters of the system have a record. */
  private async store(
    { props }: ConvertorClass,
    { address, port, type, authKey }: LineRecord,
    usbSerial: string | null | undefined,
  ): Promise<BasicResponse | undefined> {
    if (!props.inSystem) return undefined;
    const place = { address, port: Number(port), connType: type, authKey: authKey || null };
    const changes = usbSerial ? { ...place, usbSerial } : place;
    return this.services.models.Converter.updateProps(props.id, changes);
  }

  /** A new record has the id of a converter that was only found. That one goes on under another. */
  private async vacate(id: number): Promise<void> {
    const { workList } = this.pool;
    const occupant = workList.get(id);
    if (!occupant || occupant.props.inSystem) return;
    const free = await this.candidateId(id);
    workList.delete(id);
    occupant.props.id = free;
    workList.set(free, occupant);
  }

  /** Of those that were only found on the network, the one that came first goes. If it is there, it is found again. */
  private makeRoom(): void {
    const { workList } = this.pool;
    const found = [...workList.values()].filter(
      ({ line, props }) => !props.inSystem && line.type !== "SERIAL",
    );
    const [first] = found;
    if (!first || found.length < FOUND_LIMIT) return;
    workList.delete(first.props.id);
    void first.dispose();
  }

  /** The wanted id, or another one while it is taken. */
  private async candidateId(wanted: number): Promise<number> {
    const { table } = this.services.models.Converter;
    const stored = await table.find({ columns: ["id"], where: withTemporaryId });
    const taken = new Set([...this.pool.workList.keys(), ...stored.map(({ id }) => id)]);
    return taken.has(wanted) ? temporaryId(taken) : wanted;
  }
}

/** A port can come as text. */
export function isSamePlace(one: Pick<LineRecord, "address" | "port">, other: typeof one): boolean {
  return one.address === other.address && Number(one.port) === Number(other.port);
}

function isSameLine(one: LineRecord, other: LineRecord): boolean {
  return one.type === other.type && isSamePlace(one, other);
}

export function isAnswering({ client, isItself }: ConvertorClass): boolean {
  return client?.connState === "CONNECTED" && client.tmQty === 0 && isItself;
}

/** Until its bus has been read nobody knows whether its own doors are behind the converter that has come there. */
function mayBeRight({ isItself, props }: ConvertorClass): boolean {
  return isItself && props.state === "ACTIVE";
}

/** A converter on the same USB port that isn't there now: its place doesn't tell who the newcomer is. */
function waitsForOther(member: ConvertorClass, { usbSerial }: NewcomerProps): boolean {
  const own = getUsbAdapterSerial(member);
  return member.deviceMismatch !== null || Boolean(own && usbSerial && own !== usbSerial);
}

function report(
  { props }: ConvertorClass,
  before: LineRecord,
  line: LineRecord,
  stored: BasicResponse,
): void {
  const isUsb = before.type === "SERIAL" && line.type === "SERIAL";
  const [from, to] = [before, line].map(({ address, port }) => (isUsb ? address : `${address}:${port}`));
  const change = `${isUsb ? "PORT" : "ADDRESS"} CHANGED: [${from}] -> [${to}]`;
  const details = ` S/N: [${props.serial}] ${change} STATUS: [${stored.status}]`;
  log.report(SUB_MODULE, isOk(stored) ? "CONVERTER_UPDATE_OK" : "CONVERTER_UPDATE_ERROR", details);
  if (!isUsb) return;
  if (isOk(stored))
    usbLog.info(`Конвертер S/N: [${props.serial}] переставлен на другой порт: [${from}] -> [${to}]`);
  else
    usbLog.warn(
      `Не удалось переключить конвертер S/N: [${props.serial}] на порт [${to}] (${stored.status}) - остаётся на [${from}], повтор на следующем скане`,
    );
}
