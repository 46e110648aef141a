import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, failure, ok } from "../../utils/response.ts";
import type { CardAction, MakeCardList, PeriodsClass, RewriteEntry, SyncOrigin } from "../controllerClass.ts";
import type { ConverterPool } from "./pool.ts";

const notReady = () => failure("ERROR_NOT_READY", "The synchronisation is not ready");

/** Hands the work on cards and hours out to the controllers, which do it when their converters get to them. */
export class CardRequests {
  constructor(
    readonly pool: ConverterPool,
    private readonly models: Models,
  ) {}

  /** Asks for a write of all cards. The list is made when that begins. */
  invokePushIdentifiersToControllers(
    _controllers: readonly { id: number }[],
    _makeList: MakeCardList,
    _origin: SyncOrigin,
  ): BasicResponse<undefined> {
    return notReady();
  }

  /** Asks again for the writes of all cards that the last process has left unfinished. */
  async repeatPushes(_makeList: MakeCardList): Promise<BasicResponse<undefined>> {
    return notReady();
  }

  /** Stores the changed cards of each controller and queues them. A failure may be handed over again as it is. */
  async invokeSmartSyncIdentifiers(
    _actions: ReadonlyMap<number, readonly CardAction[]>,
  ): Promise<BasicResponse<undefined>> {
    return notReady();
  }

  /** Takes queued actions back, by controller and id of the action. */
  async deleteActionOnQueue(
    _actions: readonly { controllerId: number; id: number }[],
  ): Promise<BasicResponse<undefined>> {
    return notReady();
  }

  invokeSmartSyncShcedule(_periods: ReadonlyMap<number, PeriodsClass>): BasicResponse<undefined> {
    return notReady();
  }

  async invokeRewriteIdentifiers(
    _entries: ReadonlyMap<number, readonly RewriteEntry[]>,
  ): Promise<BasicResponse<undefined>> {
    return notReady();
  }

  /** Which controllers hold each of these cards, or are about to write it. A card that none holds has an empty set. */
  findHolders(cardIds: readonly number[]): Promise<BasicResponse<Map<number, Set<number>>>> {
    return attempt(async () => {
      const holders = new Map(cardIds.map((id) => [id, new Set<number>()]));
      const slots = await this.models.ControllerMemory.table.findAll({ identifierId: [...holders.keys()] });
      for (const { identifierId, controllerId } of slots)
        if (identifierId !== null) holders.get(identifierId)?.add(controllerId);
      return ok("Get controllers done successfully", holders);
    });
  }
}
