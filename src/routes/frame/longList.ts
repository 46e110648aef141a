import { Readable } from "node:stream";
import type { Outcome } from "../../core/outcome.ts";
import { HttpRestResponseBySM } from "../../utils/response.ts";
import { unhurried } from "../../utils/unhurried.ts";
import type { Answer } from "./route.ts";

/** Rows written at once. */
const BLOCK = 500;

/** For lists that are so long that to write them in one go would hold the event loop. */
export async function longList<Item>(
  key: Outcome["key"],
  items: Iterable<Item>,
  rowOf: (item: Item) => object,
): Promise<Answer> {
  const rows: string[] = [];
  for await (const item of unhurried(items)) rows.push(JSON.stringify(rowOf(item)));
  return {
    key,
    data: null,
    reply: (response, message) => {
      const envelope = JSON.stringify(new HttpRestResponseBySM(message));
      Readable.from(textOf(envelope, rows)).pipe(response.type("json"));
    },
  };
}

function* textOf(envelope: string, rows: readonly string[]): Generator<string> {
  yield `${envelope.slice(0, -1)},"data":[`;
  for (let start = 0; start < rows.length; start += BLOCK)
    yield `${start > 0 ? "," : ""}${rows.slice(start, start + BLOCK)}`;
  yield "]}";
}
