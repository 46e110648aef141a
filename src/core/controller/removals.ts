import { failure } from "../../utils/response.ts";
import type { Controller } from "./types.ts";

export class DeleteCardsClass {
  constructor(readonly controller: Controller) {}

  isReady(): boolean {
    return false;
  }

  /** Looks for cards whose access has ended. */
  async triggerReconciliation(): Promise<void> {}
}

/** Whether a run that goes on has the card among those that it is going to write. */
export function isAboutToWrite({ fullWrite, resources }: Controller, cardId: number): boolean {
  return fullWrite?.isAboutToWrite(cardId) || resources.identifiersActionsList.isAboutToWrite(cardId);
}

/** Whether cards wait to be taken out of a controller. */
export function hasRemovals({ resources }: Controller): boolean {
  return resources.deleteIdentifier.isReady() || resources.identifiersActionsList.hasRemovals();
}

/** Whatever else a controller is busy with asks this between two cells. What is thrown interrupts it. */
export function giveWayToRemovals(controller: Controller): void {
  if (hasRemovals(controller)) throw failure("ERROR_NOT_READY", "Cards have to be taken out first");
}
