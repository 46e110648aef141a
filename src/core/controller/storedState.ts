import type { StoredLockTimes } from "../../models/lockTimes.ts";
import type { Models } from "../../models/registry.ts";
import type { SyncOrigin } from "./cardWork.ts";
import type { KnownEvent } from "./eventRing.ts";
import { type FireReport, readEvacuations } from "./fireEvents.ts";
import { describePeriods } from "./modeZones.ts";
import type { StoredAction } from "./pendingCards.ts";
import type { ZoneDescription } from "./types.ts";

/** What is stored of a controller beside its row. */
export interface StoredState {
  modePeriods?: ZoneDescription[];
  /** What the controller has told last of a fire, and the last event of its journal. */
  fireReport?: FireReport;
  lastEvent?: KnownEvent;
  /** Cards that wait to be written. */
  actions: StoredAction[];
  /** Who has asked for a write of all cards that hasn't ended. */
  cardWrite?: SyncOrigin;
  lockTimes?: StoredLockTimes;
}

/** Takes as many statements for a whole bus as for one controller. */
export async function readStoredStates(models: Models, ids: number[]): Promise<Map<number, StoredState>> {
  const { ControllerAction, ControllerEvent, Identifier, LockTime, ModePeriods, RequestedCardWrite } = models;
  if (ids.length === 0) return new Map();
  const periods = await ModePeriods.table.findAll({ cntrlId: ids });
  const actions = await ControllerAction.table.findAll({ controllerId: ids });
  const identifiers = await Identifier.table.byId(actions.map(({ identifierId }) => identifierId));
  const cardWrites = await RequestedCardWrite.table.findAll({ controllerId: ids });
  const lockTimes = await LockTime.table.findAll({ controllerId: ids });
  const cards = new Map(Array.from(identifiers, ([id, { pinCode, ...card }]) => [id, card]));
  const lastEvents = await ControllerEvent.newestOf(ids);
  const evacuations = await readEvacuations(models, ids);

  const states = new Map(ids.map((id): [number, StoredState] => [id, { actions: [] }]));
  for (const { id, cntrlId, ...period } of periods) {
    const state = states.get(cntrlId);
    if (state) state.modePeriods = [...(state.modePeriods ?? []), ...describePeriods([period])];
  }
  for (const action of actions) {
    const identifierProps = cards.get(action.identifierId);
    states.get(action.controllerId)?.actions.push({ ...action, identifierProps });
  }
  for (const { controllerId, mode, user } of cardWrites) {
    const state = states.get(controllerId);
    if (state) state.cardWrite = { mode: mode as SyncOrigin["mode"], user: user ?? "-" };
  }
  for (const { id, controllerId, ...times } of lockTimes) {
    const state = states.get(controllerId);
    if (state) state.lockTimes = times;
  }
  for (const [id, state] of states) {
    state.lastEvent = lastEvents.get(id);
    state.fireReport = evacuations.get(id);
  }
  return states;
}
