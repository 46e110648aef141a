import type { CardRule } from "../../models/controllerMemory.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import {
  type CardAction,
  type Controller,
  type ControllerServices,
  invokeSmartSyncIdentifiers,
  invokeSyncIdentifiers,
  isAboutToWrite,
  isInQuestion,
  type MakeCardList,
  type PeriodsClass,
  type SyncOrigin,
} from "../controllerClass.ts";
import { log } from "./log.ts";
import type { ConverterPool } from "./pool.ts";

const DONE = "Push shcedule done successfully.";

/** Stored in one transaction. Meanwhile nobody else can write on SQLite. */
const MOST_ROWS = 1000;

/** The controllers that hold a card, by their ids, with the rule that it has there. None is told while that may change. */
export type Holders = Map<number, CardRule | undefined>;

/** Hands the work on cards and hours out to the controllers, which do it when their converters get to them. */
export class CardRequests {
  constructor(
    private readonly pool: ConverterPool,
    private readonly services: ControllerServices,
  ) {}

  /** Asks for a write of all cards. The list is made when that begins. */
  invokePushIdentifiersToControllers(
    controllers: readonly { id: number }[],
    makeList: MakeCardList,
    origin: SyncOrigin,
  ): BasicResponse<undefined> {
    const step = "INVOKE_PUSH_IDENTIFIERS_CONTROLLERS";
    for (const { id } of controllers) {
      const controller = this.pool.getController(id);
      if (!controller) {
        log.console(step, "CONTROLLER_ERROR_NOT_FOUND", `  ID: [${id}]`, "ERROR");
        continue;
      }
      const invoked = invokeSyncIdentifiers(controller, makeList, origin);
      const serial = `  SERIAL: [${controller.props.serial}]`;
      if (isOk(invoked)) log.console(step, "IDENTIFIER_INVOKE_OK", serial);
      else if (invoked.status !== "ERROR_NOT_READY") log.console(step, "IDENTIFIER_INVOKE_ERROR", serial);
    }
    return ok(DONE);
  }

  /**
   * Begins the writes of all cards that the last process has left unfinished, and from now on those that controllers need
   * by themselves.
   */
  repeatPushes(makeList: MakeCardList): void {
    this.services.makeCardList = makeList;
  }

  /** The list of a write of all cards that goes on doesn't hold any more: it begins anew. */
  pushAgain(controllerId: number): void {
    const controller = this.pool.getController(controllerId);
    if (!controller?.fullWrite) return;
    controller.fullWrite.isOutdated = true;
    // It may just have ended but for its last steps.
    controller.pendingIdentifiersSync = true;
  }

  /**
   * Stores the changed cards of each controller and queues them, those of many at once: one after another, the last of two
   * hundred would wait for seconds. After a failure all may be handed over again.
   */
  async invokeSmartSyncIdentifiers(
    actions: ReadonlyMap<number, readonly CardAction[]>,
  ): Promise<BasicResponse<undefined>> {
    const step = "INVOKE_SMART_SYNC_IDENTIFIERS";
    const cards = new Set(
      [...actions.values()].flatMap((batch) => batch.map(({ idClass }) => idClass.props.id)),
    );
    const details = ` CARDS: [${cards.size}] CONTROLLERS: [${actions.size}]`;
    log.journal(step, "SMART_SYNC_IDENTIFIERS_START_INFO", details);
    const find = (id: number) => this.pool.getController(id);
    const share = async (some: readonly (readonly [number, readonly CardAction[]])[]) => {
      await invokeSmartSyncIdentifiers(this.models, new Map(some), find);
      for (const [id] of some) {
        const controller = find(id);
        if (controller) log.console(step, "IDENTIFIER_INVOKE_OK", `  SERIAL: [${controller.props.serial}]`);
        else log.console(step, "CONTROLLER_GET_ERROR_NOT_FOUND", `  ID: [${id}]`);
      }
    };
    const all = [...actions];
    const atOnce = Math.ceil(MOST_ROWS / (cards.size || 1));
    let result: BasicResponse<undefined> = ok(DONE);
    for (let start = 0; start < all.length; start += atOnce) {
      const some = all.slice(start, start + atOnce);
      if (isOk(await this.handOver(() => share(some)))) continue;
      // One bad row must not keep a lost card in all the other doors.
      const handed = await this.toEach(step, some, (id, batch) => share([[id, batch]]));
      if (!isOk(handed)) result = handed;
    }
    return result;
  }

