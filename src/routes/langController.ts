import { createHash } from "node:crypto";
import { gzipSync } from "node:zlib";
import type { Response } from "express";
import type { LanguagePack } from "../core/LanguageClass.ts";
import type { SMess } from "../core/responseAction.ts";
import { HttpRestResponseBySM } from "../utils/response.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

export const router = createRouter();

router.get(
  "/langs",
  route("LANG", "LANG_LIST_GET", "failures", ({ lang }) => ({ key: "LANG_GET_OK", data: [...lang.keys()] })),
);

router.get(
  "/langs/:langName",
  // Anybody may ask: rows about languages that aren't there could push the others out of the journal.
  route("LANG", "LANG_GET", "exceptions", ({ lang, params }) => {
    const pack = lang.get(String(params.langName));
    if (!pack) return { key: "LANG_GET_ERROR_NOT_FOUND" };
    return {
      key: "LANG_GET_OK",
      data: pack,
      reply: (response, message) => sendPack(response, message, pack),
    };
  }),
);

/** Packs stay as they are while the server runs. To write one anew takes longer than all the rest of a request. */
const replies = new WeakMap<LanguagePack, ReturnType<typeof replyOf>>();

function sendPack(response: Response, message: SMess, pack: LanguagePack): void {
  const reply = replies.get(pack) ?? replyOf(message);
  replies.set(pack, reply);
  const isZipped = response.req.acceptsEncodings("gzip") !== false;
  // Nothing on the way is to compress it once more.
  response.set(isZipped ? { "Content-Encoding": "gzip" } : { "Cache-Control": "no-transform" });
  response
    .set("ETag", reply.tag)
    .type("json")
    .send(isZipped ? reply.zipped : reply.plain);
}

function replyOf(message: SMess) {
  const plain = Buffer.from(JSON.stringify(new HttpRestResponseBySM(message)));
  // The envelope carries the time, so that it alone would let no browser keep the pack over a restart.
  const digest = createHash("sha256").update(JSON.stringify(message.data)).digest("base64url");
  return { plain, zipped: gzipSync(plain), tag: `W/"${digest}"` };
}
