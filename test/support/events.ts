import type { EventEmitter } from "node:events";
import type { BasicResponse } from "../../src/utils/response.ts";

/** Collects what a model tells its listeners: the names of the events, each with the status of its result. */
export function listenTo(model: { EventsAlias: object; events: unknown }) {
  const heard = { events: [] as string[], results: [] as BasicResponse[] };
  for (const name of Object.keys(model.EventsAlias))
    (model.events as EventEmitter).on(name, (alias: string, result: BasicResponse) => {
      heard.events.push(`${alias} ${result.status}`);
      heard.results.push(result);
    });
  return {
    /** What was heard since the last call. */
    take: () => heard.events.splice(0),
    results: heard.results,
  };
}
