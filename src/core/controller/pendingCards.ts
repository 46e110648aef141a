import type { ListedAction } from "../../models/controllerActionListModel.ts";
import type { Models } from "../../models/registry.ts";
import { ok, unwrap } from "../../utils/response.ts";
import { timeDiff } from "../helpers.ts";
import {
  ACCESS_TYPE_SOURCE,
  type AccessRule,
  IdentifierClass,
  type StatusFlags,
} from "../identifierClass.ts";
import { LONGEST_RUN } from "./cardSlots.ts";
import type { Card, CardAction } from "./cardWork.ts";
import { type Controller, REPAIR_TIME_MS } from "./types.ts";

/** A changed card that waits for a controller, by the id of its row. */
export interface PendingAction extends CardAction {
  readonly id: number;
  /** When the controller refused it. */
  refusedAt?: number;
  /** Without a free cell it waits for one. */
  lacksCell?: boolean;
}

/** What has become of cards. */
export const noCounts = () => ({ written: 0, unwritten: 0, deleted: 0, undeleted: 0, homeless: 0 });

/** An action as it is stored, with the row of its card. */
export interface StoredAction {
  id: number;
  identifierId: number;
  accessType: string;
  statusFlags: string;
  identifierProps?: object;
}

/**
 * The changed cards that wait for one controller, the latest change of each. They are stored, and go only when the
 * controller has taken them.
 */
export class IdentifiersSmartSyncStorageClass {
  /** Since the history of the controller has told of it. */
  counts = noCounts();
  private readonly actionList = new Map<number, PendingAction>();
  /** Those of them that go before all others: whoever writes asks for them before each command. */
  private readonly revocations = new Map<number, PendingAction>();
  /** Those of these, again, whose cards were taken away themselves. */
  private readonly losses = new Map<number, PendingAction>();
  /** Stored by older versions, or damaged. */
  private unreadable: StoredAction[] = [];
  /** What the run that goes on has taken along, by card. */
  private underWay: ReadonlyMap<number, PendingAction> = new Map();

  constructor(
    private readonly controller: Controller,
    stored: readonly StoredAction[] = [],
  ) {
    for (const action of stored) {
      const idClass = cardOf(action);
      if (idClass) this.put({ id: action.id, idClass });
      else this.unreadable.push(action);
    }
  }

  isReady(): boolean {
    return this.canReplace || hasDue(this.actionList);
  }

  /** Whether cards wait that mustn't open the door any more. */
  hasRemovals(): boolean {
    return hasDue(this.revocations);
  }

  /** Whether one of them was taken away itself, and not by a rule. */
  hasLosses(): boolean {
    return hasDue(this.losses);
  }

  isAboutToWrite(cardId: number): boolean {
    return this.underWay.has(cardId);
  }

  list(): PendingAction[] {
    return [...this.actionList.values()];
  }

  /**
   * Takes along some of the most pressing ones, those that came last: who has just got a card stands at the door, while a
   * department can wait. While all cards are being written, or cleared, the ordinary ones do, too.
   */
  pull(): PendingAction[] {
    const { fullWrite, maintenance } = this.controller;
    const ordinary = fullWrite || maintenance ? [] : [this.actionList];
    const pressing = [this.losses, this.revocations, ...ordinary].find(hasDue) ?? new Map();
    const newest = [...pressing.values()].filter(isDue).reverse().slice(0, LONGEST_RUN);
    this.underWay = new Map(newest.map((action) => [action.idClass.props.id, action]));
    return newest;
  }

  /** Whether something newer has come for the card. What an operator has deleted meanwhile is still carried out. */
  isOutdated(action: PendingAction): boolean {
    return (this.actionList.get(action.id) ?? action) !== action;
  }

  /** Stores them. The latest of a card takes the place of what waited for it. */
  pushBatch(actions: readonly CardAction[]): Promise<void> {
    return this.inTurn(() => this.store(actions));
  }

  /** The same for what was worked out when only `former` waited: whatever has come for a card since is newer. */
  pushLate(actions: readonly CardAction[], former: readonly PendingAction[]): Promise<void> {
    return this.inTurn(() => {
      const known = new Set(former);
      const since = this.list().filter((action) => !known.has(action));
      const newer = new Set(since.map(({ idClass }) => idClass.props.id));
      return this.store(actions.filter(({ idClass }) => !newer.has(idClass.props.id)));
    });
  }

  /** Ends the run. What it has carried out goes, unless something newer has taken its place. */
  clear(done: readonly PendingAction[]): Promise<void> {
    return this.inTurn(async () => {
      const { props, services } = this.controller;
      const ids = done.filter((action) => !this.isOutdated(action)).map(({ id }) => id);
      if (ids.length > 0) unwrap(await services.models.ControllerAction.deleteSome(props.id, ids));
      for (const id of ids) this.clearInQueue(id);
      this.underWay = new Map();
    });
  }

