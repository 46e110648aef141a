/*
 * Keeps a set of USB serial numbers in memory and mirrors it in one setting, so that lookups need
 * no storage access. Loading fills the set from the setting; until then only serials added in this
 * run are known. Each change alters the set first and then writes it out whole. The listing joins
 * the set with the ports plugged in now, the pool and the stored converters, and changes none of
 * them.
 */
import type { Models } from "../../models/registry.ts";
import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { changeSetting, setting } from "../settings.ts";
import { deviceLog, usbLog } from "./log.ts";
import type { ConverterPool } from "./pool.ts";
import type { ListPorts } from "./usbPorts.ts";

const EXCLUDED_ADAPTERS_SETTING = "usb_adapters_excluded";

/** Where an excluded adapter is plugged in now, and which converter has that port. */
export interface ExcludedAdapter {
  serial: string;
  /**
   * Empty while the adapter isn't plugged in; then there is no converter either, as that is looked
   * up by port.
   */
  ports: { path: string; productId: string | undefined }[];
  converter: PortHolder | null;
}

interface PortHolder {
  id: number;
  serial: string | null | undefined;
  inSystem: boolean;
  /** Whether it is in the pool, or only stored. */
  inList: boolean;
}

/** The adapters of desktop readers, which look like those of converters. They are left alone, after a restart too. */
export class ExcludedAdapters {
  private readonly serials = new Set<string>();

  constructor(
    private readonly pool: ConverterPool,
    private readonly models: Models,
    private readonly listPorts: ListPorts,
  ) {}

  loadExcludedAdapters(): void {
    try {
      // An unset or empty setting counts as an empty list. Entries become strings because lookups
      // compare strictly: a stored 123 would never match "123". Text that can't be parsed is
      // logged and adds nothing.
      const stored: unknown = JSON.parse(setting(EXCLUDED_ADAPTERS_SETTING) || "[]");
      if (Array.isArray(stored)) for (const serial of stored) this.serials.add(String(serial));
      deviceLog.info(`Excluded USB adapters loaded. QTY: [${this.serials.size}]`);
    } catch (error) {
      deviceLog.error(`Load excluded USB adapters error: ${(error as Error).message}`);
    }
  }

  has(serial: string | undefined): boolean {
    return serial !== undefined && this.serials.has(serial);
  }

  async add(serial: string): Promise<void> {
    this.serials.add(serial);
    // A failed save is only logged. The serial stays excluded in memory, and the next successful
    // save writes it too.
    await this.saveExcludedAdapters();
  }

  /** A converter of the system works on an adapter that was taken for a reader's. */
  async forgiveExcludedAdapter(serial: string): Promise<void> {
    // A serial that isn't listed ends here, without a write or a message.
    if (!this.serials.delete(serial)) return;
    await this.saveExcludedAdapters();
    usbLog.info(
      `Серийник [${serial}] убран из списка исключённых: на этом USB-адаптере работает конвертер из системы`,
    );
    deviceLog.info(
      `USB adapter S/N: [${serial}] removed from excluded list: it belongs to a system converter`,
    );
  }

  /** Takes one adapter off the list, or all. What can't be stored stays on it: it would be back after a restart. */
  async clear(serial?: string): Promise<BasicResponse<string[]>> {
    // A copy, since the set shrinks before the save, which serializes what is left. If that fails,
    // the copy is put back; serials still in the set aren't doubled.
    const before = [...this.serials];
    if (serial !== undefined && !this.serials.has(serial))
      return failure("ERROR_NOT_FOUND", `Adapter S/N [${serial}] is not in excluded list`, []);
    const removed = serial === undefined ? before : [serial];
    for (const one of removed) this.serials.delete(one);
    const saved = await this.saveExcludedAdapters();
    if (isOk(saved)) return ok(`Excluded adapters cleared: [${removed.join(", ")}]`, removed);
    for (const one of before) this.serials.add(one);
    return failure("ERROR", `Excluded adapters not saved: ${saved.message}`, []);
  }

  async list(): Promise<ExcludedAdapter[]> {
    const plugged = await this.listPorts().catch((error: Error) => {
      deviceLog.error(`List serial ports error: ${error.message}`);
      return [];
    });
    const stored = await this.models.Converter.getInSystem();
    // Having no converters in the system is no error here. After a real one the list is still
    // made, from the pool alone.
    if (!isOk(stored) && stored.status !== "ERROR_NOT_FOUND")
      deviceLog.error(`Get converters from DB error: ${stored.message}`);
    const records = isOk(stored) ? stored.data : [];

    const holderOf = (path: string): PortHolder | undefined => {
      // The pool goes before the records, as its lines tell the current place.
      const member = [...this.pool.workList.values()].findLast(({ line }) => line.address === path);
      if (member) {
        const { id, serial, inSystem } = member.props;
        return { id, serial, inSystem, inList: true };
      }
      const record = records.find(({ address }) => address === path);
      return record && { id: record.id, serial: record.serial, inSystem: true, inList: false };
    };
    return Array.from(this.serials, (serial) => {
      const ports = plugged.filter(({ serialNumber }) => serialNumber === serial);
      // Ports without a holder drop out and the first holder found counts: with nobody on COM3 and
      // converter 7 on COM4, it is 7. With none at all the default gives null.
      const [converter = null] = ports.flatMap(({ path }) => holderOf(path) ?? []);
      return { serial, ports: ports.map(({ path, productId }) => ({ path, productId })), converter };
    });
  }

  private async saveExcludedAdapters(): Promise<BasicResponse> {
    const saved = await changeSetting(EXCLUDED_ADAPTERS_SETTING, JSON.stringify([...this.serials]));
    if (!isOk(saved)) deviceLog.error(`Save excluded USB adapters error: ${saved.message}`);
    return saved;
  }
}