  /** Takes queued actions back, by controller and id of the action. */
  async deleteActionOnQueue(
    actions: readonly { controllerId: number; id: number }[],
  ): Promise<BasicResponse<undefined>> {
    const step = "DELETE_ACTION_ON_QUEUE";
    const deleted = await this.toEach(step, actions.entries(), async (_, { controllerId, id }) => {
      const controller = this.pool.getController(controllerId);
      if (controller) await controller.resources.identifiersActionsList.withdraw(id);
      else unwrap(await this.models.ControllerAction.delete(controllerId, id));
      log.console(step, "CLEAR_QUEUE_FOR_CONTROLLER_OK", ` ${controllerId}`);
    });
    return isOk(deleted) ? ok("Delete action from queue") : deleted;
  }

  /** Hands over the latest hours of the zones. Those of a controller that isn't in the pool are looked up when it comes. */
  invokeSmartSyncShcedule(periods: ReadonlyMap<number, PeriodsClass>): BasicResponse<undefined> {
    const step = "INVOKE_PUSH_SCHEDULE_CONTROLLERS";
    for (const [id, holder] of periods) {
      const controller = this.pool.getController(id);
      controller?.resources.scheduleSmart.push(holder.periods);
      log.console(step, controller ? "PERIODS_INVOKE_OK" : "CONTROLLER_GET_ERROR_NOT_FOUND", `  ID: [${id}]`);
    }
    return ok(DONE);
  }

  /** Has a controller clear cards whose access has ended. It looks at each once more. */
  takeOut(controllerId: number, cardIds: readonly number[]): void {
    this.pool.getController(controllerId)?.resources.deleteIdentifier.add(cardIds);
  }

  /** Which controllers hold each of these cards, or are about to write it. A card that none holds has an empty map. */
  findHolders(cardIds: readonly number[]): Promise<BasicResponse<Map<number, Holders>>> {
    return attempt(async () => {
      // First what is under way: whatever has ended by now stands in the table.
      const holders = new Map(cardIds.map((id) => [id, this.findWriters(id)]));
      const inQuestion = new Map(cardIds.map((id) => [id, new Set(this.idsWhere(isInQuestion, id))]));
      const columns = ["identifierId", "controllerId", "configIdentifier"] as const;
      const slots = await this.models.ControllerMemory.table.findAll(
        { identifierId: [...cardIds] },
        { columns },
      );
      for (const { identifierId, controllerId, configIdentifier } of slots) {
        if (identifierId === null) continue;
        const isSettled = !inQuestion.get(identifierId)?.has(controllerId);
        holders.get(identifierId)?.set(controllerId, (isSettled && configIdentifier) || undefined);
      }
      return ok("Get controllers done successfully", holders);
    });
  }

  private get models(): Models {
    return this.services.models;
  }

  private findWriters(cardId: number): Holders {
    return new Map(this.idsWhere(isAboutToWrite, cardId).map((id) => [id, undefined]));
  }

  private idsWhere(isSo: (controller: Controller, cardId: number) => boolean, cardId: number): number[] {
    return [...this.pool.controllers()].flatMap((one) => (isSo(one, cardId) ? one.props.id : []));
  }

  private handOver(share: () => Promise<void>): Promise<BasicResponse<undefined>> {
    const { handovers } = this.models.ControllerAction;
    return attempt(() => handovers.together(() => share().then(() => ok(DONE))));
  }

  /** The failure of one keeps nobody else from his share. */
  private async toEach<Key, Share>(
    step: string,
    shares: Iterable<readonly [Key, Share]>,
    handOver: (key: Key, share: Share) => Promise<void>,
  ): Promise<BasicResponse<undefined>> {
    let result: BasicResponse<undefined> = ok(DONE);
    for (const [key, share] of shares) {
      const handed = await this.handOver(() => handOver(key, share));
      if (isOk(handed)) continue;
      log.reportFault(step, handed);
      result = handed as BasicResponse<never>;
    }
    return result;
  }
}
