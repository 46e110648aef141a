import { EventEmitter } from "node:events";
import { Log } from "../../utils/logger.ts";
import { type BasicResponse, isOk, type Reduce } from "../../utils/response.ts";
import type { Models } from "../registry.ts";
import type { ChangeSubject } from "../waitingAccessChange.ts";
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
  constructor(private readonly models: Pick<Models, "connection" | "WaitingAccessChange">) {
    super();
  }

  /**
   * Calls the listeners as soon as the change is stored, in the order in which they subscribed, and hands the result back.
   * A listener that fails is logged, and the others still run.
   */
  raise<Result extends BasicResponse>(name: Name, result: Result): Result {
    if (isOk(result)) this.models.connection.onceStored(() => this.call(name, result));
    else this.call(name, result);
    return result;
  }

  /**
   * The same for a change of who may pass. Within its transaction the doors get notice of it, so that the end of the server
   * can't leave one without the other.
   */
  async tell<Result extends BasicResponse<ChangeSubject>>(name: Name, result: Result): Promise<Result> {
    await this.models.WaitingAccessChange.add(name, result.data as ChangeSubject);
    return this.raise(name, result);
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

  /** Serves `attempt`: what the operation threw becomes its answer, and the listeners learn of it, too. */
  raiseFailure(name: Name): Reduce {
    return (caught) => this.raise(name, reduceModelResponse(caught));
  }

  private call(name: Name, result: BasicResponse): void {
    const failed = (error: unknown) => log.error(`A listener of ${name} failed:`, error);
    for (const listener of (this as EventEmitter).rawListeners(name))
      try {
        Promise.resolve(listener.call(this, name, result)).catch(failed);
      } catch (error) {
        failed(error);
      }
  }
}
