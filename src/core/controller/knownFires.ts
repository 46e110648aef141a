import type { HeardFire } from "./fireEvents.ts";

/** How much we know of the fires in a controller's journal. */
export class KnownFires {
  /** Until then we knew of all of them. Those that have begun long before are none to raise an alarm for. */
  until = Date.now();
  /** The journal was looked through to its end. What comes next in it has happened since, whatever the clocks say. */
  areComplete = false;
  /** One that we have heard of late. It raises the alarm unless the journal goes on to tell of the end. */
  late: HeardFire | undefined;
}
