import { EventEmitter } from "node:events";
import { Log } from "../../utils/logger.ts";
import { type BasicResponse, isOk, type Reduce } from "../../utils/response.ts";
import { reduceModelResponse } from "./reduceModelResponse.ts";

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
   * Calls the listeners at once, in the order in which they subscribed, and hands the result back. The change is
   * stored by then, so a listener that fails is logged and the others still run.
   */
  raise<Result extends BasicResponse>(name: Name, result: Result): Result {
    void this.call(name, result);
    return result;
  }

  /**
   * Ends when all listeners have taken note. An operation that changes who may enter waits for that: what it has answered
   * with OK reaches the doors, even if the server ends a moment later.
   */
  async tell<Result extends BasicResponse>(name: Name, result: Result): Promise<Result> {
    await this.call(name, result);
    return result;
  }

  /** Tells a listener of these changes, but not of those that failed, until the returned function ends that. */
  hear(names: readonly Name[], listener: (name: Name, result: BasicResponse) => unknown): () => void {
    const heard = (name: Name, result: BasicResponse) => isOk(result) && listener(name, result);
    const emitter = this as EventEmitter;
    for (const name of names) emitter.on(name, heard);
    return () => {
      for (const name of names) emitter.off(name, heard);
    };
  }

  /** For `attempt`: what the operation threw becomes its answer, and the listeners learn of it, too. */
  raiseFailure(name: Name): Reduce {
    return (caught) => this.raise(name, reduceModelResponse(caught));
  }

  private call(name: Name, result: BasicResponse): Promise<unknown> {
    const failed = (error: unknown) => log.error(`A listener of ${name} failed:`, error);
    const calls = (this as EventEmitter).rawListeners(name).map((listener) => {
      try {
        return Promise.resolve(listener.call(this, name, result)).catch(failed);
      } catch (error) {
        return failed(error);
      }
    });
    return Promise.all(calls);
  }
}
