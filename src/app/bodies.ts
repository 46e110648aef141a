import express, { type RequestHandler } from "express";
import multer from "multer";

const MEGABYTE = 1024 * 1024;
const JSON_BODY_LIMIT = (Number(process.env.JSON_BODY_LIMIT_MB) || 16) * MEGABYTE;
const UPLOAD_LIMIT = (Number(process.env.UPLOAD_MAX_FILE_SIZE_MB) || 32) * MEGABYTE;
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
  ];
}

export function uploads(): RequestHandler {
  const read = multer({ limits: { fileSize: UPLOAD_LIMIT }, defParamCharset: "utf8" }).any();
  return (request, response, next) => {
    request.body ??= {};
    if (!request.user) return next();
    read(request, response, next);
  };
}
