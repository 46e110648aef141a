import { setTimeout as delay } from "node:timers/promises";
import { attempt, type BasicResponse, failure, isOk, ok } from "../../../utils/response.ts";
import type { Controller } from "../../controllerClass.ts";
import type { ConvertorClass } from "../../converterClass.ts";
import { refusal, refusalOf } from "../../firmwareRefusal.ts";
import type { MessageKey } from "../../systemLogMessage.ts";
import { getConverterModeName, type LineType } from "../../vantelTypes.ts";
import { firmwareGlobal, firmwareSetResult, UPDATE_IS_RUNNING } from "../firmware.ts";
import { log } from "../log.ts";

const SHORTEST_FILE = 12;

/** A proxy server doesn't take the frames of a loader. */
const LINES: readonly LineType[] = ["SERIAL", "TCP", "SERVER"];

/** Entries of the journal are so many percent apart. */
const LOGGED_STEP = 10;

const LONGEST_OPERATION_MS = 30_000;
const WATCH_MS = 50;

const inFire = refusal("Включён режим пожара или идёт эвакуация: обновление прошивки невозможно", "FIRE");

const kinds = {
  CONVERTER: { subModule: "UPDATE_FIRMWARE", name: "Firmware update" },
  CONTROLLER: { subModule: "UPDATE_CONTROLLER_FIRMWARE", name: "Controller firmware update" },
} as const;

/**
 * What the updates of converters and of controllers have in common: there is one at a time, its line belongs to it
 * alone, and operators and the journal follow its course. The other converters go on meanwhile.
 *
 * A fire that begins before the loader has been addressed ends it. Any later one has to wait: a device with half of its
 * firmware would serve no door at all.
 */
export class FirmwareUpdate {
  private loggedPercent = 0;
  private lastEntry: [subModule: string, key: MessageKey, details: string] = ["", "DEFAULT_MESSAGE", ""];
  private busy: Controller["busy"] = null;

  constructor(
    private readonly converter: ConvertorClass,
    private readonly kind: keyof typeof kinds,
    private readonly controller?: Controller,
  ) {}

  /**
   * The check throws what makes the update impossible, and the work what ends it. The work answers the new version, if it
   * could read it.
   */
  async run<Subject>(
    check: () => Subject,
    work: (subject: Subject) => Promise<string | undefined>,
  ): Promise<BasicResponse> {
    const { controller, converter } = this;
    const { name } = kinds[this.kind];
    let subject: Subject;
    try {
      subject = check();
    } catch (obstacle) {
      return this.refuse(obstacle as BasicResponse | Error);
    }
    // Nothing is awaited up to here: two updates can't both find the way free.
    firmwareGlobal.updating = true;
    converter.firmwareUpdating = true;
    const type = controller ? `  TYPE: [${controller.props.type}] ` : "";
    this.tell("START", `${type} PORT: [${converter.line.address}]`);
    this.record("progress", 0);
    this.busy = controller?.startBusy("FIRMWARE", 100) ?? null;
    const done = await attempt(async () => {
      await this.takeLine();
      return ok(name, await work(subject));
    });
    controller?.endBusy(this.busy);
    converter.firmwareUpdating = false;
    firmwareGlobal.updating = false;
    if (isOk(done)) {
      this.tell("OK", done.data ? `  NEW VERSION: [${done.data}]` : "");
      this.record("ok", 100);
      return ok(`${name} done successfully`, this.serial);
    }
    this.tell("ERROR", `  DETAILS: [${done.message}]`);
    this.record("error", null, done);
    return failure("ERROR", `${name} error`, done.message);
  }

