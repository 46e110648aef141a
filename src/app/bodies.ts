import express, { type RequestHandler } from "express";
import { Turns } from "../utils/turns.ts";

const MEGABYTE = 1024 * 1024;
const JSON_BODY_LIMIT = (Number(process.env.JSON_BODY_LIMIT_MB) || 16) * MEGABYTE;
const ANONYMOUS_LIMIT = "100kb";

/** Before the login nobody may make the server hold large bodies. */
export function bodyParsersBySession(): RequestHandler[] {
  const bySession = (parser: (limit: number | string) => RequestHandler): RequestHandler => {
    const known = parser(JSON_BODY_LIMIT);
    const anonymous = parser(ANONYMOUS_LIMIT);
    return (request, response, next) => (request.user ? known : anonymous)(request, response, next);
  };
  return [
    oneAfterAnother(),
    bySession((limit) => express.json({ limit })),
    bySession((limit) => express.urlencoded({ limit, extended: false })),
    (request, _response, next) => {
      request.body ??= {};
      next();
    },
  ];
}

/** To read a large body holds everything else up for a moment, the doors, too. So nobody has several read at once. */
function oneAfterAnother(): RequestHandler {
  const turns = new Turns();
  return (request, response, next) => {
    const { headers, socket, user } = request;
    const size = headers["transfer-encoding"]
      ? Number.POSITIVE_INFINITY
      : Number(headers["content-length"] ?? 0);
    if (!user || size <= MEGABYTE || !request.is(["json", "urlencoded"])) return next();
    const read = async () => {
      if (socket.destroyed) return;
      const answered = new Promise((resolve) => response.once("close", resolve));
      next();
      await answered;
    };
    void turns.take(user.id, read);
  };
}
