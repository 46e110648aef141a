import { timeDiff } from "../helpers.ts";

/** The work that a converter does over and over, and the least time in milliseconds between two beginnings. */
const intervals = {
  SYNC_CONTROLLER_EVENTS: 100,
  PULL_CONVERTER_INFO: 40_000,
  PULL_CONTROLLER_INFO: 5000,
  SYNC_CONTROLLER_GENERIC_INFO: 4000,
};

export type PollStep = keyof typeof intervals;

/** Between any two other steps the journals are read, and most of the time nothing else: cards are written after them. */
const listControllerAction: readonly PollStep[] = [
  "SYNC_CONTROLLER_EVENTS",
  "PULL_CONVERTER_INFO",
  "SYNC_CONTROLLER_EVENTS",
  "PULL_CONTROLLER_INFO",
  "SYNC_CONTROLLER_EVENTS",
  "SYNC_CONTROLLER_EVENTS",
  "SYNC_CONTROLLER_EVENTS",
  "SYNC_CONTROLLER_GENERIC_INFO",
  "SYNC_CONTROLLER_EVENTS",
  "SYNC_CONTROLLER_EVENTS",
];

/** Chooses what a converter does next. It outlives the converter's connections. */
export class Scheduler {
  /** Operators' commands and long runs get in between. */
  isPatient = false;
  private areClocksDue = true;
  /** When each step began last. One without a stamp is never due. */
  private readonly stamps = new Map<PollStep, number>(
    listControllerAction.filter((step) => step !== "PULL_CONTROLLER_INFO").map((step) => [step, 0]),
  );
  private round: PollStep[] = [];

  /** Until the clocks are known, nobody can tell whether a fire that the journals tell of is a new one. */
  connect(): void {
    this.areClocksDue = true;
    this.isPatient = false;
  }

  next(): PollStep {
    this.isPatient = !this.areClocksDue;
    this.areClocksDue = false;
    return this.begin(this.isPatient ? this.nextOfRound() : "SYNC_CONTROLLER_GENERIC_INFO");
  }

  /** Something has changed that this step finds out. */
  hasten(step: PollStep): void {
    this.stamps.set(step, 0);
  }

  begin(step: PollStep): PollStep {
    this.stamps.set(step, Date.now());
    return step;
  }

  /** A step that isn't due yet gives its turn to the journals. */
  private nextOfRound(): PollStep {
    if (this.round.length === 0) this.round = [...listControllerAction];
    const step = this.round.shift();
    return step && this.isDue(step) ? step : "SYNC_CONTROLLER_EVENTS";
  }

  private isDue(step: PollStep): boolean {
    const stamp = this.stamps.get(step);
    return stamp !== undefined && timeDiff(Date.now(), stamp, intervals[step]);
  }
}
