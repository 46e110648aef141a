import { Cron } from "croner";

/** Whether the scheduler takes the text as an expression. */
export function isCronExpression(text: string): boolean {
  try {
    new Cron(text, { paused: true }).stop();
    return true;
  } catch {
    return false;
  }
}
