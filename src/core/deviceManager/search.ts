import { groupBy } from "../../utils/groupBy.ts";
import type { ControllerServices } from "../controllerClass.ts";
import { ConvertorClass, isSameNumber, withoutZeros } from "../converterClass.ts";
import { failures, log } from "./log.ts";
import { isAnswering, isSamePlace, type Merge } from "./merge.ts";
import { type FoundConverter, NetworkSearch } from "./networkSearch.ts";
import type { ConverterPool } from "./pool.ts";
import { tellOfRival } from "./rivals.ts";
import type { UsbSearch } from "./usbSearch.ts";

const SUB_MODULE = "SCAN_DEVICE";

/** Looks for converters that nobody has entered, and for those that have moved. */
export class DeviceSearch {
  private readonly network = new NetworkSearch();
  private running: Promise<void> | undefined;

  constructor(
    private readonly services: ControllerServices,
    private readonly pool: ConverterPool,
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
      const found = [...(await this.network.scanIPdevice()), ...this.misplaced()];
      for (const answers of groupBy(found, keyOf).values()) await this.admit(answers);
      await this.usb.search();
      failures.end(SUB_MODULE);
    } catch (error) {
      if (failures.isNews(SUB_MODULE, String(error))) log.fault(SUB_MODULE, error);
    }
  }

  /**
   * The lines on which other converters have answered than those of their records: they tell where these are. A question to
   * the network doesn't cross a router.
   */
  private misplaced(): FoundConverter[] {
    const members = [...this.pool.workList.values()].filter(({ props }) => props.inSystem);
    return members
      .filter(({ isItself, line }) => !isItself && line.type === "TCP")
      .map((one) => {
        const { line, toldSerial } = one;
        // Nobody knows the number of a new converter, and a used one has that of another record. Its doors tell whose it is.
        const owner =
          members.find((other) => other.hasDoorBehind(one)) ??
          members.find(({ props }) => isSameNumber(props.serial, toldSerial));
        return { info: { serial: owner?.props.serial ?? toldSerial }, line: { ...line } };
      });
  }

  /** Anybody can answer, under any number. Where several do under the same one, a converter stays where it is. */
  private async admit(answers: readonly FoundConverter[]): Promise<void> {
    const known = this.pool.getConverter(answers[0]?.info.serial);
    const found = answers.find(({ line }) => known && isSamePlace(line, known.line)) ?? answers[0];
    if (!found) return;
    const other = answers.find(({ line }) => !isSamePlace(line, found.line));
    if (known && other) tellOfRival(known, other.line);
    // That one answer was lost doesn't tell that it has gone.
    const hasMoved = known && !isSamePlace(found.line, known.line);
    if (hasMoved && !isAnswering(known) && (await known.isThere())) return;
    await this.merge.admit(new ConvertorClass(this.services, found.line), found.info);
  }
}

function keyOf({ info, line }: FoundConverter): string {
  return info.serial ? withoutZeros(info.serial) : `${line.address}:${line.port}`;
}
