import { setTimeout as delay } from "node:timers/promises";
import { attempt, type BasicResponse, failure, isOk } from "../../utils/response.ts";
import type { Bus, Controller, LongRun } from "../controllerClass.ts";
import { ControllerStates } from "../controllersTypes.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { VantelClient } from "../vantelClient.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import { BusScan } from "./busScan.ts";
import { unknownController } from "./commands.ts";
import type { Connection } from "./connection.ts";
import { isEvacuating, nextToTell } from "./evacuation.ts";
import { getControllerInfoOrign } from "./information.ts";
import { type LapStep, laps, remindOfFire, syncFireMode, type Turn } from "./laps.ts";
import { log } from "./log.ts";
import { DEF_CONVERTER_MODE_RECHECK_INTERVAL } from "./modeCheck.ts";
import type { QueueEntry } from "./types.ts";
import { controllersToWrite, hasLostCards, write } from "./writings.ts";

const SUB_MODULE = "CONVERTER_ACTIVE_STATE_HANDLER";

const DEF_WAIT_TIME_FOR_REPAIR_MS = 30_000;

/** In milliseconds. Then the other doors have their turn. */
const LONGEST_VISIT = 1000;

/** In milliseconds, for all doors together between two laps. Whoever reports a fire waits for so long. */
const LONGEST_WRITING = 3000;

/** In milliseconds. So long doors are held open in a fire before the rest of the work has its turn. */
const LONGEST_HOLD = 100;

/** More than one, so that a badge at one of sixty doors is known within three seconds, most of the time. */
const VISITS_A_TICK = 1.25;

/** In milliseconds. Whoever asks a silent controller waits for seconds, and asks the next one so much later. */
const PAUSE = 10_000;

type TimeLeft = () => number;

/**
 * All that a converter does on one connection of its line: one exchange after the other, and the next step only
 * with a tick of the converter. Once the connection is over no tick comes any more, so that whatever was still
 * under way fails and leads to nothing.
 */
export class Polling {
  /** The step under way. Nobody else may use the line before it has ended. */
  operation: Promise<void> = Promise.resolve();
  private readonly bus: Bus;
  private readonly turn: Turn;
  private scan: BusScan | undefined;
  /** How many visits with something to send may begin before the next tick. */
  private visitsLeft = 0;
  /** How many requests had gone out when the last visit was counted. */
  private counted = 0;
  private lastWritten: Controller | undefined;
  private resume: (() => void) | undefined;
  private finish = () => {};

  constructor(
    private readonly converter: ConvertorClass,
    private readonly connection: Connection,
  ) {
    this.bus = { header: HEADER_BYTE, line: connection };
    this.turn = this.takeTurn();
    converter.scheduler.connect();
    void this.run();
  }

  /** Unless it is told how much time is left, each run has the line for as long as others can wait. */
  private takeTurn(timeLeft?: TimeLeft): Turn {
    const { connection, converter } = this;
    return {
      ...this.bus,
      goOn: async (controller, run) => {
        if (!converter.scheduler.isPatient) return undefined;
        const { internalMode } = converter;
        // Nothing is written in a fire.
        const mayGoOn = () => controller.status !== "WAIT_REPAIR" && converter.internalMode === internalMode;
        return controller.runs.goOn(run, connection, (begun) => this.lend(begun, mayGoOn, timeLeft));
      },
    };
  }

  isOn(client: VantelClient): boolean {
    return this.connection.isOpen && this.connection.client === client;
  }

  get isAnswered(): boolean {
    return this.connection.isOpen && this.connection.hasAnswered;
  }

  end(): void {
    this.connection.end();
  }

  /** Lets it take its next step, unless it is still busy with the last one. */
  step(): void {
    const { resume } = this;
    if (!resume) return;
    this.resume = undefined;
    this.operation = new Promise((resolve) => {
      this.finish = resolve;
    });
    resume();
  }

  private tick(): Promise<void> {
    this.finish();
    return new Promise((resolve) => {
      this.resume = resolve;
    });
  }

  private async rest(ms: number): Promise<void> {
    const start = Date.now();
    while (Math.abs(Date.now() - start) <= ms) await this.tick();
  }

  private async run(): Promise<never> {
    while (true) {
      await this.tick();
      try {
        await this.prepare();
        await this.poll();
      } catch (error) {
        log.reportFault(SUB_MODULE, error);
      }
    }
  }

  private async prepare(): Promise<void> {
    while (!(await this.isModeRight())) await this.rest(DEF_CONVERTER_MODE_RECHECK_INTERVAL);
    await this.tick();
    const { controllersManager } = this.converter;
    controllersManager.leaveBus();
    const loaded = this.loadControllers();
    await this.goOnWithScan();
    // After a start there is nobody to poll yet, but soon will be.
    if (controllersManager.listMap.size === 0) await Promise.race([loaded, delay(LONGEST_VISIT)]);
  }

