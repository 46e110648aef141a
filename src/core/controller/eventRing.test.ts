import { expect, test } from "vitest";
import {
  controllerEventDedupKey,
  eventDedupTimeTolerance,
  fixFutureEventTime,
  normalizeEventReadPointer,
  planEventReadSegments,
  planFullEventRing,
} from "./eventRing.ts";

test("takes a time far ahead for one of last year", () => {
  const now = Date.UTC(2028, 0, 1);
  expect(fixFutureEventTime(now + 86_460_000, now)).toBe(now + 86_460_000);
  expect(fixFutureEventTime(now + 86_460_001, now)).toBe(now + 86_460_001 - 365 * 86_400_000);
  expect(fixFutureEventTime(Date.UTC(2028, 1, 29, 10), now)).toBe(Date.UTC(2027, 2, 1, 10));
});

test("gives the same key to a stored event and to one just read", () => {
  const stored = { addrInBank: 1024, type: "IN", type_num: 4, direction: 0, code: "0000001A2B3C" };
  const read = { addrInBank: 1024, type: { code: 4 }, direction: 0, code: "0000001a2b3c" };
  expect(controllerEventDedupKey(stored)).toBe("1024|4|0|0000001A2B3C");
  expect(controllerEventDedupKey(read)).toBe("1024|4|0|0000001A2B3C");
  expect(controllerEventDedupKey({ ...read, code: null })).toBe("1024|4|0|000000000000");
  expect([512, 8192, undefined].map(eventDedupTimeTolerance)).toEqual([111_200, 879_200, 60_000]);
});

test.each([
  [65_535, 65_536, 65_528],
  [65_536, 65_536, 0],
  ["1234", 4096, 1232],
  [-8, 4096, null],
  ["x", 4096, null],
  [null, 4096, null],
  [8, 0, null],
])("normalizes pointer %s in %i bytes to %s", (pointer, area, offset) => {
  expect(normalizeEventReadPointer(pointer, area)).toBe(offset);
});

test("plans a read of the whole ring from its oldest record on", () => {
  const whole = { segments: [{ from: 0, to: 4096, isTail: true }], lastReadAddress: 0 };
  expect(planFullEventRing(0, 4096)).toEqual(whole);
  expect(planFullEventRing(4100, 4096)).toEqual(whole);
  expect(planFullEventRing(2053, 4096)).toEqual({
    segments: [
      { from: 2048, to: 4096, isTail: true },
      { from: 0, to: 2048, isTail: false },
    ],
    lastReadAddress: 2048,
  });
  expect(planFullEventRing(8, 0)).toEqual({ segments: [], lastReadAddress: 0 });
});

test.each([
  [8, 80, [[8, 80]], 80],
  [
    4000,
    80,
    [
      [4000, 4096],
      [0, 80],
    ],
    80,
  ],
  [4000, 4096, [[4000, 4096]], 0],
  [85, 80, [], 80],
  [undefined, 16, [[0, 16]], 16],
])("plans a read from %s to %i", (start, end, segments, lastReadAddress) => {
  const plan = planEventReadSegments(start, end, 4096);
  expect(plan.segments.map(({ from, to }) => [from, to])).toEqual(segments);
  expect(plan.segments.map(({ isTail }) => isTail)).toEqual(
    [start === 4000, false].slice(0, segments.length),
  );
  expect(plan.lastReadAddress).toBe(lastReadAddress);
});
