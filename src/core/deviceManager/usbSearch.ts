import type { SerialPortInfo } from "../../utils/serialPorts.ts";
import type { ControllerServices } from "../controllerClass.ts";
import { ConvertorClass, isSameNumber } from "../converterClass.ts";
import type { ConverterInfo } from "../vantelProtocol.ts";
import { getConverterModeName, isConverterModeAdvanced } from "../vantelTypes.ts";
import { getUsbAdapterSerial, type UsbAdapters } from "./adapters.ts";
import type { ExcludedAdapters } from "./excludedAdapters.ts";
import { usbLog } from "./log.ts";
import { type Merge, NOBODY } from "./merge.ts";
import type { ConverterPool } from "./pool.ts";
import { DEF_SERIAL_SPEED } from "./portProbe.ts";
import { UnknownPorts } from "./unknownPorts.ts";
import { type ListPorts, UsbPorts } from "./usbPorts.ts";

/** A device that no search has seen for so long has been unplugged in between. */
const ABSENCE_MS = 10_000;

/**
 * Follows the converters over the USB ports. They are known by the serial numbers of their adapters, and by their own
 * where the adapter is new or has none. Only a port on which nobody is known gets asked who is there.
 */
export class UsbSearch {
  private readonly ports: UsbPorts;
  private readonly unknownPorts: UnknownPorts;

  constructor(
    private readonly services: ControllerServices,
    private readonly pool: ConverterPool,
    private readonly merge: Merge,
    private readonly adapters: UsbAdapters,
    private readonly excluded: ExcludedAdapters,
    listPorts: ListPorts,
  ) {
    this.ports = new UsbPorts(listPorts);
    this.unknownPorts = new UnknownPorts(adapters, excluded);
  }

  /** The next search asks every port anew on which nobody is known. */
  forgetPorts(): void {
    this.unknownPorts.forget();
  }

  async search(): Promise<void> {
    for (const port of await this.ports.scanSerilalDevice()) await this.place(port);
  }

  private async place(port: SerialPortInfo): Promise<void> {
    const { path, serialNumber: adapter } = port;
    const members = [...this.pool.workList.values()];
    const here = members.filter((one) => isOn(one, path));
    const known = adapter ? members.find((one) => getUsbAdapterSerial(one) === adapter) : undefined;
    if ([...here, known].some((one) => one?.checkLineLock())) return;

    const isReader = this.excluded.has(adapter);
    if (known && here.includes(known)) return this.stay(known, port);
    if (known && (known.props.inSystem || !isReader)) return this.move(known, port);

    // The adapter is new here, or has no number. Whoever works on the port goes on.
    const occupant = here.find(({ deviceMismatch }) => !deviceMismatch) ?? here[0];
    const isUnquestioned = !adapter && !occupant?.deviceMismatch;
    if (occupant && (occupant.isAnswering || isUnquestioned)) return this.stay(occupant, port);
    if (occupant && adapter) await this.makeWay(occupant, port);
    if (!isReader) return this.meet(port, occupant?.props.inSystem ? occupant : undefined);
    usbLog.debug(`USB-считыватель в списке исключений, пропуск. S/N: [${adapter}] PORT: [${path}]`);
    await this.adapters.removeExcludedAdapterFromWorkList(adapter);
  }

  /** Asks the device who it is. A converter of the system may have had to leave the port to it. */
  private async meet(port: SerialPortInfo, paused: ConvertorClass | undefined): Promise<void> {
    const { path, serialNumber: adapter } = port;
    const banner = await this.unknownPorts.identify(port, paused);
    if (!banner) return;
    const owner = this.ownerOf(banner, path);
    if (owner) return this.takeBack(owner, port);
    if (adapter && paused) this.adapters.logForeignDevice(paused, adapter, false);
    await this.admit(banner, port);
  }

