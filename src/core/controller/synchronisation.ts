/** What isn't built yet. The runs send nothing, leave flags and queues as they are, and say so. */
import { type BasicResponse, failure } from "../../utils/response.ts";
import type { Bus, Controller } from "./types.ts";

type Run = (controller: Controller, bus: Bus) => Promise<BasicResponse>;

const notReady = () => failure("ERROR_NOT_READY", "The synchronisation is not ready");

/** Writes the cards whose lock periods have ended. */
export const rewriteIdentifiersThread: Run = async () => notReady();

/** Clears the cells of the cards in `resources.deleteIdentifier`. */
export const syncDeleteIdentifiers: Run = async () => notReady();

/** Clears all cards and zones of a controller that has just been added. */
export const clearAllResourceThread: Run = async () => notReady();

/** Clears cards and journal on an operator's request. */
export const clearMemoryKeepSettings: Run = async () => notReady();

export interface ImportOptions {
  cards?: boolean;
  events?: boolean;
}

/** Reads cards and journal back into our tables. */
export const importAllData: (controller: Controller, bus: Bus, options: ImportOptions) => ReturnType<Run> =
  async () => notReady();
