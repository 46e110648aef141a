import { Cron } from "croner";

/** Whether the text is a schedule. The scheduler takes a date and time as well, but would run on it only once. */
export function isCronExpression(text: unknown): text is string {
  return typeof text === "string" && !text.includes(":") && Cron.validate(text).valid;
}

/** Something that happens again and again, by the clock of the server. */
export class ScheduledTask {
  private cron: Cron | undefined;

  constructor(private readonly task: () => void) {}

  /**
   * From now on another schedule counts, and the task is stopped until it is started. A text that is no schedule is refused
   * with false, and changes nothing.
   */
  reschedule(expression: unknown): boolean {
    if (!isCronExpression(expression)) return false;
    this.cron?.stop();
    this.cron = new Cron(expression, { paused: true, unref: true }, () => this.task());
    return true;
  }

  /** Answers false while there is no schedule, and so does `stop`. */
  start(): boolean {
    return this.cron?.resume() ?? false;
  }

  stop(): boolean {
    return this.cron?.pause() ?? false;
  }
}
