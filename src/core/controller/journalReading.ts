import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { toHexString } from "../helpers.ts";
import { isEmptyEventRecord, parseEvent } from "../vantel_event_info.ts";
import { answerOf } from "./command.ts";
import { EVENT_SIZE, EVENTS_BANK_NUM, type EventReadPlan } from "./eventRing.ts";
import type { JournalRecord } from "./journalEvents.ts";
import { log } from "./log.ts";
import { readMemory, SETTINGS_BLOCK } from "./memory.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "READ_EVENTS";

/** Records that one command reads. Older controllers hand out fewer. */
const EVENTS_MAX_READ = 12;
const EVENTS_MAX_READ_OLD = 6;

/** Bytes that are read before they are stored: a line that fails now and then must not lose a whole journal's work. */
const PORTION = 20 * EVENTS_MAX_READ * EVENT_SIZE;

export interface ReadEvents {
  eventList: JournalRecord[];
  /** Where the next read begins. */
  lastReadAddress: number;
  /** Records that were never written or hold garbage. */
  emptyQty: number;
  /** Bytes that weren't read, since nothing could be there. */
  skippedQty: number;
}

/** Reads what comes first of the planned parts of a controller's journal, as much as is to be stored at once. */
export async function controllerReadEvents(
  controller: Controller,
  { header, line }: Bus,
  { segments: [first] }: EventReadPlan,
): Promise<BasicResponse<ReadEvents>> {
  if (!first) return failure("ERROR_NOT_READY", "Diff 0, nothing to sync");
  const { from, to, isTail } = first;
  const { props, info } = controller;
  const chunk = (controller.isActMode() ? EVENTS_MAX_READ : EVENTS_MAX_READ_OLD) * EVENT_SIZE;
  const end = Math.min(to, from + PORTION);
  const eventList: JournalRecord[] = [];
  let emptyQty = 0;
  let skippedQty = 0;
  let address = from;
  while (address < end) {
    const place = [SETTINGS_BLOCK, EVENTS_BANK_NUM, address, Math.min(end - address, chunk)] as const;
    const read = await readMemory(props.idOnBus, header, ...place, line);
    if (!isOk(read)) return read as BasicResponse<never>;
    // A controller can return less than asked: the next command goes on there.
    const records = answerOf(read.data);
    if (records.length === 0) {
      log.report(SUB_MODULE, "EVENT_PACK_ERROR_INVALID_DATA");
      return failure("ERROR_INVALID_DATA", "Read events return empty payload");
    }
    if (records.length % EVENT_SIZE !== 0) return failure("ERROR_INVALID_DATA", "Parity error");

    const emptyHere = decode(controller, records, address, eventList);
    emptyQty += emptyHere;
    const isCleared = isTail && address === from && emptyHere * EVENT_SIZE === records.length;
    address += records.length;
    if (!isCleared) continue;
    // A ring that has wrapped is full up to its end, so our pointer is from before a clear.
    skippedQty = to - address;
    address = to;
  }
  const area = (info.memorySizeBits ?? 0) * EVENT_SIZE;
  const lastReadAddress = address % area;
  return ok("Pull event successfully", { eventList, lastReadAddress, emptyQty, skippedQty });
}

/** Adds the records to the list, and answers how many are empty. */
function decode({ props }: Controller, bytes: Uint8Array, start: number, list: JournalRecord[]): number {
  let emptyQty = 0;
  for (let offset = 0; offset < bytes.length; offset += EVENT_SIZE) {
    const raw = bytes.subarray(offset, offset + EVENT_SIZE);
    const addrInBank = start + offset;
    if (isEmptyEventRecord(raw)) {
      emptyQty++;
      continue;
    }
    const event = parseEvent(raw);
    if (isOk(event)) list.push({ ...event.data, addrInBank });
    else {
      const place = `S/N: [${props.serial}] ADDR: [${addrInBank}] RAW: [${toHexString(raw).toUpperCase()}]`;
      const details = `${place} STATUS: [${event.status}] MESSAGE: [${event.message}]`;
      log.console(SUB_MODULE, "EVENT_UNPACK_ERROR", details);
    }
  }
  return emptyQty;
}
