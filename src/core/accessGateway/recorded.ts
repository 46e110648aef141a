import type { Models } from "../../models/registry.ts";
import { found } from "../../utils/response.ts";
import { EventSource } from "../vantel_event_info.ts";
import { instantOf } from "./instant.ts";
import type { IncomingEvent } from "./types.ts";

/** Every controller tells at least so much of a card's number, 3 bytes. */
const TOLD_OF_NUMBER = 0x1000000;

/**
 * Leaves out what the access journal has from an earlier reading of the same controller. That may have had another row by
 * then: if it was deleted, its records name none any more, and if it was replaced, they belong to the door where it was.
 */
export async function unrecorded<Event extends IncomingEvent>(
  models: Models,
  events: readonly Event[],
): Promise<Event[]> {
  const [first] = events;
  if (!first) return [];
  const times = events.map(({ time }) => secondOf(time));
  const records = await models.AccessGateWayEvent.ofDoor(
    first.cntrlId,
    Math.min(...times),
    Math.max(...times) + 999,
  );
  const known = new Set(
    records.map(({ direction, displayFlag, number, time, type }) =>
      // Of the two records of a passage between zones, the hidden one has the other direction.
      keyOf(type, time, number, displayFlag ? direction : EventSource.reverse(direction)),
    ),
  );
  const isOfFormerDoor = await findAtFormerDoors(models, first.cntrlId, events);
  return events.filter((event) => {
    const { direction, time, type } = event;
    return !known.has(keyOf(type.code, time, numberOf(event), direction)) && !isOfFormerDoor(event);
  });
}

/**
 * What is older than the row of a controller happened before that came to its door. Only cards tell there: two doors can be
 * opened by button in the same second. Which way was in counts for nothing, since each door has its own.
 */
async function findAtFormerDoors(
  { AccessGateWayEvent, Controller }: Models,
  controllerId: number,
  events: readonly IncomingEvent[],
) {
  const row = found(await Controller.getProps(controllerId));
  const isOlder = (event: IncomingEvent) =>
    row !== undefined && numberOf(event) > 0 && instantOf(event) < row.createdAt.getTime();
  const seconds = new Set(events.filter(isOlder).map(({ time }) => secondOf(time)));
  const records = await AccessGateWayEvent.ofOtherDoors(controllerId, [...seconds]);
  const known = new Set(records.map(({ number, time, type }) => keyOf(type, time, number)));
  return (event: IncomingEvent) =>
    isOlder(event) && known.has(keyOf(event.type.code, event.time, numberOf(event)));
}

function numberOf({ code }: IncomingEvent): number {
  return Number.parseInt(code || "0", 16);
}

function keyOf(type: number, time: number | null, number: number, direction?: number): string {
  return [type, direction, secondOf(time ?? 0), number % TOLD_OF_NUMBER].join();
}

function secondOf(time: number): number {
  return time - (time % 1000);
}