  /** Throws what keeps any device from getting new firmware now, in words for the operator. */
  checkLine(file: Buffer, wrongLine: string): void {
    const { client, firmwareUpdating, line, modeCheck } = this.converter;
    if (firmwareUpdating || firmwareGlobal.updating) throw refusal(UPDATE_IS_RUNNING, "RUNNING");
    if (this.isInFire) throw inFire;
    if (modeCheck.wrongMode) {
      const mode = `${modeCheck.converterMode} ${getConverterModeName(modeCheck.converterMode)}`;
      const advice = "переключите перемычку X4 в Advanced и повторите";
      throw refusal(`Конвертер не в режиме Advanced (сейчас режим ${mode}): ${advice}`, "WRONG_MODE", {
        MODE: mode,
      });
    }
    if (file.length < SHORTEST_FILE) throw refusal("Файл прошивки пуст или повреждён", "EMPTY_FILE");
    if (!client) throw refusal("У конвертера нет линии", "NO_LINE");
    if (!LINES.includes(line.type)) throw refusal(wrongLine, "WRONG_LINE", { LINE: line.type });
    if (client.connState !== "CONNECTED") {
      const advice = "подключение переустановите и повторите";
      const text = `Конвертер отключён (состояние [${client.connState}]), ${advice}`;
      throw refusal(text, "DISCONNECTED", { STATE: client.connState });
    }
  }

  progress(percent: number): void {
    this.record("progress", percent);
    this.controller?.updateBusy(this.busy, percent);
    if (percent < this.loggedPercent + LOGGED_STEP) return;
    this.loggedPercent = percent - (percent % LOGGED_STEP);
    this.tell("PROGRESS", "", ` ${this.loggedPercent}% `);
  }

  /** Before the loader is addressed. */
  async pause(ms: number): Promise<void> {
    if (await comesTrue(() => this.isInFire, ms)) throw inFire;
  }

  /** Waits for a device that starts anew, but not in a fire: its doors come first. Answers whether the time is over. */
  async restart(ms: number): Promise<boolean> {
    return !(await comesTrue(() => this.isInFire, ms));
  }

  /** The same with something that may take too long. Answers whether it has ended. */
  async ends(work: Promise<unknown>): Promise<boolean> {
    let isOver = false;
    const end = () => {
      isOver = true;
    };
    work.then(end, end);
    await comesTrue(() => isOver || this.isInFire, LONGEST_OPERATION_MS);
    return isOver;
  }

  /** The new version couldn't be read. The update is done all the same. */
  missVersion({ message }: BasicResponse): undefined {
    const [subModule, key, details] = this.lastEntry;
    log.console(subModule, key, `${details} VERSION READ: [${message}]`);
  }

  private get isInFire(): boolean {
    return this.converter.checkFireLock(this.controller) !== undefined || this.converter.hasOpenDoors;
  }

  private get serial(): string {
    const device = this.kind === "CONVERTER" ? this.converter : this.controller;
    return String(device?.props.serial ?? "-");
  }

  /** An update that goes on keeps its record. */
  private refuse(obstacle: BasicResponse | Error): BasicResponse {
    const { message } = obstacle;
    this.tell("ERROR", `  DETAILS: [${message}]`);
    if (!firmwareGlobal.updating) this.record("error", null, obstacle);
    return failure("ERROR", `${kinds[this.kind].name} error ${message}`);
  }

  /** Two dialogues on one line would mix, in the middle of the flashing. */
  private async takeLine(): Promise<void> {
    const isFree = await this.ends(this.converter.operation);
    await this.pause(0);
    if (!isFree) throw refusal("Линия конвертера занята другой операцией, повторите позже", "LINE_BUSY");
  }

  private record(
    status: "progress" | "ok" | "error",
    percent: number | null,
    obstacle?: BasicResponse | Error,
  ): void {
    const { id } = this.converter.props;
    firmwareSetResult(status, percent, this.serial, id, obstacle?.message, obstacle && refusalOf(obstacle));
  }

  private tell(step: "START" | "PROGRESS" | "OK" | "ERROR", after: string, before = ""): void {
    const { subModule } = kinds[this.kind];
    this.lastEntry = [
      subModule,
      `${this.kind}_FIRMWARE_UPDATE_${step}`,
      `${before} S/N: [${this.serial}]${after}`,
    ];
    log.journal(...this.lastEntry);
  }
}

/** Answers whether it has come true in time. */
async function comesTrue(condition: () => boolean, ms: number): Promise<boolean> {
  const end = performance.now() + ms;
  while (!condition()) {
    const left = end - performance.now();
    if (left <= 0) return false;
    await delay(Math.min(left, WATCH_MS));
  }
  return true;
}
