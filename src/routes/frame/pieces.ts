import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { Response } from "express";
import type { SMess } from "../../core/responseAction.ts";
import { Log } from "../../utils/logger.ts";
import { HttpRestResponseBySM } from "../../utils/response.ts";
import { unhurried } from "../../utils/unhurried.ts";

const log = new Log("ROUTES", process.env.ROUTES_LOG_LEVEL);

/** Characters sent at once. */
const BLOCK = 65_536;

/**
 * Replies with lists that would hold the event loop, or fill the memory, as one text. They are generators in the data of
 * the answer: an item is made when those before it are on their way.
 */
export function inPieces(response: Response, message: SMess): void {
  const { data, ...head } = new HttpRestResponseBySM(message);
  const envelope = function* () {
    yield `${JSON.stringify(head).slice(0, -1)},"data":`;
    yield* json(data);
    yield "}";
  };
  response.status(message.code).type("json");
  pipeline(Readable.from(blocks(envelope())), response).catch((error) => {
    // The browser may have left before the end.
    if (error.code !== "ERR_STREAM_PREMATURE_CLOSE") log.error(error);
  });
}

function* json(value: unknown): Generator<string> {
  if (isGenerator(value)) {
    let separator = "[";
    for (const item of value) {
      yield separator;
      yield* json(item);
      separator = ",";
    }
    yield separator === "[" ? "[]" : "]";
  } else if (hasGenerators(value)) {
    let separator = "{";
    for (const [name, part] of Object.entries(value)) {
      yield `${separator}${JSON.stringify(name)}:`;
      yield* json(part);
      separator = ",";
    }
    yield "}";
  } else yield JSON.stringify(value) ?? "null";
}

async function* blocks(pieces: Iterable<string>): AsyncGenerator<string> {
  let block = "";
  for await (const piece of unhurried(pieces)) {
    block += piece;
    if (block.length < BLOCK) continue;
    yield block;
    block = "";
  }
  yield block;
}

function isGenerator(value: unknown): value is Generator {
  return Object.prototype.toString.call(value) === "[object Generator]";
}

function hasGenerators(value: unknown): value is object {
  return typeof value === "object" && value !== null && Object.values(value).some(isGenerator);
}
