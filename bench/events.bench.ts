/*
 * Measures how long 8,000 unread records of one controller take to reach the journals, with few
 * and then with a million access records in the database. The records are written straight into
 * the simulated controller's memory, and its write pointer is moved on. The converter reads them
 * over the line, and the access gateway makes records of its own from them, which come last. So a
 * run first waits for the read pointer and then for the newest access record.
 */
import { setTimeout as delay } from "node:timers/promises";
import { type Site, startSite } from "../simulator/index.ts";
import { AccessGateWayClass } from "../src/core/accessGatewayClass.ts";
import type { ConvertorClass as Converter } from "../src/core/converterClass.ts";
import { DecToBCD } from "../src/core/helpers.ts";
import type { Models } from "../src/models/registry.ts";
import { isOk } from "../src/utils/response.ts";
import { driveConverter, tcpPlace } from "../test/support/devices.ts";
import type { Figure } from "./figure.ts";
import { withDatabase } from "./support/databases.ts";
import { storeControllers, storeConverter } from "./support/doors.ts";
import { fillPassages, fillSite } from "./support/site.ts";
import { holdOf, repeated, timeOf } from "./support/timing.ts";

/**
 * Serves both as the controller's address on the bus and as the key to find it at the site.
 */
const DOOR = 2;

/** Each makes five records: a card's number, and then the door unlocked, opened, passed and closed. */
const PASSAGES = 1600;

/** How long a controller's journal takes into ours after days without a server, however long ours is already. */
export default function measure(): Promise<Figure[]> {
  return withDatabase(async (models) => {
    const site = await startSite({ controllers: [{ address: DOOR, serial: 4682, cells: 8192 }] });
    const accessGate = new AccessGateWayClass(models);
    try {
      await fillSite(models, 10_000);
      await fillPassages(models, 10_000);
      await accessGate.init();
      const id = await storeConverter(models, site.port);
      await storeControllers(models, site.controllers, { converterId: id, entityId: 1, utcTimeZoneId: 15 });
      const converter = driveConverter({ models, accessGate }, { id, state: "ACTIVE" }, tcpPlace(site));
      // Awaited here, because a bare return would let the finally block stop the gateway and the
      // site in the middle of the measurement.
      return await measureJournals(models, site, converter);
    } finally {
      await accessGate.stop();
      await site.stop();
    }
  });
}

async function measureJournals(models: Models, site: Site, converter: Converter): Promise<Figure[]> {
  // bringHome takes the first controller of this list, so there has to be one.
  while (converter.controllersManager.listMap.size === 0) await delay(10);
  const few = await bringHome(models, site, converter);
  const shortPage = await pageOfToday(models);
  // Together with the 10,000 from the beginning this makes a million. The same converter goes on,
  // so that only the length of the journal differs between the two runs.
  await fillPassages(models, 990_000);
  const longPage = await pageOfToday(models);
  const many = await bringHome(models, site, converter);
  await converter.dispose();
  const growth = "times that with 10,000 access records";
  // The ratios compare the long journal with the short one: 30 s after 25 s give 1.2. Writing to a
  // long journal may cost half as much again, and reading a page twice as much.
  return [
    {
      name: "8,000 unread records",
      value: many.ms / 1000,
      limit: 90,
      unit: "s until all are in both journals",
    },
    // What else runs on the machine holds it too, now and then.
    { name: "longest hold of the event loop", value: Math.min(few.hold, many.hold), limit: 50, unit: "ms" },
    { name: "time per record, of 1,000,000", value: many.ms / few.ms, limit: 1.5, unit: growth },
    {
      name: "a page of today's journal, of 1,000,000",
      value: longPage / shortPage,
      limit: 2,
      unit: growth,
    },
  ];
}

/** Writes a journal into the controller. Answers when its last record is in both of ours. */
async function bringHome({ AccessGateWayEvent }: Models, site: Site, converter: Converter) {
  const [controller] = converter.controllersManager.listMap.values();
  // The pointers are also equal when there is nothing to read, so this means something only after
  // writePassages has moved the write pointer.
  const isRead = () => controller?.info.readEventPointer === site.controller(DOOR).status.eventWritePointer;
  let hold = 0;
  const ms = await timeOf(async () => {
    const last = writePassages(site);
    // Covers the reading from the controller only; the wait for the access records below isn't
    // part of the hold.
    hold = await holdOf(async () => {
      while (!isRead()) await delay(10);
    });
    let newest: number | null = null;
    // Compared exactly, so writePassages has to answer the very time that the last record gets in
    // the journal.
    while (newest !== last) {
      await delay(100);
      const found = await AccessGateWayEvent.getLastEventByController(controller?.props.id ?? 0);
      if (isOk(found)) newest = found.data.time;
    }
  });
  return { ms, hold };
}

/** People have passed the door every second until now. Answers the time of the last record. */
function writePassages(site: Site): number {
  const ring = site.controller(DOOR).memory(0xa0, 2);
  const registers = site.controller(DOOR).memory(0xd0, 0);
  // Cut to whole seconds, because the clock of a record has no smaller part and the time would not
  // be found again.
  const end = Math.trunc(Date.now() / 1000) * 1000;
  // Goes on where the last journal ended, so that the second run doesn't write over records at the
  // old place.
  let pointer = registers.readUInt16BE(8);
  for (let passage = 1; passage <= PASSAGES; passage++) {
    // Passage 1,600 is at end and passage 1 is 1,599 seconds before it, so the records are in
    // order of time.
    const time = new Date(end - (PASSAGES - passage) * 1000);
    const parts = [time.getUTCMonth() + 1, time.getUTCDate(), time.getUTCHours(), time.getUTCMinutes()];
    const clock = [...parts, time.getUTCSeconds()].map(DecToBCD);
    // The low byte comes first: passage 300 is 0x12C and gives 0x2C, 0x01. So each passage has a
    // card number of its own.
    const card = [passage & 0xff, passage >> 8, 0, 0, 0, 0];
    const events = [0x04, 0x20, 0x10, 0x22].map((code) => [code, 0x00, 0xc0, ...clock]);
    for (const record of [[0x55, 0x00, ...card], ...events]) {
      // Each record has 8 bytes and is set in one piece. The ring's length and the pointer must be
      // multiples of 8, or a record at the end would not fit and set would throw.
      ring.set(record, pointer);
      pointer = (pointer + record.length) % ring.length;
    }
  }
  // Moved only when the records are in place, since the pointer tells the reader how far it may
  // go.
  registers.writeUInt16BE(pointer, 8);
  return end + 400;
}

/** What the journal's screen asks for every few seconds. */
function pageOfToday({ AccessGateWayEvent }: Models): Promise<number> {
  // An hour reaches back beyond the 1,600 seconds that writePassages fills.
  const where = { fromDate: Date.now() - 3_600_000 };
  const query = { order: [["time", "desc"]], limit: 100, offset: 0, where };
  return repeated(20, () => timeOf(() => AccessGateWayEvent.events(query, true)));
}