  /** Takes back what is no longer wanted. A card that is just being written has to be taken out again. */
  async withdraw(id: number): Promise<void> {
    const idClass = this.actionList.get(id)?.idClass;
    if (idClass && this.isAboutToWrite(idClass.props.id))
      await this.pushBatch([{ idClass: idClass.renewed({ delete: true }) }]);
    else {
      const { props, services } = this.controller;
      unwrap(await services.models.ControllerAction.deleteSome(props.id, [id]));
      this.clearInQueue(id);
    }
  }

  /** Forgets one whose row is gone. */
  clearInQueue(id: number): void {
    for (const actions of [this.actionList, this.revocations, this.losses]) actions.delete(id);
  }

  /** A cell has become free. */
  offerRoom(): void {
    for (const action of this.actionList.values()) action.lacksCell = false;
  }

  /** Has the access of these cards worked out anew. */
  async replaceUnreadable(): Promise<void> {
    const { props, services } = this.controller;
    if (!this.canReplace) return;
    const { ControllerAction, Identifier, connection } = services.models;
    const ids = this.unreadable.map(({ id }) => id);
    const replaced = await connection.save(async () => {
      for (const { identifierId } of this.unreadable)
        await Identifier.events.tell("IDENTIFIER_UPDATE", ok("Access is worked out anew", { identifierId }));
      return ControllerAction.deleteSome(props.id, ids);
    });
    unwrap(replaced);
    this.unreadable = [];
  }

  private store(actions: readonly CardAction[]): Promise<void> {
    const { props, services } = this.controller;
    return storeCardActions(services.models, new Map([[props.id, actions]]), () => this);
  }

  /** Takes over what is stored. */
  put(action: PendingAction): void {
    // It becomes the newest.
    this.clearInQueue(action.id);
    this.actionList.set(action.id, action);
    if (isRevocation(action)) this.revocations.set(action.id, action);
    if (isLoss(action)) this.losses.set(action.id, action);
  }

  /** Whoever works out their access has to be there. */
  private get canReplace(): boolean {
    return this.unreadable.length > 0 && this.controller.services.makeCardList !== undefined;
  }

  /** Rows and list change together. */
  private inTurn<T>(change: () => Promise<T>): Promise<T> {
    return this.controller.services.models.ControllerAction.changeQueues(change);
  }
}

/**
 * Stores changed cards for controllers, by their ids, all or nothing, and puts them into the queues that are there. Whoever
 * calls it has the turn to change queues.
 */
export async function storeCardActions(
  { ControllerAction }: Models,
  shares: ReadonlyMap<number, readonly CardAction[]>,
  queueOf: (controllerId: number) => IdentifiersSmartSyncStorageClass | undefined,
): Promise<void> {
  const changes = [...shares].flatMap(([controllerId, actions]) =>
    actions.map((action) => ({ action, controllerId, ...rowOf(action) })),
  );
  const idOf = unwrap(await ControllerAction.storeAll(changes));
  for (const change of changes) queueOf(change.controllerId)?.put({ ...change.action, id: idOf(change) });
}

/** Whether it takes the card out. */
export function isRemoval({ idClass }: CardAction): boolean {
  const { accessRules, statusFlag } = idClass;
  return statusFlag.delete === true || accessRules.accessTypeSource === ACCESS_TYPE_SOURCE.NEVER;
}

/** Whether the door must not open for the card, be it that it's taken out or that it stays and opens nothing. */
export function isRevocation({ idClass }: CardAction): boolean {
  return idClass.statusFlag.delete === true || idClass.access === 0;
}

/** The same of one as it's listed, with its card as that is now. */
export function isListedRevocation({ identifier: identifierProps, ...action }: ListedAction): boolean {
  const idClass = cardOf({ ...action, identifierProps });
  return idClass !== undefined && isRevocation({ idClass });
}

function rowOf({ idClass }: CardAction) {
  const { accessRules, props, statusFlag } = idClass;
  return { identifierId: props.id, accessType: accessRules, statusFlags: statusFlag };
}

/** Whether the card itself opens nothing any more, whatever its owner may do. */
function isLoss({ idClass }: CardAction): boolean {
  return idClass.statusFlag.delete === true || idClass.props.accessDenied;
}

function hasDue(actions: ReadonlyMap<number, PendingAction>): boolean {
  for (const action of actions.values()) if (isDue(action)) return true;
  return false;
}

function isDue({ lacksCell, refusedAt }: PendingAction): boolean {
  return !lacksCell && (refusedAt === undefined || timeDiff(Date.now(), refusedAt, REPAIR_TIME_MS));
}

function cardOf({ identifierId, accessType, statusFlags, identifierProps }: StoredAction): Card | undefined {
  try {
    const fields = { number: "", ...identifierProps, id: identifierId };
    return new IdentifierClass(fields, recordOf<AccessRule>(accessType), recordOf<StatusFlags>(statusFlags));
  } catch {
    return undefined;
  }
}

function recordOf<T extends object>(text: string): T {
  const record: unknown = JSON.parse(text);
  if (typeof record !== "object" || record === null) throw new Error(`No record: ${text}`);
  return record as T;
}