  private async poll(): Promise<never> {
    const { converter } = this;
    const { scheduler } = converter;
    while (true) {
      const { sent } = this.connection;
      const step = scheduler.next();
      if (step === "PULL_CONVERTER_INFO") this.scan ??= new BusScan(converter, this.connection);
      else if (step === "SYNC_CONTROLLER_EVENTS") await this.readAndWrite(step);
      else await this.lap(step);
      if (step === "PULL_CONTROLLER_INFO") await this.askMissing();
      if (scheduler.isPatient) await this.askSilent();
      // A long one goes on between the other steps.
      if (this.scan && scheduler.isPatient) {
        await this.nextTurn();
        await this.goOnWithScan();
      }
      // A step with nothing to send takes no time, but the rest of the server needs some.
      if (this.connection.sent === sent) await this.tick();
    }
  }

  private async isModeRight(): Promise<boolean> {
    const { modeCheck, props, queue } = this.converter;
    if (this.connection.props.type !== "SERIAL") return modeCheck.pass();
    const isRight = await modeCheck.checkConverterMode(this.connection, props.serial);
    this.connection.hasAnswered ||= modeCheck.isAnswered;
    if (modeCheck.isAnswered) this.converter.toldSerial = modeCheck.serial;
    queue.refuse(() => modeCheck.refusal);
    return isRight;
  }

  /** The database can be away for hours: meanwhile the bus goes on with the controllers that it had. */
  private async loadControllers(): Promise<void> {
    while (this.connection.isOpen && !(await this.areControllersLoaded())) {
      log.console(SUB_MODULE, "CONVERTER_WAIT_REPAIRE");
      await new Promise((resolve) => setTimeout(resolve, DEF_WAIT_TIME_FOR_REPAIR_MS).unref());
    }
  }

  private async areControllersLoaded(): Promise<boolean> {
    const loaded = await this.converter.loadControllers();
    if (!isOk(loaded))
      log.report(SUB_MODULE, "CONVERTER_INIT", ` STATUS: [${loaded.status}]  MESSAGE: [${loaded.message}]`);
    return isOk(loaded);
  }

  private async goOnWithScan(): Promise<void> {
    this.scan ??= new BusScan(this.converter, this.connection);
    if (await this.scan.goOn((run) => this.lend(run))) this.scan = undefined;
  }

  /** Finds out whether the silent controllers are back. In a fire that is urgent, and none is waited for. */
  private async askSilent(): Promise<void> {
    const { silence } = this.converter;
    const timeLeft = countdown(LONGEST_VISIT);
    const next = () => silence.next(isEvacuating(this.converter) ? 0 : PAUSE);
    for (let address = next(); address !== undefined && timeLeft() > 0; address = next()) {
      await this.nextTurn();
      await this.ask(address);
    }
  }

  /** A controller can start later than its converter: then no scan has found it yet, and none begins soon. */
  private async askMissing(): Promise<void> {
    const { controllersManager, silence } = this.converter;
    const isMissing = ({ props }: Controller) =>
      props.inSystem && props.state === ControllerStates.ACTIVE && props.idOnBus === null;
    // Of two that have changed places the first answer finds one, and the second the other.
    const missing = [...controllersManager.listMap.values()].filter(isMissing);
    for (const address of missing.map(({ lastAddress }) => lastAddress)) {
      if (!address || this.scan || silence.has(address)) continue;
      await this.nextTurn();
      await this.ask(address);
    }
  }

  /** In a fire it is told at the same time. */
  private async ask(idOnBus: number): Promise<void> {
    const { connection, converter } = this;
    const { controllersManager, silence } = converter;
    const controller = [...controllersManager.listMap.values()].find((one) => one.lastAddress === idOnBus);
    const isFire = isEvacuating(converter);
    // Meanwhile others have to be held open.
    const bus = isFire ? { ...this.bus, line: connection.hurry(2 * connection.answerTime.limit) } : this.bus;
    const { sent } = connection;
    if (controller && isFire) await syncFireMode(converter, controller, bus);
    // It hasn't answered the command, and would cost the others as much time again.
    if (connection.sent > sent && silence.has(idOnBus)) return silence.miss(idOnBus);
    const passport = await getControllerInfoOrign(bus, idOnBus);
    if (isOk(passport))
      log.watch(SUB_MODULE, controllersManager.syncControllerListByScan([{ idOnBus, passport }]));
    else if (silence.has(idOnBus)) silence.miss(idOnBus);
  }

  /** After the journals the controllers get what waits to be written, for as long as the others can wait. */
  private async readAndWrite(journals: "SYNC_CONTROLLER_EVENTS"): Promise<void> {
    const begin = Date.now();
    await this.lap(journals);
    // On a short bus, which is soon read, the journals come again the sooner.
    const writing = Math.min(Math.max(Math.abs(Date.now() - begin), LONGEST_VISIT), LONGEST_WRITING);
    const timeLeft = countdown(writing);
    const forFullWrite = Math.min(writing / 2, LONGEST_VISIT);
    // Once a door has all its cards the next one can begin. It needs a moment to list them.
    for (let pauses = 0; pauses < 2; ) {
      const { sent } = this.connection;
      if (!(await this.writeWaiting(timeLeft, forFullWrite)) || timeLeft() <= 0) break;
      pauses = this.connection.sent === sent ? pauses + 1 : 0;
      if (pauses > 0) await this.tick();
    }
  }

