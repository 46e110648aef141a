import { EventEmitter } from "node:events";
import { Log } from "../../utils/logger.ts";
import type { BasicResponse } from "../../utils/response.ts";

const log = new Log("MODEL_EVENTS", process.env.MODELS_LOG_LEVEL);

/** A frozen record of names, each its own value. */
export function names<const Name extends string>(...list: Name[]): { readonly [N in Name]: N } {
  return Object.freeze(Object.fromEntries(list.map((name) => [name, name]))) as { readonly [N in Name]: N };
}

/** Tells the services that listen what has changed in a table. */
export class ChangeEvents<Name extends string> extends EventEmitter<
  Record<Name, [name: Name, result: BasicResponse]>
> {
  /**
   * Calls the listeners at once, in the order in which they subscribed. The change is stored by then, so a
   * listener that fails is logged and the others still run.
   */
  raise(name: Name, result: BasicResponse): void {
    for (const listener of (this as EventEmitter).rawListeners(name)) {
      const failed = (error: unknown) => log.error(`A listener of ${name} failed:`, error);
      try {
        Promise.resolve(listener.call(this, name, result)).catch(failed);
      } catch (error) {
        failed(error);
      }
    }
  }
}
