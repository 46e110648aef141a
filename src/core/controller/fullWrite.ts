import { isOutage } from "../../models/database/outage.ts";
import {
  attempt,
  BasicResponse,
  BasicResponseFromError,
  failure,
  isOk,
  ok,
  unwrap,
} from "../../utils/response.ts";
import { timeDiff } from "../helpers.ts";
import { type Choice, chooseCards } from "./cardChoice.ts";
import { CardMemory, Clearing, getCardsCapacity } from "./cardMemory.ts";
import { BLOCK, CardSlots } from "./cardSlots.ts";
import { CardSurvey, keepPlaces, type Places, type Slot } from "./cardSurvey.ts";
import { type Card, removalOf } from "./cardWork.ts";
import { countUsedCells } from "./clearing.ts";
import { forgetRequest, invokeSyncIdentifiers } from "./fullWriteRequest.ts";
import { newStages, type ProcessStatus } from "./fullWriteStages.ts";
import { syncShceduleThread } from "./hours.ts";
import { log } from "./log.ts";
import type { PendingAction } from "./pendingCards.ts";
import { giveWayToRemovals } from "./removals.ts";
import { syncLogDetails, writeSyncLog } from "./syncLog.ts";
import { type Bus, type Controller, REPAIR_TIME_MS } from "./types.ts";

const SUB_MODULE = "SYNC_IDENTIFIERS_THREAD";

export function isFullWriteDue(controller: Controller): boolean {
  const { fullWrite, invokeIdentifiersFlag, listFailedAt, services } = controller;
  if (!invokeIdentifiersFlag || getCardsCapacity(controller) === 0 || fullWrite?.isListing) return false;
  if (!controller.makeCardList && !services.makeCardList) return false;
  return listFailedAt === undefined || timeDiff(Date.now(), listFailedAt, REPAIR_TIME_MS);
}

/**
 * Makes the card memory of a controller hold exactly the cards of its zone. Those that are there already keep their cells
 * and are written anew in them, so that they open the door all the time.
 */
export async function syncIdentifiersThread(controller: Controller, bus: Bus): Promise<BasicResponse> {
  controller.fullWrite ??= new FullWrite(controller);
  return controller.fullWrite.goOn(bus);
}

/**
 * One write of all cards. It takes minutes and many visits: what interrupts a step throws, and the next visit goes on
 * with that step, where it has got to.
 */
export class FullWrite {
  /** No other controller of the bus is being written. */
  hasTurn = true;
  isListing = false;
  /** The door has come to another zone. Nothing of the list is written any more, or left in the queue. */
  isOutdated = false;
  private readonly stages = newStages();
  private readonly origin;
  private busy: ReturnType<Controller["startBusy"]> = null;
  private steps = [this.begin, this.writeHours, this.choose, this.find, this.clear, this.write, this.finish];

  /** None before it has been made. */
  private list: readonly Card[] | undefined;
  private listed: ReadonlySet<number> = new Set();
  /** What waited before the list was made: it has all that. */
  private former: PendingAction[] = [];
  /** Whose cards were taken away since. */
  private readonly removed = new Set<number>();
  private choice: Choice = { cards: [], expired: 0, overhead: 0 };
  /** How many of the chosen ones are written. */
  private done = 0;
  private survey: CardSurvey | undefined;
  private places: Places = { staying: new Set(), outdated: [] };
  private clearing: Clearing | undefined;
  /** Whose cells have refused to be cleared. */
  private uncleared: number[] = [];

  constructor(private readonly controller: Controller) {
    this.origin = controller.identifiersSyncOrigin;
  }

  async goOn(bus: Bus): Promise<BasicResponse> {
    if (this.isOutdated) return this.beginAnew().goOn(bus);
    if (!this.list) {
      log.watch(SUB_MODULE, this.makeList());
      return failure("ERROR_NOT_READY", "The list of cards is being made");
    }
    try {
      for (let [step] = this.steps; step; [step] = this.steps) {
        await step.call(this, bus);
        this.steps.shift();
      }
      return this.hasFailed ? failure("ERROR", "Sync identifiers") : ok("Sync identifiers");
    } catch (caught) {
      const failed = new BasicResponseFromError(caught);
      // Once the database is back the next visit goes on.
      return caught instanceof BasicResponse || isOutage(failed) ? failed : this.abort(failed);
    }
  }

  /** Whether a card may yet be written. While the list is being made nobody knows. */
  isAboutToWrite(cardId: number): boolean {
    return this.isListing || this.listed.has(cardId);
  }

