import { isOk } from "../../utils/response.ts";
import type { ControllerServices } from "../controllerClass.ts";
import { ConvertorClass, isSameNumber, type LineRecord } from "../converterClass.ts";
import { timeDiff } from "../helpers.ts";
import { isSamePlace, type Merge, NOBODY } from "./merge.ts";
import type { ConverterPool } from "./pool.ts";
import { isAtDoors, isRightDevice, tellOfRival } from "./rivals.ts";

/** In milliseconds. In a fire the right doors may be behind it. */
const PAUSE = { NORMAL: 30_000, FIRE: 5000 };

/** Looks whether converters are back where they were before somebody told that they had moved. */
export class FormerPlaces {
  private lastSearch = 0;
  private readonly found = new Set<ConvertorClass>();
  private running: Promise<unknown> | undefined;

  constructor(
    private readonly services: ControllerServices,
    private readonly pool: ConverterPool,
    private readonly merge: Merge,
  ) {}

  /** Passes until it is time again. */
  async search(mode: keyof typeof PAUSE): Promise<void> {
    if (this.running || !timeDiff(Date.now(), this.lastSearch, PAUSE[mode])) return;
    this.lastSearch = Date.now();
    this.running = this.searchAll();
    await this.running.finally(() => {
      this.running = undefined;
    });
  }

  async stop(): Promise<void> {
    for (const { client } of this.found) void client?.close();
    await this.running?.catch(() => {});
  }

  private async searchAll(): Promise<void> {
    const places = await this.services.models.FormerPlace.table.findAll();
    await Promise.all(
      places.map(async ({ converterId, address, port }) => {
        const line = { num: 1, type: "TCP", address, port, client: NOBODY } as const;
        const converter = this.pool.workList.get(converterId);
        if (converter?.props.state === "ACTIVE" && !this.isTaken(line, converter))
          await this.look(converter, line);
      }),
    );
  }

  /** To connect to a converter would take its line from whoever is on it. He knows whether it is the right one. */
  private isTaken(place: LineRecord, converter: ConvertorClass): boolean {
    return [...this.pool.workList.values()].some(
      ({ line, props, toldSerial }) =>
        props.inSystem &&
        line.type === "TCP" &&
        isSamePlace(line, place) &&
        !isSameNumber(toldSerial, converter.props.serial),
    );
  }

  private async look(converter: ConvertorClass, line: LineRecord): Promise<void> {
    const found = new ConvertorClass(this.services, line);
    this.found.add(found);
    const info = await found.assaignClient().finally(() => this.found.delete(found));
    const isSame = isOk(info) && isSameNumber(info.data.serial, converter.props.serial);
    if (isSame && (await converter.isThere())) tellOfRival(converter, line);
    // After a true move anybody can be at the former address.
    const isBack = isSame && (!isAtDoors(converter) || (await isRightDevice(converter, found)));
    if (!isBack || converter.checkLineLock()) return void (await found.client?.close());
    await converter.client?.close();
    await this.merge.admit(found, info.data);
  }
}
