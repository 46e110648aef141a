import type { SystemMessage } from "./systemLogMessage.ts";
import { BasicResponse, failure } from "../utils/response.ts";
import { type Histories, type JournalWriter, ResponseActionClass } from "./responseAction.ts";

/** What everybody may read of the runtime settings. */
export interface Settings {
  readonly values: ReadonlyMap<string, { v: unknown }>;
}

/* The process-wide values. The start-up fills them, everybody reads them. */

/** The logging front. */
export let __ResponseAction: ResponseActionClass;

/** The message catalogue with its log binders. */
export let __SystemMessage: typeof SystemMessage;

/** The runtime settings. */
export let __SystemSettings: Settings;
