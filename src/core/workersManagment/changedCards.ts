import { notRemoved, RowState } from "../../models/database/removal.ts";
import type { FullEmployee } from "../../models/employee.ts";
import { columnsWithoutPin, type IdentifierRecord } from "../../models/identifier.ts";
import type { Models } from "../../models/registry.ts";
import { unwrap } from "../../utils/response.ts";
import { Turns } from "../../utils/turns.ts";
import { unhurried } from "../../utils/unhurried.ts";
import { accessRules, admits, areShutOut, isSameRule, singleReading, wholeReading } from "../accessRules.ts";
import type { CardAction } from "../controllerClass.ts";
import type { Holders } from "../deviceManager.ts";
import { type AccessRule, IdentifierClass, isDenied, TypeAccess } from "../identifierClass.ts";
import { log } from "./log.ts";
import type { Change, Doors } from "./types.ts";

/** Cards worked out at once, each for all doors: so many objects exist at a time, and a lost card waits for them. */
const [MOST_CARDS, MOST_TASKS] = [500, 20_000];

const never: AccessRule = { accessTypeSource: TypeAccess.NEVER, activePeriodMask: null };

const turns = new Turns();

/** Waits until a block of each change that came before has been handed out. */
export function untilOurTurn(models: Models): Promise<void> {
  return turns.take(models, async () => {});
}

/** Tells of a controller what a card may do there; nothing where the card is to stay as it is. */
type Rights = (controllerId: number) => AccessRule | undefined;

/** The doors that may have something to do, by their ids, with their zones; null for one outside all zones. */
type ZonesOfDoors = ReadonlyMap<number, number | null>;

/** Stands for a zone of which only rules for all zones tell. */
const NOWHERE = 0;

/**
 * Has the controllers write the cards that something has happened to, or to the rights of their owners, wherever these may
 * enter, and clear them everywhere else. The tables decide as they are now, so a change that comes late or twice does no
 * harm.
 */
export async function bringCardsToDoors(
  models: Models,
  doors: Doors,
  changes: readonly Change[],
): Promise<void> {
  const isTaken = ({ event }: Change) => event === "IDENTIFIER_UNASSIGN" || event === "IDENTIFIER_DELETE";
  const takenBack = new Set(changes.filter(isTaken).map(({ data }) => data.identifierId));
  const changed = new Set(changes.map(({ data }) => data.identifierId));
  await handOut(models, doors, await findCards(models, changes), { changed, takenBack });
  for (const controllerId of new Set(changes.flatMap(({ data }) => data.controllerId ?? []))) {
    const door = await models.Controller.table.findById(controllerId);
    if (!door?.entityId) continue;
    doors.pushAgain(controllerId);
    // Whoever still knew the old zone has queued the cards by then.
    const held = await turns.take(models, () => findCardsAt(models, controllerId));
    await handOut(models, doors, held, { changed: new Set(held), takenBack }, { id: controllerId });
  }
}

/** What has happened to the cards themselves. Of the others only the rights may have changed. */
interface Fates {
  changed: ReadonlySet<number | undefined>;
  takenBack: ReadonlySet<number | undefined>;
}

/**
 * Works out what the doors, or one of them, have to do about the cards, and queues it there. Between two blocks others have
 * their turn: a card that is taken away can't wait for the thousands of a department.
 */
async function handOut(
  models: Models,
  doors: Doors,
  ids: readonly number[],
  { changed, takenBack }: Fates,
  which: { id?: number } = {},
): Promise<void> {
  const doorsOfSite = await models.Controller.table.count(which);
  const size = Math.min(MOST_CARDS, Math.ceil(MOST_TASKS / (doorsOfSite || 1)));
  for (let start = 0; start < ids.length; start += size) {
    const block = ids.slice(start, start + size);
    // What was worked out from older tables must not come last.
    await turns.take(models, async () => {
      const controllers = await models.Controller.table.findAll(which, { columns: ["entityId"] });
      const zoneOf = new Map(controllers.map(({ id, entityId }) => [id, entityId]));
      const cards = await models.Identifier.table.findAll({ id: block }, { columns: columnsWithoutPin });
      // Cards that were read from a door can open it before they have an owner.
      const due = cards.filter(({ id, number, employeeId, active }) => {
        if (employeeId !== null || active !== RowState.ON || takenBack.has(id)) return true;
        log.console("SMART_HANDLER", "SMART_HANDLER_IDENTIFIER_NO_EMPLOYEE_INFO", ` NUMBER: [${number}]`);
        return false;
      });
      const actions = await actionsOf(models, doors, zoneOf, due, changed);
      if (actions.size === 0) return;
      unwrap(await doors.invokeSmartSyncIdentifiers(actions));
      log.console("PROVIDER_FLOW_FUNC", "IDENTIFIER_INVOKE_OK");
    });
  }
}

/** What a door that has come to another zone holds, or is going to: its old zone alone may have given it. */
async function findCardsAt(
  { ControllerAction, ControllerMemory }: Models,
  controllerId: number,
): Promise<number[]> {
  const columns = ["identifierId"] as const;
  const held = await ControllerMemory.table.findAll({ controllerId }, { columns });
  const waiting = await ControllerAction.table.findAll({ controllerId }, { columns });
  return [...new Set([...held, ...waiting].flatMap(({ identifierId }) => identifierId ?? []))];
}

