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

export interface ReadEvents {
  eventList: JournalRecord[];
  /** Where the next read begins. */
  lastReadAddress: number;
  /** Records that were never written or hold garbage. */
  emptyQty: number;
  /** Bytes that weren't read, since nothing could be there. */
  skippedQty: number;
}

/** Reads the planned parts of a controller's journal. `progress` is told how many records have been looked at. */
export async function controllerReadEvents(
  controller: Controller,
  { header, line }: Bus,
  { segments, lastReadAddress }: EventReadPlan,
  progress: (records: number) => void,
): Promise<BasicResponse<ReadEvents>> {
  const [first] = segments;
  if (!first) return failure("ERROR_NOT_READY", "Diff 0, nothing to sync");
  const { props, info } = controller;
  const area = (info.memorySizeBits ?? 0) * EVENT_SIZE;
  const chunk = (controller.isActMode() ? EVENTS_MAX_READ : EVENTS_MAX_READ_OLD) * EVENT_SIZE;
  const found: ReadEvents = { eventList: [], lastReadAddress: first.from, emptyQty: 0, skippedQty: 0 };
  let processed = 0;
  for (const { from, to, isTail } of segments) {
    let address = from;
    for (let reads = Math.ceil((to - from) / chunk); reads > 0 && address < to; reads--) {
      const size = Math.min(to - address, chunk);
      const place = [SETTINGS_BLOCK, EVENTS_BANK_NUM, address, size] as const;
      const read = await readMemory(props.idOnBus, header, ...place, line);
      if (!isOk(read)) return read as BasicResponse<never>;
      const records = answerOf(read.data).subarray(0, size);
      if (records.length === 0) {
        log.report(SUB_MODULE, "EVENT_PACK_ERROR_INVALID_DATA");
        return failure("ERROR_INVALID_DATA", "Read events return empty payload");
      }
      if (records.length % EVENT_SIZE !== 0) return failure("ERROR_INVALID_DATA", "Parity error");

      const emptyQty = decode(controller, records, address, found.eventList);
      found.emptyQty += emptyQty;
      const isJournalCleared = isTail && address === from && emptyQty * EVENT_SIZE === records.length;
      address += records.length;
      processed += records.length / EVENT_SIZE;
      if (isJournalCleared) {
        // A ring that has wrapped is full up to its end, so our pointer is from before a clear.
        found.skippedQty = to - address;
        processed += found.skippedQty / EVENT_SIZE;
        address = to;
      }
      found.lastReadAddress = address % area;
      progress(processed);
    }
    // The controller has returned less than asked. The next read goes on there; the head comes after the tail.
    if (address < to) return ok("Pull event successfully", found);
  }
  return ok("Pull event successfully", { ...found, lastReadAddress });
}

/** Adds the records to the list, and answers how many are empty. */
function decode(
  { info, props }: Controller,
  bytes: Uint8Array,
  start: number,
  list: JournalRecord[],
): number {
  let emptyQty = 0;
  for (let offset = 0; offset < bytes.length; offset += EVENT_SIZE) {
    const raw = bytes.subarray(offset, offset + EVENT_SIZE);
    const addrInBank = start + offset;
    if (isEmptyEventRecord(raw)) {
      emptyQty++;
      continue;
    }
    const event = parseEvent(raw, info.flags?.isWeigandMode);
    if (isOk(event)) list.push({ ...event.data, addrInBank });
    else {
      const place = `S/N: [${props.serial}] ADDR: [${addrInBank}] RAW: [${toHexString(raw).toUpperCase()}]`;
      const details = `${place} STATUS: [${event.status}] MESSAGE: [${event.message}]`;
      log.console(SUB_MODULE, "EVENT_UNPACK_ERROR", details);
    }
  }
  return emptyQty;
}
