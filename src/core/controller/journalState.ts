import { WHOLE_JOURNAL } from "../../models/controller.ts";
import type { KnownEvent } from "./eventRing.ts";
import type { HeardFire } from "./fireEvents.ts";
import type { ReadRecords } from "./journalEvents.ts";
import { JournalStore } from "./journalStore.ts";
import { lastWord } from "./knownFires.ts";
import type { Controller } from "./types.ts";

/** How far the journal of a controller is read. Our tables follow when they can. */
export class JournalState {
  /** Where the next read begins; none before the first. */
  next: number | undefined;
  /** We were away, and the controller may have filled its whole ring meanwhile. */
  wasAway = true;
  /** Until the journal is read to its end, its records can be from while we were away. */
  isLate = true;
  /** How many milliseconds the clock that has dated the next records is ahead of UTC. */
  clockLead: number | undefined;
  /** The same of the clock as it was read last, or set since. */
  newClockLead: number | undefined;
  /** All records are new, although the next one comes from where we have stopped. */
  isLapped: boolean;
  /** When the last visit began that has read all there was, by the clock that nobody sets. */
  completeAt = 0;
  /** Until the journal is read to its end, records can come that are stored already. */
  isDoubtful = true;
  /** During a long read the controller can go round its ring: then that has met records which the next read brings, too. */
  mayOverlap = false;
  /** Its first read has begun where another server had stopped: what is older is in the controller alone. */
  lacksPast: boolean;
  /** Up to this place of the ring the records are from before the controller's clock was set right. */
  misdatedUntil: number | undefined;
  /** The fires that a read-back has brought so far. */
  pastFires = 0;
  /** What was looked through for fires, and waits for its cards to be found out. */
  readonly unprepared: ReadRecords[] = [];
  /** Finds them out. It never fails. */
  preparation: Promise<void> = Promise.resolve();
  /** How often in a row the converter has answered a record with an error, by its place. */
  readonly refusals = new Map<number, number>();
  /** The cards that were presented last, by their cells: soon these can hold others. */
  readonly presented = new Map<string, string>();
  readonly store: JournalStore;
  /** What the controller itself has acknowledged last of all this. After a start we don't know. */
  toldPointer: number | undefined;
  toldAt = 0;
  cardsCountedAt = 0;

  constructor(
    private readonly controller: Controller,
    /** The last record that was read. If another one stands in its cell now, the ring has gone round without us. */
    public last: KnownEvent | undefined,
    /** Where a read-back ends: up to this place of the ring its records are from before those that we had. */
    public pastEnd: number | undefined,
  ) {
    this.store = new JournalStore(controller);
    const { readEventPointer } = controller.info;
    this.isLapped = readEventPointer === WHOLE_JOURNAL;
    this.lacksPast = readEventPointer === undefined;
  }

  /** A visit that began then has read all there was. */
  complete(visitedAt: number): void {
    this.completeAt = visitedAt;
    this.isLate = false;
    this.clockLead = this.newClockLead;
  }

  /** Has the next visit read the whole ring, from its oldest record on. */
  readPast(): void {
    this.lacksPast = false;
    this.pastEnd = this.next;
    this.isLapped = true;
    this.wasAway = true;
  }

  /** Ends once our tables have what was read by now. Of a door that is away nobody can find out the cards. */
  async storeRead(): Promise<void> {
    if (this.controller.status === "ONLINE") await this.preparation;
    await this.store.work;
    this.keepUp();
    await this.store.work;
  }

  /** Has our tables follow what was found out without new records: that there are none, or that a fire has been told of. */
  keepUp(): void {
    const { info, knownFires, toldReason } = this.controller;
    const { next, pastEnd } = this;
    // Until the first record is read, a read-back can still bring all that is older.
    const to = info.readEventPointer === undefined ? undefined : this.resumeAt(next, knownFires.late);
    const isKept = to === info.readEventPointer && knownFires.stored === lastWord(toldReason, pastEnd);
    // Only we know of a whole ring that is yet to be read.
    const isReading = next === undefined || this.isLapped || this.unprepared.length > 0;
    if (!isKept && !isReading && !this.store.isBusy)
      this.store.add({ events: [], to, isDoubtful: false, pastEnd });
  }

  /**
   * Where a restarted server begins when we have read up to there. It needs once more the record that waits for its time, and a
   * fire that nobody has been told of yet.
   */
  resumeAt<Place>(to: Place, late: HeardFire | undefined): Place | number {
    return late?.addrInBank ?? this.controller.pendingKeyNumberEvent?.addrInBank ?? to;
  }

  /** Goes on from another place: the journal was cleared, or read up to there in another way. */
  saveEventReadPointer(pointer: number): void {
    this.next = pointer;
    this.last = undefined;
    this.lacksPast = false;
    this.pastEnd = undefined;
    this.misdatedUntil = undefined;
    this.isLapped = false;
    // What is being read at this moment is from before.
    this.wasAway = true;
    for (const read of this.unprepared) Object.assign(read, { to: pointer, pastEnd: undefined });
    this.store.add({ events: [], to: pointer, isDoubtful: false, pastEnd: undefined });
    this.presented.clear();
    Object.assign(this.controller, {
      pendingKeyNumberEvent: null,
      lastCardCodeInBatch: null,
      lastEventPointerMismatch: null,
    });
  }
}
