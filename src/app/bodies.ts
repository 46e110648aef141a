import express, { type RequestHandler } from "express";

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
    bySession((limit) => express.json({ limit })),
    bySession((limit) => express.urlencoded({ limit, extended: false })),
    (request, _response, next) => {
      request.body ??= {};
      next();
    },
  ];
}