  passOver(cardId: number): void {
    this.removed.add(cardId);
  }

  /** The next one keeps the turn of this one: half of what the door holds is wrong. */
  private beginAnew(): FullWrite {
    const { controller } = this;
    controller.endBusy(this.busy);
    controller.pendingIdentifiersSync = false;
    controller.fullWrite = new FullWrite(controller);
    return controller.fullWrite;
  }

  /** Neither the line nor the removals of this controller wait for it. */
  private async makeList(): Promise<void> {
    const { controller } = this;
    const { props, resources, services } = controller;
    const makeCardList = controller.makeCardList ?? services.makeCardList;
    this.isListing = true;
    this.former = resources.identifiersActionsList.list();
    const made = await attempt(async () => makeCardList?.(props.id) ?? failure("ERROR_NOT_READY", "No list"));
    if (made.status === "ERROR_NOT_FOUND") return this.withdraw();
    this.isListing = false;
    controller.listFailedAt = isOk(made) ? undefined : Date.now();
    if (isOk(made)) {
      this.list = made.data;
      this.listed = new Set(made.data.map((card) => card.props.id));
    } else {
      controller.fullWrite = undefined;
      log.console(SUB_MODULE, "IDENTIFIER_INVOKE_ERROR", `  SERIAL: [${props.serial}] ${made}`);
    }
  }

  /** Another request that comes from now on is a new one. */
  private withdraw(): Promise<void> {
    const forgotten = forgetRequest(this.controller);
    this.end("DONE");
    return forgotten;
  }

  private async begin(): Promise<void> {
    const { controller, stages } = this;
    this.busy = controller.startBusy("IDENTIFIERS_WRITE");
    controller.process.syncIdentifiers = {
      status: "IN_PROGRESS",
      error: null,
      map: Object.values(stages),
    };
    writeSyncLog(controller, "START", { identifiers: this.list?.length ?? 0 }, this.origin);
  }

  /** Whatever comes of them, the cards are written. */
  private writeHours(bus: Bus): Promise<void> {
    return syncShceduleThread(this.controller, bus, this.stages.schedule);
  }

  private async choose(): Promise<void> {
    const { preparation } = this.stages;
    preparation.start(1);
    this.choice = await chooseCards(this.controller, this.list ?? []);
    if (this.choice.overhead > 0) preparation.riseError(failure("ERROR_INVALID_HANDLE", "OVERHEAD_IDS_QTY"));
  }

  /** What a door holds can differ from our tables: they may be new, or from last night. */
  private async find(bus: Bus): Promise<void> {
    const { controller } = this;
    const { preparation } = this.stages;
    const memory = new CardMemory(controller, bus);
    this.survey ??= new CardSurvey(await countUsedCells(controller, memory));
    await this.survey.goOn(memory, this.giveWay);
    const cards = this.choice.cards.filter((card) => !this.isRemoved(card));
    this.places = await keepPlaces(controller, memory, cards, this.survey);
    preparation.update(1);
    preparation.end();
  }

  /** Clears all other cells that hold something. Their rows go after that. */
  private async clear(bus: Bus): Promise<void> {
    const { controller, places, stages, survey } = this;
    const { props, services } = controller;
    const { Controller: doors, ControllerMemory } = services.models;
    const { staying, outdated } = places;
    if (!survey) return;
    if (!this.clearing) {
      const cells = survey.used.size - staying.size;
      const details = ` TARGET QUANTITY: [${cells}]  S/N: [${props.serial}] `;
      log.console(SUB_MODULE, "SYNC_IDENTIFIERS_THREAD_CLEAR", details);
      stages.clear.start(cells);
      const isSpared = (cell: number) => staying.has(cell) || !survey.used.has(cell);
      this.clearing = new Clearing(survey.cells, (count) => stages.clear.update(count), isSpared);
    }
    const { refused } = this.clearing;
    const cleared = await this.clearing.goOn(new CardMemory(controller, bus), this.giveWay);
    const isRefused = ({ memoryFrom, memoryTo }: Slot) =>
      refused.some(({ from, to }) => memoryFrom < to && memoryTo >= from);
    this.uncleared = outdated.filter(isRefused).flatMap(({ identifierId }) => identifierId ?? []);
    const isOver = (slot: Slot) => !isRefused(slot);
    await ControllerMemory.table.delete({ id: outdated.filter(isOver).map(({ id }) => id) });
    const switched = await doors.switchClearFlag(props.id, { clearMemory: false });
    if (!isOk(switched))
      log.console(SUB_MODULE, "CLEAR_SWITCH_FLAG_ERROR", `   CONTROLLER:[${props.serial}]`);
    controller.clearFlags.resetAll();
    stages.clear.end(isOk(cleared) ? null : cleared);
  }

