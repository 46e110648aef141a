import type { IncomingMessage } from "node:http";
import { setTimeout as delay } from "node:timers/promises";
import express, { type RequestHandler } from "express";
import { Turns } from "../utils/turns.ts";

const MEGABYTE = 1024 * 1024;
const JSON_BODY_LIMIT = (Number(process.env.JSON_BODY_LIMIT_MB) || 16) * MEGABYTE;
const ANONYMOUS_LIMIT = "100kb";

/** After a large body its sender leaves the server to the others for so long, for each megabyte. */
const PAUSE_MS = 100;

/** Before the login nobody may make the server hold large bodies. */
export function bodyParsersBySession(): RequestHandler[] {
  const bySession = (parser: (limit: number | string) => RequestHandler): RequestHandler => {
    const known = parser(JSON_BODY_LIMIT);
    const anonymous = parser(ANONYMOUS_LIMIT);
    return (request, response, next) => (request.user ? known : anonymous)(request, response, next);
  };
  const lengths = new WeakMap<IncomingMessage, number>();
  const verify = (request: IncomingMessage, _response: unknown, { length }: Buffer) =>
    void lengths.set(request, length);
  return [
    oneAfterAnother(lengths),
    bySession((limit) => express.json({ limit, verify })),
    bySession((limit) => express.urlencoded({ limit, verify, extended: false })),
    (request, _response, next) => {
      request.body ??= {};
      next();
    },
  ];
}

/** To read a large body holds everything else up for a moment, the doors, too. So nobody has several read at once. */
function oneAfterAnother(lengths: WeakMap<IncomingMessage, number>): RequestHandler {
  const turns = new Turns();
  return (request, response, next) => {
    const { headers, socket, user } = request;
    // Nobody knows yet how long one in pieces is, or a compressed one.
    const size =
      headers["transfer-encoding"] || headers["content-encoding"]
        ? Number.POSITIVE_INFINITY
        : Number(headers["content-length"] ?? 0);
    if (!user || size <= MEGABYTE || !request.is(["json", "urlencoded"])) return next();
    const read = async () => {
      if (socket.destroyed) return;
      const answered = new Promise((resolve) => response.once("close", resolve));
      next();
      await answered;
      await delay((PAUSE_MS * (lengths.get(request) ?? 0)) / MEGABYTE);
    };
    void turns.take(user.id, read);
  };
}
