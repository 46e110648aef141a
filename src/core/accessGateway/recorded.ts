import type { Models } from "../../models/registry.ts";
import { EventSource } from "../vantel_event_info.ts";
import type { IncomingEvent } from "./types.ts";

/** Every controller tells at least so much of a card's number, 3 bytes. */
const TOLD_OF_NUMBER = 0x1000000;

/**
 * Leaves out what the access journal has from an earlier reading of the same controller. That may have had another row by
 * then: if it was deleted, its records name none any more.
 */
export async function unrecorded<Event extends IncomingEvent>(
  { AccessGateWayEvent }: Models,
  events: readonly Event[],
): Promise<Event[]> {
  const [first] = events;
  if (!first) return [];
  const times = events.map(({ time }) => secondOf(time));
  const records = await AccessGateWayEvent.ofDoor(
    first.cntrlId,
    Math.min(...times),
    Math.max(...times) + 999,
  );
  const known = new Set(
    records.map(({ direction, displayFlag, number, time, type }) =>
      // Of the two records of a passage between zones, the hidden one has the other direction.
      keyOf(type, displayFlag ? direction : EventSource.reverse(direction), time ?? 0, number),
    ),
  );
  return events.filter(({ code, direction, time, type }) => {
    return !known.has(keyOf(type.code, direction, time, Number.parseInt(code || "0", 16)));
  });
}

function keyOf(type: number, direction: number, time: number, number: number): string {
  return [type, direction, secondOf(time), number % TOLD_OF_NUMBER].join();
}

function secondOf(time: number): number {
  return time - (time % 1000);
}
