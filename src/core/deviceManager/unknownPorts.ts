import { isOk } from "../../utils/response.ts";
import type { SerialPortInfo } from "../../utils/serialPorts.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { ConverterInfo } from "../vantelProtocol.ts";
import type { UsbAdapters } from "./adapters.ts";
import type { ExcludedAdapters } from "./excludedAdapters.ts";
import { deviceLog, usbLog } from "./log.ts";
import { checkPort, identifyConverter, isUsbReaderAnswer } from "./portProbe.ts";

/** To ask a device all that we can takes two seconds. */
const DEF_UNKNOWN_PORT_RETRY_MS = 30_000;

/** Finds out what is on the ports on which no known converter is. Every failure is told once. */
export class UnknownPorts {
  private readonly unopenablePortsWarned = new Set<string>();
  /** When a device that is neither converter nor reader is asked again, by its port. */
  private readonly unknownPortsRetryAt = new Map<string, number>();

  constructor(
    private readonly adapters: UsbAdapters,
    private readonly excluded: ExcludedAdapters,
  ) {}

  /** Finds out what is on a port. The converter is one of the system that had to leave the port to it. */
  async identify(port: SerialPortInfo, paused?: ConvertorClass): Promise<ConverterInfo | undefined> {
    const { path, serialNumber: adapter } = port;
    const device = `[${path}] S/N: [${adapter || "-"}]`;
    if (Date.now() < (this.unknownPortsRetryAt.get(path) ?? 0)) {
      usbLog.debug(`Порт [${path}] не опознан, повтор позже. S/N: [${adapter || "-"}]`);
      return undefined;
    }

    usbLog.debug(`Опрос USB-устройства PORT: ${device} PID: [${port.productId}]`);
    const identified = await identifyConverter(path);
    usbLog.debug(
      `Ответ конвертера на 0xC8+0x0D PORT: ${device} STATUS: [${identified.status}] ANSWER: [${JSON.stringify(identified.data)}]`,
    );
    if (identified.status === "ERROR_NOT_READY") {
      this.warnUnopenable(path, device);
      return undefined;
    }
    this.unopenablePortsWarned.delete(path);
    if (isOk(identified)) {
      this.unknownPortsRetryAt.delete(path);
      return identified.data;
    }

    const answer = await checkPort(path);
    usbLog.debug(`Ответ считывателя PORT: ${device} ANSWER: [${JSON.stringify(answer)}]`);
    if (answer === undefined) return undefined;
    // A reader without a number of its own can't be told from others like it.
    const isReader = Boolean(adapter) && isUsbReaderAnswer(answer);
    if (adapter && isReader) await this.exclude(adapter, path);
    else this.leaveAlone(path, device, answer);
    if (adapter && paused) this.adapters.logForeignDevice(paused, adapter, isReader);
    return undefined;
  }

  /** Another device has come to the port, or somebody wants to have all asked again. */
  forget(path?: string): void {
    if (path !== undefined) this.unknownPortsRetryAt.delete(path);
    else {
      this.unknownPortsRetryAt.clear();
      this.unopenablePortsWarned.clear();
    }
  }

  postpone(path: string): void {
    this.unknownPortsRetryAt.set(path, Date.now() + DEF_UNKNOWN_PORT_RETRY_MS);
  }

  private async exclude(adapter: string, path: string): Promise<void> {
    await this.excluded.add(adapter);
    this.unknownPortsRetryAt.delete(path);
    const text = `USB reader excluded from search. S/N: [${adapter}] PORT: [${path}]`;
    usbLog.debug(text);
    deviceLog.info(text);
    await this.adapters.removeExcludedAdapterFromWorkList(adapter);
  }

  private leaveAlone(path: string, device: string, answer: string): void {
    const wasTold = this.unknownPortsRetryAt.has(path);
    this.postpone(path);
    if (wasTold) return;
    const seconds = DEF_UNKNOWN_PORT_RETRY_MS / 1000;
    usbLog.warn(
      `Порт ${device} не опознан как конвертер (нет баннера K480-Vantel) и не опознан как считыватель - в список не добавляем, повтор через ${seconds} с. ANSWER: [${JSON.stringify(answer)}]`,
    );
    deviceLog.warn(
      `Port ${device} is neither a converter (no K480-Vantel banner) nor a USB reader - not added to list`,
    );
  }

  private warnUnopenable(path: string, device: string): void {
    if (this.unopenablePortsWarned.has(path)) return;
    this.unopenablePortsWarned.add(path);
    usbLog.warn(`Порт ${device} не открывается - устройство не добавляем, повтор на следующем скане`);
    deviceLog.warn(`Port ${device} is listed but cannot be opened - skip, retry on next scan`);
  }
}
