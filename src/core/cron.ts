import { Cron } from "croner";

/** Whether the text is a schedule. The scheduler takes a date and time as well, but would run on it only once. */
export function isCronExpression(text: string): boolean {
  return !text.includes(":") && Cron.validate(text).valid;
}
