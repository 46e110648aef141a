import { timeDiff } from "../helpers.ts";
import { ConverteMode } from "./types.ts";

/** The work that a converter does over and over, and the least time in milliseconds between two beginnings. */
const intervals = {
  SYNC_CONTROLLER_EVENTS: 100,
  PULL_CONVERTER_INFO: 40_000,
  PULL_CONTROLLER_INFO: 5000,
  SYNC_CONTROLLER_FIRE_MODE: 500,
  SYNC_CONTROLLER_GENERIC_INFO: 4000,
  FIRE_MODE_ACTION: 6000,
};

export type PollStep = keyof typeof intervals;

/** Between any two other steps the journals are read. */
const listControllerAction: readonly PollStep[] = [
  "SYNC_CONTROLLER_EVENTS",
  "PULL_CONVERTER_INFO",
  "SYNC_CONTROLLER_EVENTS",
  "PULL_CONTROLLER_INFO",
  "SYNC_CONTROLLER_EVENTS",
  "SYNC_CONTROLLER_FIRE_MODE",
  "SYNC_CONTROLLER_EVENTS",
  "SYNC_CONTROLLER_GENERIC_INFO",
  "SYNC_CONTROLLER_EVENTS",
  "FIRE_MODE_ACTION",
];

/** What brings evacuation to every door of a bus, whatever its controller knows. */
const evacuation: readonly PollStep[] = ["SYNC_CONTROLLER_FIRE_MODE", "FIRE_MODE_ACTION"];

/** Until the clocks are known, nobody can tell whether a fire that the journals tell of is a new one. */
const clocks: PollStep = "SYNC_CONTROLLER_GENERIC_INFO";

/** How long a door that has missed its command, or has shut again, waits for the next one during a fire. */
const EVACUATION_REPEAT_MS = 10_000;

/** Chooses what a converter does next. It outlives the converter's connections. */
export class Scheduler {
  /** Operators' commands get in between, or have to wait, or the step under way has to end. */
  pace: "patient" | "urgent" | "over" = "over";
  /** When each step began last. One without a stamp is never due. */
  private readonly stamps = new Map<PollStep, number>(
    listControllerAction.filter((step) => step !== "PULL_CONTROLLER_INFO").map((step) => [step, 0]),
  );
  private round: PollStep[] = [];
  /** What goes to every door without any pause. Each stays here until it has reached the last one. */
  private urgent: PollStep[] = [];

  get isEvacuating(): boolean {
    return this.pace === "urgent" && this.urgent[0] !== clocks;
  }

  next(mode: ConverteMode): PollStep {
    if (this.pace === "urgent") this.urgent.shift();
    else if (this.urgent.length === 0 && this.isEvacuationLate(mode)) this.urgent = [...evacuation];
    const [urgent] = this.urgent;
    this.pace = urgent ? "urgent" : "patient";
    return this.begin(urgent ?? this.nextOfRound(mode));
  }

  begin(step: PollStep): PollStep {
    this.stamps.set(step, Date.now());
    return step;
  }

  /** On a new connection, nothing but an evacuation comes before the clocks. */
  connect(mode: ConverteMode): void {
    this.hurry([...(mode === ConverteMode.FIRE ? evacuation : []), clocks]);
  }

  /** Sends a new mode ahead of all other work: in the round, the last door of a full bus would wait for minutes. */
  spread(mode: ConverteMode): void {
    const isInterrupted = this.urgent.includes(clocks);
    this.hurry([
      ...(mode === ConverteMode.FIRE ? evacuation : ["SYNC_CONTROLLER_FIRE_MODE" as const]),
      ...(isInterrupted ? [clocks] : []),
    ]);
  }

  private hurry(steps: PollStep[]): void {
    this.urgent = steps;
    this.pace = "over";
  }

  /** A step that isn't due yet gives its turn to the journals. */
  private nextOfRound(mode: ConverteMode): PollStep {
    if (this.round.length === 0) this.round = [...listControllerAction];
    const step = this.round.shift();
    return step && this.isDue(step, mode) ? step : "SYNC_CONTROLLER_EVENTS";
  }

  private isDue(step: PollStep, mode: ConverteMode): boolean {
    if (step === "FIRE_MODE_ACTION" && mode !== ConverteMode.FIRE) return false;
    return this.isPast(step, intervals[step]);
  }

  /** A round over a full bus takes minutes. */
  private isEvacuationLate(mode: ConverteMode): boolean {
    return mode === ConverteMode.FIRE && this.isPast("FIRE_MODE_ACTION", EVACUATION_REPEAT_MS);
  }

  private isPast(step: PollStep, ms: number): boolean {
    const stamp = this.stamps.get(step);
    return stamp !== undefined && timeDiff(Date.now(), stamp, ms);
  }
}
