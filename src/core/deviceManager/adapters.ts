import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import type { ConvertorClass } from "../converterClass.ts";
import { deviceLog, log, usbLog } from "./log.ts";
import type { ConverterPool } from "./pool.ts";

/**
 * The serial number of a converter's USB adapter. By it a device is known on whatever port it appears; the port itself
 * is only a place. A converter that was only found has it for a serial number of its own.
 */
export function getUsbAdapterSerial({ props }: ConvertorClass): string | undefined {
  return props.usbSerial || (props.inSystem ? undefined : props.serial) || undefined;
}

/** Keeps apart the devices on the USB ports. */
export class UsbAdapters {
  /** The adapter in the place of each converter that waits, once the journal tells of it. */
  private readonly foreignDeviceNotified = new WeakMap<ConvertorClass, string>();

  constructor(private readonly pool: ConverterPool) {}

  async rememberUsbAdapter(converter: ConvertorClass, serial: string): Promise<BasicResponse<string>> {
    const { props, services } = converter;
    if (!serial) return failure("ERROR_INVALID_PARAMETER", "Wrong arguments", serial);
    if (props.usbSerial === serial) return ok("USB adapter serial already known", serial);
    props.usbSerial = serial;
    if (props.inSystem) {
      const stored = await services.models.Converter.updateProps(props.id, { usbSerial: serial });
      const about = `ID: [${props.id}] S/N: [${serial}] STATUS: [${stored.status}]`;
      if (!isOk(stored)) deviceLog.error(`Save USB adapter serial error. ${about}`);
    }
    return ok("USB adapter serial saved", serial);
  }

  /** Takes an object out of the pool, by its id or else by the serial number of the device or its adapter. */
  async removeExcludedAdapterFromWorkList(serial: string | undefined, id?: number): Promise<void> {
    const { workList } = this.pool;
    const converter = id === undefined ? this.findBySerial(serial) : workList.get(id);
    if (!converter || converter.checkLineLock()) return;
    await converter.dispose();
    workList.delete(converter.props.id);
    deviceLog.info(`USB device removed from converter list. S/N: [${serial}] ID: [${converter.props.id}]`);
  }

  /** One converter polls a port. Others on the same one wait for their own devices to come back. */
  async pauseAddressOccupants(
    address: string,
    keep: ConvertorClass,
    serial: string | undefined,
  ): Promise<void> {
    if (!serial) return;
    for (const converter of [...this.pool.workList.values()]) {
      const { deviceMismatch, line, props } = converter;
      if (converter === keep || line.type !== "SERIAL" || line.address !== address) continue;
      if (converter.checkLineLock()) continue;
      if (!props.inSystem) {
        await this.removeExcludedAdapterFromWorkList(getUsbAdapterSerial(converter), props.id);
      } else if (deviceMismatch?.serial !== serial) {
        await converter.setDeviceMismatch(serial);
        const device = `порт опрашивает прибор S/N: [${keep.props.serial}]`;
        usbLog.debug(`Запись S/N: [${props.serial}] на порту [${address}] приостановлена: ${device}`);
      }
    }
  }

  /** Tells once that a converter waits because something else is on its port. */
  logForeignDevice(converter: ConvertorClass, serial: string, isReader: boolean): void {
    if (this.foreignDeviceNotified.get(converter) === serial) return;
    this.foreignDeviceNotified.set(converter, serial);
    const { line, props } = converter;
    const { address } = line;
    const device = isReader ? "настольный считыватель" : "другое USB-устройство";
    usbLog.warn(
      `На порту [${address}] вместо конвертера S/N: [${props.serial}] ${device} S/N: [${serial}] - опрос приостановлен, ждём возврата прибора`,
    );
    const details = ` PORT: [${address}] CONVERTER S/N: [${props.serial}] DEVICE S/N: [${serial}]`;
    log.report("FOREIGN_PORT_DEVICE", "CONVERTER_DEVICE_MISMATCH", details);
  }

  /** Lets a paused converter go on. A pause that was never told of ends silently, too. */
  async clearDeviceMismatch(converter: ConvertorClass): Promise<boolean> {
    const { deviceMismatch, line, props } = converter;
    if (!deviceMismatch) return false;
    await converter.setDeviceMismatch();
    if (!this.foreignDeviceNotified.delete(converter)) return true;
    usbLog.info(
      `Конвертер S/N: [${props.serial}] снова на связи (порт [${line.address}]), опрос возобновлён`,
    );
    const details = ` CONVERTER S/N: [${props.serial}] PORT: [${line.address}] FOREIGN S/N: [${deviceMismatch.serial}]`;
    log.report("FOREIGN_PORT_DEVICE_RESTORED", "CONVERTER_DEVICE_MISMATCH_CLEARED", details);
    return true;
  }

  /** Two without a serial number are not the same. */
  private findBySerial(serial: string | undefined): ConvertorClass | undefined {
    if (!serial) return undefined;
    const converters = [...this.pool.workList.values()];
    return converters.findLast((one) => one.props.serial === serial || getUsbAdapterSerial(one) === serial);
  }
}
