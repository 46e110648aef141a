/**
 * A controller's journal is a ring in bank 2 of its settings block: records of 8 bytes, as many as a bank has
 * cells. Pointers are byte offsets into it.
 */

export const EVENTS_BANK_NUM = 2;
export const EVENTS_BASE_ADDRESS = 0x0000;
export const EVENT_SIZE = 8;

/** The code of an event without a card. */
const EVENT_DEF_CARD_CODE = "000000000000";

/** How far ahead of now the time of an event may lie: a day and a minute. */
export const EVENT_FUTURE_TOLERANCE_MS = 86_460_000;

/** Records carry no year, so that one from before the turn of the year can seem to lie in the future. */
export function fixFutureEventTime(eventTime: number, now = Date.now()): number {
  if (!(eventTime - now > EVENT_FUTURE_TOLERANCE_MS)) return eventTime;
  const time = new Date(eventTime);
  return time.setUTCFullYear(time.getUTCFullYear() - 1);
}

/** An event as it is stored, or as it has just been decoded. */
interface JournalEvent {
  addrInBank: number;
  type_num?: number | null;
  type: string | number | { code: number };
  direction?: number | null;
  code?: string | null;
}

/**
 * Equal for two readings of the same record. Their times can differ a little, so that the time is compared apart,
 * with `eventDedupTimeTolerance`.
 */
export function controllerEventDedupKey({
  addrInBank,
  type_num,
  type,
  direction,
  code,
}: JournalEvent): string {
  const typeNumber = type_num ?? (typeof type === "object" ? type.code : type);
  return [addrInBank, typeNumber, direction, (code || EVENT_DEF_CARD_CODE).toUpperCase()].join("|");
}

/** Answers milliseconds, for a journal of so many records. */
export function eventDedupTimeTolerance(memorySizeBits: number | undefined): number {
  return (memorySizeBits ?? 0) * 100 + 60_000;
}

/** An event by what its record tells. A card number has no time of its own. */
export interface KnownEvent {
  addrInBank: number;
  type_num: number;
  time?: number;
  code?: string | null;
}

/**
 * Whether a record that was read again is the one that we know. The cards of others than card numbers can't tell: one may
 * have left its cell since. Neither can the year, which records don't have.
 */
export function isSameEvent(known: KnownEvent, read: KnownEvent): boolean {
  if (known.addrInBank !== read.addrInBank || known.type_num !== read.type_num) return false;
  if (known.time === undefined || read.time === undefined) return known.code === read.code;
  return secondOfYear(known.time) === secondOfYear(read.time);
}

function secondOfYear(time: number): number {
  return Math.trunc(new Date(time).setUTCFullYear(2000) / 1000);
}

/** What is to be read of a journal, and where the next read begins. */
export interface EventReadPlan {
  /** `to` is excluded. The tail ends with the area, behind which the ring goes on from its beginning. */
  segments: { from: number; to: number; isTail: boolean }[];
  lastReadAddress: number;
}

export function countRecords({ segments }: EventReadPlan): number {
  return segments.reduce((sum, { from, to }) => sum + to - from, 0) / EVENT_SIZE;
}

/** What a controller has written between two pointers. Behind the end of the ring it has gone on at its beginning. */
export function planEventReadSegments(
  startPointer: number | undefined,
  endPointer: number | undefined,
  area: number | undefined,
): EventReadPlan {
  const start = normalizeEventReadPointer(startPointer ?? 0, area);
  const end = normalizeEventReadPointer(endPointer ?? 0, area);
  if (!area || start === null || end === null) return { segments: [], lastReadAddress: 0 };
  if (start <= end)
    return { segments: start < end ? [{ from: start, to: end, isTail: false }] : [], lastReadAddress: end };
  const segments = [{ from: start, to: area, isTail: true }];
  if (end > 0) segments.push({ from: 0, to: end, isTail: false });
  return { segments, lastReadAddress: end };
}

/** The whole journal, the oldest record first: it stands where the next one will be written. */
export function planFullEventRing(writePointer: number | undefined, area: number): EventReadPlan {
  const start = normalizeEventReadPointer(writePointer ?? 0, area);
  if (start === null) return { segments: [], lastReadAddress: 0 };
  const segments = [{ from: start, to: area, isTail: true }];
  if (start > 0) segments.push({ from: 0, to: start, isTail: false });
  return { segments, lastReadAddress: start };
}

/** The same plan, with an end of a part at the pointer. */
export function partedAt({ segments, lastReadAddress }: EventReadPlan, pointer: number): EventReadPlan {
  const parts = segments.flatMap(({ from, to, isTail }) =>
    from < pointer && pointer < to
      ? [
          { from, to: pointer, isTail },
          { from: pointer, to, isTail },
        ]
      : [{ from, to, isTail }],
  );
  return { segments: parts, lastReadAddress };
}

/** The pointer as the beginning of a record; null when it is none. */
export function normalizeEventReadPointer(
  pointer: number | string | null | undefined,
  area: number | undefined,
): number | null {
  const offset = Number.parseInt(String(pointer), 10);
  if (!(offset >= 0) || !area || area < 0) return null;
  return (offset - (offset % EVENT_SIZE)) % area;
}
