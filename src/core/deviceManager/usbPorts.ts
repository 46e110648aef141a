import type { SerialPortInfo } from "../../utils/serialPorts.ts";
import { failures, log, usbLog } from "./log.ts";

const SUB_MODULE = "SCAN_SERILAL_DEVICE";

/** What the converters' USB adapters are known by. Desktop readers and others use the same ones. */
const VENDOR_ID = "0403";
const CANDIDATE_PIDS: readonly (string | undefined)[] = ["1237", "6001"];

export type ListPorts = () => Promise<readonly SerialPortInfo[]>;

/** Lists the ports that a converter can be on. */
export class UsbPorts {
  private lastList: string | undefined;

  constructor(private readonly listPorts: ListPorts) {}

  async scanSerilalDevice(): Promise<SerialPortInfo[]> {
    try {
      const ports = await this.listPorts();
      failures.end(SUB_MODULE);
      const candidates = ports
        .filter(({ vendorId, productId }) => vendorId === VENDOR_ID && CANDIDATE_PIDS.includes(productId))
        .map((port) => ({ ...port, serialNumber: port.serialNumber || undefined }));
      this.logNews(candidates);
      return candidates;
    } catch (error) {
      const { message } = error as Error;
      if (failures.isNews(SUB_MODULE, message))
        log.console(SUB_MODULE, "SCAN_SERIAL_DEVICE_ERROR", `   MESSAGE: [${message}]`);
      return [];
    }
  }

  private logNews(ports: readonly SerialPortInfo[]): void {
    const lines = ports.map(
      ({ path, vendorId, productId, serialNumber }) =>
        `USB DEVICE PATH: [${path}] VID: [${vendorId}] PID: [${productId}] S/N: [${serialNumber || "-"}] TYPE: [K480-Vantel] ROLE: [CONVERTER]`,
    );
    const list = lines.toSorted().join("\n");
    if (list === this.lastList) return;
    this.lastList = list;
    usbLog.debug(list || "USB DEVICE LIST IS EMPTY");
  }
}