  /** Answers whether there may be more. */
  private async writeWaiting(timeLeft: TimeLeft, forFullWrite: number): Promise<boolean> {
    const { converter } = this;
    const waiting = controllersToWrite(converter, this.lastWritten);
    for (const controller of waiting) {
      // The one that gets all its cards comes last, and the others leave it some time.
      const isLeftTime = waiting.some((one) => one !== controller && one.fullWrite);
      const reserved = isLeftTime ? forFullWrite : 0;
      if (timeLeft() <= reserved) continue;
      // If each waited for a tick, some thirty doors would be all that get their changed cards between two laps.
      await this.makeWay();
      // Meanwhile another one may have got ready that has only a few cards to write.
      const visit = countdown(LONGEST_VISIT);
      const share = () => Math.min(visit(), timeLeft() - reserved);
      this.lastWritten = controller;
      const { sent } = this.connection;
      await write(converter, controller, this.takeTurn(share)).catch((error) => log.fault(SUB_MODULE, error));
      // A card that somebody takes away meanwhile doesn't wait for the end of the round.
      if (this.connection.sent > sent && hasLostCards(converter)) return true;
    }
    return waiting.length > 0;
  }

  /** Visits the controllers one by one. */
  private async lap(step: LapStep): Promise<void> {
    const { controllersManager, scheduler, silence } = this.converter;
    const { visit, end } = laps[step];
    let isWholeBus = !scheduler.isPatient;
    while (true) {
      await this.nextTurn();
      // A fire can begin at any door of the lap.
      if (isEvacuating(this.converter)) {
        this.connection.expectSilence();
        // A missed answer puts nobody aside.
        for (const one of controllersManager.listMap.values()) one.endRepair();
      }
      const controller = controllersManager.getNextActiveController(isWholeBus);
      if (!controller) return end && log.trace(SUB_MODULE, end);
      isWholeBus = false;
      if (silence.has(controller.props.idOnBus)) {
        controller.setOfflineState(true);
        continue;
      }
      // Those behind a controller that causes a fault need their visit too.
      await visit(this.converter, controller, this.turn).catch((error) => log.fault(SUB_MODULE, error));
      await remindOfFire(this.converter, controller, this.bus);
    }
  }

  /** Lends the line to a long run, until it ends or others have waited for long enough. */
  private async lend(run: LongRun, mayGoOn = () => true, timeLeft = countdown(LONGEST_VISIT)): Promise<void> {
    while ((await run.needsLine()) && timeLeft() > 0) {
      await this.makeWay();
      if (!mayGoOn()) return;
      await run.exchange(this.connection);
    }
  }

  /** Visits wait for their ticks, unless there was nothing to send. */
  private async nextTurn(): Promise<void> {
    const { scheduler } = this.converter;
    const { sent } = this.connection;
    if (sent !== this.counted) this.visitsLeft = Math.max(this.visitsLeft - 1, 0);
    this.counted = sent;
    while (this.visitsLeft < 1 && scheduler.isPatient) {
      await this.tick();
      this.visitsLeft += VISITS_A_TICK;
    }
    await this.makeWay();
  }

  /** Lets evacuations out first, and then operators' commands. */
  private async makeWay(): Promise<void> {
    const { queue, scheduler } = this.converter;
    while (true) {
      if (!this.connection.isOpen) await this.tick();
      await this.tellOfFire();
      const command = scheduler.isPatient ? queue.take() : undefined;
      if (!command) return;
      command.answer(await this.execute(command));
    }
  }

  /** Nothing comes before those that have heard nothing of a fire yet, or of its end. */
  private async tellOfFire(): Promise<void> {
    const { connection, converter } = this;
    const timeLeft = countdown(LONGEST_HOLD);
    while (connection.isOpen) {
      const controller = nextToTell(converter);
      if (!controller || (controller.lastFireCmdStamp > 0 && timeLeft() <= 0)) return;
      await syncFireMode(converter, controller, { ...this.bus, line: connection.hurry() });
    }
  }

  /** The controller and the state of the site may have changed since the command was queued. */
  private async execute(command: QueueEntry): Promise<BasicResponse> {
    const { controllersManager } = this.converter;
    const controller = controllersManager.listMap.get(command.controllerId);
    if (!controller) return unknownController();
    const refusal = command.fireLock ? this.converter.checkFireLock(controller) : undefined;
    return (
      refusal ??
      attempt(
        () => command.function(controller, this.bus),
        (error) => failure("UNEXPTED_ERROR", "Catch in queue", error),
      )
    );
  }
}

/** How many milliseconds are left from now on. It ends soon also when the server's clock is set. */
function countdown(ms: number): TimeLeft {
  const begin = Date.now();
  return () => ms - Math.abs(Date.now() - begin);
}