async function findCards(
  { DepartmentsHasEmployee, Identifier }: Models,
  changes: readonly Change[],
): Promise<number[]> {
  const subjects = changes.map(({ data }) => data);
  const members = await DepartmentsHasEmployee.table.findAll(
    { departmentsId: subjects.flatMap(({ departmentId }) => departmentId ?? []) },
    { columns: ["employeeId"] },
  );
  const people = [...subjects, ...members].flatMap(({ employeeId }) => employeeId ?? []);
  const owned = await Identifier.table.findAll({ employeeId: people }, { columns: [] });
  return [
    ...new Set([...subjects.flatMap(({ identifierId }) => identifierId ?? []), ...owned.map(({ id }) => id)]),
  ];
}

async function actionsOf(
  models: Models,
  doors: Doors,
  zoneOf: ZonesOfDoors,
  cards: readonly IdentifierRecord[],
  changed: Fates["changed"],
): Promise<Map<number, CardAction[]>> {
  const rightsOf = await readRights(models, zoneOf, cards);
  const holders = await findHolders(models, doors, cards, rightsOf);
  const actions = new Map<number, CardAction[]>();
  for await (const card of unhurried(cards)) {
    const ruleAt = rightsOf(card);
    const held: Holders = holders.get(card.id) ?? new Map();
    for (const controllerId of new Set([...zoneOf.keys(), ...held.keys()])) {
      const rule = ruleAt(controllerId);
      // Where it is unknown there is nothing to clear.
      if (!rule || (rule === never && !held.has(controllerId))) continue;
      if (!changed.has(card.id) && isSameRule(held.get(controllerId), rule)) continue;
      const idClass = new IdentifierClass(card, rule, { delete: card.employeeId === null });
      const ofController = actions.get(controllerId);
      if (ofController) ofController.push({ idClass });
      else actions.set(controllerId, [{ idClass }]);
    }
  }
  return actions;
}

/**
 * Which controllers hold each card, with its rule unless a change of it waits there. What waits for others, and is out of
 * date, is taken back first.
 */
async function findHolders(
  { ControllerAction }: Models,
  doors: Doors,
  cards: readonly IdentifierRecord[],
  rightsOf: (card: IdentifierRecord) => Rights,
): Promise<Map<number, Holders>> {
  const byId = new Map(cards.map((card) => [card.id, card]));
  const ids = [...byId.keys()];
  // Before the holders: whatever has been carried out by then has changed those.
  const waiting = await ControllerAction.table.findAll(
    { identifierId: ids },
    { columns: ["identifierId", "controllerId"] },
  );
  let holders = unwrap(await doors.findHolders(ids));
  const outdated = waiting.filter(({ identifierId, controllerId }) => {
    const card = byId.get(identifierId);
    return card && rightsOf(card)(controllerId) === never && !holders.get(identifierId)?.has(controllerId);
  });
  if (outdated.length > 0) {
    const taken = await doors.deleteActionOnQueue(outdated);
    log.outcome("CLEAR_ACTIONS_IN_QUEUE", taken);
    unwrap(taken);
    // A controller may have begun to write one of them just before.
    holders = unwrap(await doors.findHolders(ids));
  }
  for (const { identifierId, controllerId } of waiting) {
    const held = holders.get(identifierId);
    if (held?.has(controllerId)) held.set(controllerId, undefined);
  }
  return holders;
}

async function readRights(
  { Employee, Entity }: Models,
  zoneOf: ZonesOfDoors,
  cards: readonly IdentifierRecord[],
): Promise<(card: IdentifierRecord) => Rights> {
  const owners = await Employee.pullAllFullInfo(
    null,
    cards.flatMap(({ employeeId }) => employeeId ?? []),
  );
  const people = owners.status === "ERROR_NOT_FOUND" ? [] : unwrap(owners);
  const present = people.filter(({ state }) => state !== RowState.REMOVED);
  const zones = [NOWHERE, ...(await Entity.table.ids({ where: { state: notRemoved } }))];
  const rights = new Map(present.map((owner) => [owner.id, rightsOfOwner(owner, zoneOf, zones)]));
  const none: Rights = () => never;
  return (card) => {
    const { active, employeeId } = card;
    const ofOwner = active === RowState.REMOVED || employeeId === null ? none : rights.get(employeeId);
    if (!ofOwner || !isDenied(card)) return ofOwner ?? none;
    // Left as it is, it would go on opening the door.
    return (controllerId) => ofOwner(controllerId) ?? (zoneOf.has(controllerId) ? never : undefined);
  };
}

function rightsOfOwner(owner: FullEmployee, zoneOf: ZonesOfDoors, zones: readonly number[]): Rights {
  const rules = accessRules(owner, zones, singleReading);
  const whole = accessRules(owner, zones, wholeReading);
  const all = [...(rules?.values() ?? []), ...(whole?.values() ?? [])];
  return (controllerId) => {
    const zone = zoneOf.get(controllerId);
    if (zone === undefined) return undefined;
    if (zone === null) return areShutOut(all) ? never : undefined;
    const joined = whole?.get(zone);
    // The first department says nothing about what only the others give, and each may forbid what it allows.
    const rule = rules?.get(zone) ?? joined;
    if (!rule || !admits(rule) || joined?.accessTypeSource === TypeAccess.NEVER) return never;
    return { accessTypeSource: rule.accessTypeSource, activePeriodMask: rule.activePeriodMask };
  };
}
