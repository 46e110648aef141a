import type { HeardFire } from "./fireEvents.ts";

/** How much we know of the fires in a controller's journal. */
export class KnownFires {
  /** Until then we knew of all of them. Those that have begun long before are none to raise an alarm for. */
  until = Date.now();
  /** The journal was looked through to its end. What comes next in it has happened since, whatever the clocks say. */
  areComplete = false;
  /** One that we have heard of late. It raises the alarm unless the journal goes on to tell of the end. */
  late: HeardFire | undefined;
  /** When the one began that the newest records have told of, read ahead of the rest. An old one counts if it is read twice. */
  glimpsed: number | undefined;
  /** The fire input was closed, and we knew it, when the ring went round without us. */
  wasClosed = false;
  /** The controller has restarted then, by its own clock, while we knew that its fire input was closed. */
  restartedAt: number | undefined;

  constructor(
    /** The last word on fires that our tables have. None of a new controller, until we have looked through its past. */
    public stored?: string,
    /** When the server has restarted, its fire input wasn't closed, or nobody had ended that fire. What comes is news. */
    readonly wasFree = false,
  ) {}

  /** Until then all that a controller tells can be of its past, before it came into the system. */
  get areHeard(): boolean {
    return this.areComplete || this.stored !== undefined;
  }
}

/** To be compared with what is stored. */
export function lastWord(reason: number, pastEnd: number | null | undefined): string {
  return `${reason} ${pastEnd ?? "-"}`;
}
