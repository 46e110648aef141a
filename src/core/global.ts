import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { BasicResponse } from "../utils/response.ts";
import { serverRoot } from "../utils/runtimeDir.ts";
import { type Histories, ResponseActionClass, type SystemLogQueues } from "./responseAction.ts";
import { type Catalogue, SystemMessage } from "./systemLogMessage.ts";

/* The process-wide values: the start-up fills them, everybody reads them. */

export const APP_VERSION: string = JSON.parse(readFileSync(join(serverRoot, "package.json"), "utf8")).version;

/** The logging front. Until the start-up has made the log writer, messages reach the console alone. */
export let __ResponseAction = new ResponseActionClass({ push: () => {}, pushToDb: () => {} });
__ResponseAction.init();

/** The catalogue, each entry with its log binders. */
export const __SystemMessage: Catalogue = SystemMessage;

/** The runtime settings, as far as everybody may read them. */
export interface Settings {
  readonly values: ReadonlyMap<string, { readonly v: unknown; set?(value: string): Promise<BasicResponse> }>;
}

export let __SystemSettings: Settings;

export function initResponseActionClass(
  systemLogHandler: SystemLogQueues | null,
  histories?: Histories,
): ResponseActionClass {
  if (!systemLogHandler) throw new Error("systemLogHandler instance is null.");
  __ResponseAction = new ResponseActionClass(systemLogHandler, histories);
  __ResponseAction.init();
  return __ResponseAction;
}

export function assaignSystemSettings(settings: Settings | null): ResponseActionClass {
  if (!settings) throw new Error("System settings are missing.");
  __SystemSettings = settings;
  return __ResponseAction;
}