  private async write(bus: Bus): Promise<void> {
    const { controller } = this;
    const { cards } = this.choice;
    const { write } = this.stages;
    if (write.status === "IDLE") write.start(cards.length);
    const cardIds = cards.map(({ props }) => props.id);
    const slots = await CardSlots.read(controller, new CardMemory(controller, bus), cardIds);
    while (this.done < cards.length) {
      const block = cards.slice(this.done, this.done + BLOCK);
      await slots.reserve(block.filter((card) => !this.isRemoved(card)));
      for (const card of block) {
        this.giveWay();
        const written = this.isRemoved(card) ? ok("Taken away") : await slots.write(card.renewed());
        if (!isOk(written)) {
          write.end(written);
          return;
        }
        this.done++;
        write.update(1);
        controller.updateBusy(this.busy, this.done, cards.length);
      }
    }
    write.end();
  }

  private async finish(bus: Bus): Promise<void> {
    const { controller, done, stages } = this;
    const { cards, expired } = this.choice;
    const { info, props, resources, services } = controller;
    info.identifiersQty = await new CardMemory(controller, bus).countCells();
    info.identifiersQtyInMap = unwrap(
      await services.models.ControllerMemory.getIdentifiersQtyByCntrl(props.id),
    );
    const chosen = new Set(cards.map((card) => card.props.id));
    this.giveWay();
    await this.leaveToOthers(this.uncleared.filter((id) => !chosen.has(id)).map(removalOf));
    if (!this.hasFailed) await resources.identifiersActionsList.clear(this.former);
    await forgetRequest(controller);

    const counts = `CLEARED: [${stages.clear.total}] QUEUE: [${cards.length}] SKIPPED: [${expired}]`;
    const results = `WRITTEN: [${done}] FAILED: [${stages.write.status === "ERROR" ? 1 : 0}]`;
    const places = `IN MAP: [${info.identifiersQtyInMap}] POINTER: [${info.identifiersQty}]`;
    const report = ` S/N: [${props.serial}] ${counts} ${results} ${places}`;
    log.report(SUB_MODULE, "SYNC_IDENTIFIERS_THREAD_REPORT", report);
    writeSyncLog(controller, this.hasFailed ? "ERROR" : "SUCCESS", syncLogDetails(controller), this.origin);
    this.end("DONE");
  }

  /** Something that nobody expected would happen again and again. */
  private async abort(error: BasicResponse<never>): Promise<BasicResponse<never>> {
    const { controller } = this;
    writeSyncLog(controller, "ERROR", syncLogDetails(controller, error), this.origin);
    log.fault(SUB_MODULE, `${controller.props.serial} ${error}`);
    controller.setErrorState("UNEXPTED_ERROR", error.message);
    await attempt(async () => ok("OK", await this.leaveToOthers()));
    this.end("ERROR", error);
    return error;
  }

  /** What couldn't be written or cleared is tried again, card by card. */
  private async leaveToOthers(removals: Card[] = []): Promise<void> {
    const unwritten = this.choice.cards.slice(this.done).filter((card) => !this.isRemoved(card));
    const left = [...removals, ...unwritten].map((idClass) => ({ idClass }));
    const { identifiersActionsList: queue } = this.controller.resources;
    if (left.length > 0) await queue.pushLate(left, this.former);
  }

  private end(status: ProcessStatus, error: BasicResponse | null = null): void {
    const { controller } = this;
    Object.assign(controller.process.syncIdentifiers, { status, error });
    controller.endBusy(this.busy);
    controller.resources.identifiersActionsList.offerRoom();
    controller.fullWrite = undefined;
    controller.invokeIdentifiersFlag = false;
    if (controller.pendingIdentifiersSync) invokeSyncIdentifiers(controller);
  }

  private get hasFailed(): boolean {
    const { preparation, clear, write } = this.stages;
    return [preparation, clear, write].some(({ status }) => status === "ERROR");
  }

  private isRemoved({ props }: Card): boolean {
    return this.removed.has(props.id);
  }

  private readonly giveWay = (): void => {
    if (this.isOutdated) throw failure("ERROR_NOT_READY", "The door has come to another zone");
    giveWayToRemovals(this.controller);
    if (!this.hasTurn) throw failure("ERROR_NOT_READY", "Another controller is being written");
  };
}
