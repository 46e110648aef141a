import { attempt, ok } from "../../utils/response.ts";
import { CardImport } from "./cardImport.ts";
import { JournalImport } from "./journalImport.ts";
import { log } from "./log.ts";
import type { Run } from "./longRun.ts";
import { reportFailure } from "./maintenance.ts";

export interface ImportOptions {
  cards?: boolean;
  events?: boolean;
}

/**
 * Makes the run that takes over what a controller knows, for an operator: one that was in use elsewhere brings its cards
 * and its journal along. Interrupted, it goes on where it was.
 */
export function importAllData({ cards, events }: ImportOptions): Run {
  const cardImport = cards ? new CardImport() : undefined;
  const journalImport = events ? new JournalImport() : undefined;
  return async (controller, bus) => {
    const { serial } = controller.props;
    const busy = controller.startBusy(cards ? "READ_CARDS" : "READ_ALL_EVENTS");
    const result = await attempt(async () => {
      const onProgress = (done: number, total: number) => controller.updateBusy(busy, done, total);
      await cardImport?.goOn(controller, bus, onProgress);
      if (journalImport) controller.setBusyOperation(busy, "READ_ALL_EVENTS");
      await journalImport?.goOn(controller, bus, onProgress);
      const details = ` S/N: [${serial}] CARDS: [${cardImport ?? "-"}] EVENTS: [${journalImport ?? "-"}]`;
      log.report("IMPORT_ALL_DATA", "CONTROLLER_READ_ALL_DATA_OK", details);
      return ok(`Controller [${serial}] data read done`);
    });
    controller.endBusy(busy);
    reportFailure(controller, "Read all controller data", result);
    return result;
  };
}
