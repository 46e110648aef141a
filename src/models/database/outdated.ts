import { failure } from "../../utils/response.ts";

/** What an editor sends back of the record that it was opened with. Without it a save overwrites whatever is there. */
export interface Opened {
  /** Epoch milliseconds. */
  updatedAt?: number;
}

/**
 * Whether a save would undo what has changed since its editor was opened. That can be the save itself, sent once more because
 * its answer got lost. To be asked in the transaction of the save: of two at the same moment the later one is outdated.
 */
export function isOutdated(stored: { updatedAt: Date }, { updatedAt }: Opened): boolean {
  return updatedAt !== undefined && updatedAt !== Number(stored.updatedAt);
}

export function outdated() {
  return failure("RECORD_UPDATE_ERROR_OUTDATED", "The record has changed since it was opened.");
}
