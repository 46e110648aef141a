import type { Models } from "../../models/registry.ts";
import { EventType } from "../vantel_event_info.ts";
import type { Period } from "./calendar.ts";
import { createDayKey } from "./helpers.ts";
import type { Pass } from "./types.ts";

/** The passes of one person, under the keys of their days. */
export type PassesByDay = Map<number, Pass[]>;

/** Which passes are asked for. A list that is missing or empty leaves nothing out. */
interface Scope extends Period {
  sEntitys?: number[] | null;
  sControllers?: number[] | null;
}

/**
 * Hands out the passes of these people in their order. Answers whether there was any record, also one that is no pass. It
 * throws when they can't be read: without some of the passes people would seem to have been away.
 */
export async function eachPass<Person extends { id: number }>(
  models: Models,
  people: readonly Person[],
  { fromDate, toDate, sEntitys, sControllers }: Scope,
  take: (person: Person, pass: Pass) => void,
): Promise<boolean> {
  const byId = new Map(people.map((person) => [person.id as number | null, person]));
  const where = { fromDate, toDate, selectedPersons: people.map(({ id }) => id), sEntitys, sControllers };
  let hasRecords = false;
  for await (const records of models.AccessGateWayEvent.reported(where))
    for (const { employeeId, type, time, direction, entityId } of records) {
      hasRecords = true;
      const person = byId.get(employeeId);
      if (person && time !== null && type === EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED)
        take(person, { time, direction, entityId: entityId ?? 0 });
    }
  return hasRecords;
}

export function addPass(passes: PassesByDay, pass: Pass): void {
  const day = createDayKey(pass.time);
  const others = passes.get(day);
  if (others) others.push(pass);
  else passes.set(day, [pass]);
}
