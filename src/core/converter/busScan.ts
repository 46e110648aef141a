import { attempt, isOk } from "../../utils/response.ts";
import { type Bus, LongRun, type ScanRecord } from "../controllerClass.ts";
import { ControllerStates } from "../controllersTypes.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { Connection } from "./connection.ts";
import { getConverterFullInfoPack } from "./information.ts";
import { log } from "./log.ts";

const SUB_MODULE = "CONVERTER_ACTIVE_STATE_HANDLER";

/** Reads what a converter tells of itself and of its bus, for as long as it takes, and tells the converter's object. */
export class BusScan {
  private readonly found: ScanRecord[] = [];
  private run: LongRun<Awaited<ReturnType<typeof getConverterFullInfoPack>>>;

  constructor(
    private readonly converter: ConvertorClass,
    private readonly connection: Connection,
  ) {
    const { props, scheduler } = converter;
    log.trace(SUB_MODULE, "CONVERTER_GET_GLOBAL_INFO", () => ` S/N: [${props.serial}]`);
    scheduler.begin("PULL_CONTROLLER_INFO");
    this.run = this.begin();
  }

  /** Goes on for as long as the line is lent. Answers whether all is read. */
  async goOn(lend: (run: LongRun) => Promise<void>): Promise<boolean> {
    await lend(this.run);
    if (this.run.isOver) await this.end();
    else this.tellControllers();
    return this.run.isOver;
  }

  private begin(): BusScan["run"] {
    return new LongRun((bus) => attempt(() => this.read(bus)), this.connection);
  }

  private read(bus: Bus): ReturnType<typeof getConverterFullInfoPack> {
    const { converter, found } = this;
    const { controllersManager, props, silence } = converter;
    // Those that are polled show their passports in a step of their own.
    const members = [...controllersManager.listMap.values()].filter(({ props }) => props.inSystem);
    const active = members.filter(({ props }) => props.state === ControllerStates.ACTIVE);
    const polled = new Set(active.map(({ props }) => props.idOnBus));
    const isLeftOut = (address: number) => silence.has(address) || polled.has(address);
    return getConverterFullInfoPack(bus, props.serial, { isLeftOut, controllers: found });
  }

  /** A converter that didn't answer gets its line opened anew, or is asked on if only itself can do that. */
  private async end(): Promise<void> {
    const { connection, converter } = this;
    const read = await this.run.result;
    if (isOk(read)) {
      // Whose doors are there tells whether the converter is the right one.
      this.tellControllers();
      log.watch(SUB_MODULE, converter.learn(read.data.info));
    } else {
      log.fault(SUB_MODULE, read);
      if (connection.client === converter.client) await converter.restartLineAfterExchangeError();
      if (connection.isOpen) this.run = this.begin();
    }
  }

  /** Each passport once: by the next time another device can sit there. */
  private tellControllers(): void {
    const { controllersManager } = this.converter;
    log.watch(SUB_MODULE, controllersManager.syncControllerListByScan(this.found.splice(0)));
  }
}
