import { type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { toHexString } from "../helpers.ts";
import { isEmptyEventRecord, parseEvent } from "../vantel_event_info.ts";
import { isRefusal } from "./banks.ts";
import { answerOf } from "./command.ts";
import { EVENT_SIZE, EVENTS_BANK_NUM, type EventReadPlan } from "./eventRing.ts";
import type { JournalRecord } from "./journalEvents.ts";
import { reportLoss } from "./journalStore.ts";
import { log } from "./log.ts";
import { readMemory, SETTINGS_BLOCK } from "./memory.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "READ_EVENTS";

/** Records that one command reads. Older controllers hand out fewer. */
const EVENTS_MAX_READ = 12;
const EVENTS_MAX_READ_OLD = 6;

/** How often the converter answers a record with an error until that is passed over, for the sake of all behind it. */
const MOST_REFUSALS = 3;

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
  let chunk = (controller.isActMode() ? EVENTS_MAX_READ : EVENTS_MAX_READ_OLD) * EVENT_SIZE;
  let end = Math.min(to, from + PORTION);
  const eventList: JournalRecord[] = [];
  let emptyQty = 0;
  let skippedQty = 0;
  let address = from;
  while (address < end) {
    const size = Math.min(end - address, chunk);
    const place = [SETTINGS_BLOCK, EVENTS_BANK_NUM, address, size] as const;
    const read = await readMemory(props.idOnBus, header, ...place, line);
    if (isRefusal(read)) {
      if (size > EVENT_SIZE) {
        // One of them can't be read. Those before it come home first.
        chunk = EVENT_SIZE;
        end = address + size;
        continue;
      }
      if (address > from) break;
      if (!isGivenUp(controller, address)) return read as BasicResponse<never>;
      address += EVENT_SIZE;
      break;
    }
    if (!isOk(read)) return read as BasicResponse<never>;
    controller.journal.refusals.delete(address);
    // A controller can return less than asked: the next command goes on there.
    const records = answerOf(read.data);
    if (records.length === 0) {
      log.report(SUB_MODULE, "EVENT_PACK_ERROR_INVALID_DATA");
      return failure("ERROR_INVALID_DATA", "Read events return empty payload");
    }
    if (records.length % EVENT_SIZE !== 0) return failure("ERROR_INVALID_DATA", "Parity error");

    const emptyHere = decode(controller, records, address, eventList);
    emptyQty += emptyHere;
    // A single one can hold garbage.
    const isEmpty = emptyHere > 1 && emptyHere * EVENT_SIZE === records.length;
    const isCleared = isTail && address === from && isEmpty;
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

/** Notes one more error. By the next visit the record may be readable again. */
function isGivenUp(controller: Controller, address: number): boolean {
  const { refusals } = controller.journal;
  const quantity = (refusals.get(address) ?? 0) + 1;
  refusals.set(address, quantity);
  if (quantity < MOST_REFUSALS) return false;
  refusals.delete(address);
  reportLoss(controller, `The record at ${address} can't be read`);
  return true;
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