  /** The converter is where it was. One that has been away, or that is waited for, is connected at once. */
  private async stay(
    converter: ConvertorClass,
    { path, serialNumber: adapter }: SerialPortInfo,
  ): Promise<void> {
    const { client, reconnection } = converter;
    if (adapter && converter.isItself) {
      await this.excluded.forgiveExcludedAdapter(adapter);
      await this.adapters.rememberUsbAdapter(converter, adapter);
    }
    await this.adapters.clearDeviceMismatch(converter);
    const wasAway = Date.now() - converter.lastScanSeenStamp >= ABSENCE_MS;
    converter.lastScanSeenStamp = Date.now();
    if (client?.connState !== "CONNECTED" && (wasAway || reconnection.awaitingDevice))
      reconnection.retryNow();
    await this.adapters.pauseAddressOccupants(path, converter, adapter);
  }

  private async move(
    converter: ConvertorClass,
    { path, serialNumber: adapter }: SerialPortInfo,
  ): Promise<void> {
    const { line, props } = converter;
    if (adapter) await this.excluded.forgiveExcludedAdapter(adapter);
    const speed = line.type === "SERIAL" ? line.port : DEF_SERIAL_SPEED;
    await this.merge.cesspool(this.on(path, speed), { ...props, usbSerial: adapter });
  }

  /** Closes the port for the device that is there now. */
  private async makeWay(
    occupant: ConvertorClass,
    { path, serialNumber: adapter = "" }: SerialPortInfo,
  ): Promise<void> {
    const { deviceMismatch, props } = occupant;
    if (!props.inSystem) {
      const before = getUsbAdapterSerial(occupant);
      usbLog.debug(
        `USB-устройство на порту [${path}] заменено: [${before}] -> [${adapter}], кандидат убран из списка`,
      );
      return this.adapters.removeExcludedAdapterFromWorkList(before, props.id);
    }
    if (deviceMismatch?.serial !== adapter) {
      await occupant.setDeviceMismatch(adapter);
      this.unknownPorts.forget(path);
    }
    if (this.excluded.has(adapter)) this.adapters.logForeignDevice(occupant, adapter, true);
  }

  /**
   * The converter of the system that has answered. One that has never told its number is known by its place. One that
   * is connected elsewhere is another.
   */
  private ownerOf({ serial }: ConverterInfo, path: string): ConvertorClass | undefined {
    const members = [...this.pool.workList.values()].filter(
      ({ client, isItself, line, props }) =>
        props.inSystem &&
        line.type === "SERIAL" &&
        (line.address === path || client?.connState !== "CONNECTED" || !isItself),
    );
    const isNameless = ({ line, props }: ConvertorClass) =>
      line.address === path && !props.serial && !props.usbSerial;
    return members.find(({ props }) => isSameNumber(props.serial, serial)) ?? members.find(isNameless);
  }

  private async takeBack(owner: ConvertorClass, port: SerialPortInfo): Promise<void> {
    const { path, serialNumber: adapter } = port;
    const device = `S/N: [${owner.props.serial}] опознан на порту [${path}]`;
    usbLog.info(`Конвертер ${device} (USB-адаптер S/N: [${adapter || "-"}])`);
    if (owner.line.address === path) await this.stay(owner, port);
    else await this.move(owner, port);
  }

  private async admit(banner: ConverterInfo, { path, serialNumber: adapter }: SerialPortInfo): Promise<void> {
    const { mode, serial, type } = banner;
    const device = `S/N: [${serial}] PORT: [${path}]`;
    if (mode !== undefined && !isConverterModeAdvanced(mode))
      usbLog.warn(
        `Конвертер ${device} в режиме Mode:${mode} (${getConverterModeName(mode)}) - нужен только Advanced (Mode:1), переключите перемычку X4`,
      );
    else usbLog.debug(`Конвертер опознан. ${device} TYPE: [${type}] Mode:${mode}`);
    const found = this.on(path, DEF_SERIAL_SPEED);
    if (mode !== undefined) found.modeCheck.converterMode = Number(mode);
    await this.merge.admit(found, banner, adapter);
    // Without an adapter it is known by its number, which may belong to somebody who is connected elsewhere.
    if (![...this.pool.workList.values()].some((one) => isOn(one, path))) this.unknownPorts.postpone(path);
  }

  private on(path: string, speed: number): ConvertorClass {
    const line = { num: 1, type: "SERIAL", address: path, port: speed, client: NOBODY } as const;
    return new ConvertorClass(this.services, line);
  }
}

function isOn({ line }: ConvertorClass, path: string): boolean {
  return line.type === "SERIAL" && line.address === path;
}
