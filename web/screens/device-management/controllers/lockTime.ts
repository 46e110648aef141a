/** The controller keeps tenths of a second in one byte. */
const LONGEST_SECONDS = 25.5;

/** The seconds of a lock time as they are sent, out of what was typed; undefined for what a lock can't take. */
export function lockTime(text: string): string | undefined {
  const seconds = text.trim().replace(",", ".");
  return /^\d+(\.\d)?$/.test(seconds) && Number(seconds) <= LONGEST_SECONDS ? seconds : undefined;
}
