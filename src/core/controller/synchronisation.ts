/** What isn't built yet. The runs send nothing, leave flags and queues as they are, and say so. */
import { type BasicResponse, failure } from "../../utils/response.ts";
import type { Bus, Controller } from "./types.ts";

type Run = (controller: Controller, bus: Bus) => Promise<BasicResponse>;

const notReady = () => failure("ERROR_NOT_SUPPORTED", "The synchronisation is not ready");

export interface ImportOptions {
  cards?: boolean;
  events?: boolean;
}

/** Reads cards and journal back into our tables. */
export const importAllData: (controller: Controller, bus: Bus, options: ImportOptions) => ReturnType<Run> =
  async () => notReady();
