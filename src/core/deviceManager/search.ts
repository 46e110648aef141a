import type { ControllerServices } from "../controllerClass.ts";
import { ConvertorClass } from "../converterClass.ts";
import { failures, log } from "./log.ts";
import type { Merge } from "./merge.ts";
import { NetworkSearch } from "./networkSearch.ts";
import type { UsbSearch } from "./usbSearch.ts";

const SUB_MODULE = "SCAN_DEVICE";

/** Looks for converters that nobody has entered, and for those that have moved. */
export class DeviceSearch {
  private readonly network = new NetworkSearch();
  private running: Promise<void> | undefined;

  constructor(
    private readonly services: ControllerServices,
    private readonly merge: Merge,
    private readonly usb: UsbSearch,
  ) {}

  /** Passes while the last search is still under way. */
  async scanDevice(): Promise<void> {
    if (this.running) return;
    this.running = this.search();
    await this.running;
    this.running = undefined;
  }

  async stop(): Promise<void> {
    this.network.stop();
    await this.running;
  }

  private async search(): Promise<void> {
    try {
      for (const { info, line } of await this.network.scanIPdevice())
        await this.merge.admit(new ConvertorClass(this.services, line), info);
      await this.usb.search();
      failures.end(SUB_MODULE);
    } catch (error) {
      if (failures.isNews(SUB_MODULE, String(error))) log.fault(SUB_MODULE, error);
    }
  }
}
