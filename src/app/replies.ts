import type { ErrorRequestHandler, Request, RequestHandler } from "express";
import { MulterError } from "multer";
import { __ResponseAction } from "../core/global.ts";
import { Log } from "../utils/logger.ts";
import { HttpRestResponse, HttpRestResponseBySM } from "../utils/response.ts";

const log = new Log("APP", undefined);

interface BodyFailure extends Error {
  type: string;
  status?: number;
  limit?: number;
}

/** The one place that writes replies: handlers pass on what they have to say, successes too. */
export const errorHandlerMiddle: ErrorRequestHandler = (passed, request, response, next) => {
  if (response.headersSent) return next(passed);
  // A path that can't be decoded names nothing.
  if (passed instanceof URIError) return defaultRoute(request, response, next);
  const reply = passed instanceof Error ? replyTo(passed, request) : passed;
  const code = httpStatusOf(reply?.code);
  if (code === undefined) log.error(reply);
  response.status(code ?? 500);
  if (code === 204) response.end();
  else response.json(reply);
};

/**
 * Sees everything that is sent as JSON. No exception leaves the server: a database error carries its statement
 * with the values, password hashes among them. The browser gets an empty record, the log the rest.
 */
export function keepErrors(_key: string, value: unknown): unknown {
  if (!(value instanceof Error)) return value;
  log.error(value);
  return {};
}

export const defaultRoute: RequestHandler = ({ path, method }, response) => {
  const message = `Route doesn't found.  ${path}`;
  log.warn(`STATUS: [ERORR]   MESSAGE: [${withoutLoginKey(message)}]`);
  response.status(404).json({
    status: "ERORR",
    code: 404,
    time: Date.now(),
    message,
    meassgeCode: "SYSTEM_ROUTE_NOT_FOUND",
    method,
  });
};

function replyTo(error: Error, request: Request): HttpRestResponse {
  if (isBodyFailure(error)) return refusalOf(error, request);
  log.error(error);
  return new HttpRestResponseBySM(__ResponseAction.makeByProps("UNEXPTED_ERROR", { data: {} }));
}

function isBodyFailure(error: Error): error is BodyFailure | MulterError {
  return error instanceof MulterError || ("type" in error && String(error.type).startsWith("entity."));
}

function refusalOf(failure: BodyFailure | MulterError, { path }: Request): HttpRestResponse {
  const { type, status, limit } =
    failure instanceof MulterError
      ? { type: failure.code, status: failure.code === "LIMIT_FILE_SIZE" ? 413 : 400, limit: undefined }
      : { type: failure.type, status: failure.status ?? 400, limit: failure.limit };
  // What isn't JSON is quoted in the message, and may be a password.
  const message = type === "entity.parse.failed" ? "The body is no JSON" : failure.message;
  log.warn(
    `REQUEST BODY: [${type}] STATUS: [${status}] PATH: [${withoutLoginKey(path)}] MESSAGE: [${message}]`,
  );
  return new HttpRestResponse(status, failure.message, "REQUEST_BODY_ERROR", { type, limit });
}

/** The address of a personal link is half of a login. */
function withoutLoginKey(text: string): string {
  return text.replace(/(\/login\/).+/, "$1...");
}

/** System and database errors have codes too, such as "ENOENT". */
function httpStatusOf(code: unknown): number | undefined {
  return Number.isInteger(code) && Number(code) >= 200 && Number(code) <= 599 ? Number(code) : undefined;
}
