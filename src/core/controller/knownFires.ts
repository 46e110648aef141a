import type { HeardFire } from "./fireEvents.ts";

/** How much we know of the fires in a controller's journal. */
export class KnownFires {
  /** Until then we knew of all of them. Those that have begun long before are none to raise an alarm for. */
  until = Date.now();
  /** The journal was looked through to its end. What comes next in it has happened since, whatever the clocks say. */
  areComplete = false;
  /** One that we have heard of late. It raises the alarm unless the journal goes on to tell of the end. */
  late: HeardFire | undefined;
  /** When the fire began that the newest records tell of, read ahead of the rest. An old one has to be read twice. */
  glimpsed: number | undefined;
  /** The fire input was closed, and we knew it, when the ring went round without us. */
  wasClosed = false;
  /** When the controller restarted, by its own clock, if we knew that its fire input was closed. Then it tells so once more. */
  restartedAt: number | undefined;
  /**
   * When somebody has switched the controller on, or its line, or put it into the system. The next start of the server doesn't
   * know it.
   */
  forgottenAt: number | undefined;

  constructor(
    /** The last word on fires that our tables have. None of a new controller, until we have looked through its past. */
    public stored?: string,
    /** Its fire input was open before the server restarted, or nobody had ended that fire. A closed one is news, however old. */
    readonly wasFree = false,
  ) {}

  /** Whether we have ever got to the end of its journal. What a new controller tells before is of its past. */
  get areHeard(): boolean {
    return this.areComplete || this.stored !== undefined;
  }

  /** Its line was switched on. A test is over by then, and what still goes on can be a fire. */
  forgetEnded(): void {
    if (this.areHeard) this.forgottenAt = performance.now();
  }
}

/** To be compared with what is stored. */
export function lastWord(reason: number, pastEnd: number | null | undefined): string {
  return `${reason} ${pastEnd ?? "-"}`;
}
