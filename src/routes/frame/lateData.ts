import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout as delay } from "node:timers/promises";
import type { Response } from "express";
import type { SMess } from "../../core/responseAction.ts";
import { HttpRestResponseBySM } from "../../utils/response.ts";

/** Proxies give up on a reply that is silent for a minute. */
const SIGN_OF_LIFE_MS = 10_000;

/**
 * Replies at once, though the data of the answer are only promised. They end the reply when they are there: a browser can wait
 * for them, and whoever doesn't knows already that it has begun. The promise must not be one that rejects.
 */
export function lateData(response: Response, message: SMess): void {
  const { data, ...head } = new HttpRestResponseBySM(message);
  // Compressing it would hold back the beginning.
  response.status(message.code).type("json").set("Cache-Control", "no-transform");
  const pieces = async function* () {
    yield `${JSON.stringify(head).slice(0, -1)},"data":`;
    const text = Promise.resolve(data).then((known) => JSON.stringify(known));
    for (;;) {
      const ended = await Promise.race([text, delay(SIGN_OF_LIFE_MS, undefined, { ref: false })]);
      yield ended === undefined ? " " : `${ended}}`;
      if (ended !== undefined) return;
    }
  };
  // The browser may have left before the end.
  pipeline(Readable.from(pieces()), response).catch(() => {});
}
