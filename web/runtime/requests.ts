import { noteAnswer, noteSilence } from "./connection.ts";
import { DEFAULT_MESSAGE, ShowMessage, type Telling } from "./messages.ts";
import { continueSession, endSession, pageAfterLogin } from "./session.ts";

const REQUEST_TIMEOUT_MS = 10_000;

/** A request, and how its failure is told. */
export interface RequestParameters extends Telling {
  /** The address from the root of the site, without a leading slash. */
  url: string;
  method: "GET" | "POST" | "PUT" | "DELETE";
  /** Sent as JSON; form fields and files as what they are. */
  data?: unknown;
  timeout?: number;
  /** The message code of a failure for which the server has none. */
  defaultMessage?: string;
  /** Whoever asks expects a refusal: it shows no message and leads to no other page. */
  isQuiet?: boolean;
  /** Asked again and again by the page itself, so that a failure needs no message. */
  isPoll?: boolean;
}

/** The envelope of the server's replies. It leaves out data that is empty. */
export interface Reply<T = unknown> {
  code?: number;
  status?: string;
  message?: string;
  messageCode?: string | number;
  data?: T | null;
}

/** Whether a request went well, and the reply of the server, if one came. */
export type RequestResult<T> = { ok: true; reply: Reply<T> } | { ok: false; reply?: Reply<T> };

/**
 * What a request came to. "error" is a refusal or, with the status 0, a lost connection; "parsererror" a successful
 * reply that can't be read.
 */
interface Exchange<T> {
  status: number;
  failure?: "error" | "timeout" | "abort" | "parsererror";
  reply?: Reply<T>;
}

const LEAVING_MS = 3000;

let isLeaving = false;

/** A browser that leaves the page drops its requests, which isn't a lost connection. */
export function startRequests(): void {
  addEventListener("beforeunload", () => {
    isLeaving = true;
    // It may stay after all: a download looks like leaving too.
    setTimeout(() => {
      isLeaving = false;
    }, LEAVING_MS);
  });
}

export function CreateUrl(path: string): string {
  return `${location.origin}/${path}`;
}

/** Sends a request and tells the user when it has failed. Never throws. */
export async function QueryAjax<T = unknown>(parameters: RequestParameters): Promise<RequestResult<T>> {
  const exchange = await send<T>(parameters);
  const { failure, status, reply } = exchange;
  if (failure && !parameters.isQuiet) ShowMessageError(exchange, parameters);
  else if (!failure && CheckResponse(reply, status, parameters))
    return { ok: true, reply: reply ?? { data: null } };
  return { ok: false, reply };
}

/** Asks for one record. Nothing comes of a failure. */
export async function getRecord<T>(url: string): Promise<T | undefined> {
  const { ok, reply } = await QueryAjax<T>({ url, method: "GET" });
  return (ok && reply.data) || undefined;
}

/** Asks for a list, which the server leaves out when it's empty. Nothing comes of a failure. */
export async function getList<T>(url: string): Promise<T[] | undefined> {
  const { ok, reply } = await QueryAjax<T[]>({ url, method: "GET" });
  return ok ? (reply.data ?? []) : undefined;
}

type FailureTelling = Telling & Pick<RequestParameters, "defaultMessage" | "isPoll">;

/** Whether a reply tells of a success. Shows its message when it doesn't. */
export function CheckResponse(
  reply: Reply | undefined,
  httpStatus: number,
  telling: FailureTelling = {},
): boolean {
  const code = reply?.code ?? httpStatus;
  if ((code >= 200 && code <= 299) || reply?.status === "OK") return true;
  if (!telling.isPoll) ShowMessage("error", reply?.messageCode, "error", telling);
  return false;
}

export function ShowMessageError(
  { status, failure, reply }: Exchange<unknown>,
  telling: FailureTelling = {},
): void {
  const { defaultMessage = DEFAULT_MESSAGE, isPoll } = telling;
  const code = reply?.messageCode ?? defaultMessage;
  const isSignedIn = code === "LOGIN_ALREADY_DONE";
  // To leave the page a second time would only delay it.
  if (isLeaving && (status === 401 || isSignedIn)) return;
  if (status === 401) endSession(isPoll);
  else if (isSignedIn) location.assign(pageAfterLogin());
  else if (isPoll || failure === "abort") return;
  // What became of it nobody knows.
  else if (status === 0) ShowMessage("error", DEFAULT_MESSAGE, "timeout", telling);
  else if (failure === "error") ShowMessage("error", code, "error", telling);
  else ShowMessage("error", defaultMessage, "parsererror", telling);
}

async function send<T>(parameters: RequestParameters): Promise<Exchange<T>> {
  const { url, method, data, timeout } = parameters;
  const isForm = data instanceof URLSearchParams || data instanceof FormData;
  const request: RequestInit = {
    method,
    cache: "no-store",
    signal: AbortSignal.timeout(timeout || REQUEST_TIMEOUT_MS),
    headers: isForm || data === undefined ? {} : { "content-type": "application/json; charset=utf-8" },
    body: isForm || data === undefined ? data : JSON.stringify(data),
  };
  const sentAt = Date.now();
  try {
    const response = await fetch(method === "GET" ? uncached(url) : CreateUrl(url), request);
    const { ok, status } = response;
    const { reply, isReadable } = read<T>(await response.text());
    noteAnswer();
    if (!ok) return { status, failure: "error", reply };
    continueSession();
    return isReadable ? { status, reply } : { status, failure: "parsererror" };
  } catch (error) {
    const failure = kindOf(error);
    // A command may take longer than it was given, also on a good line.
    if (failure === "error" || (failure === "timeout" && parameters.isPoll)) noteSilence(sentAt);
    return { status: 0, failure };
  }
}

let counter = Date.now();

/** An address that no cache has an answer for. */
function uncached(url: string): string {
  return `${CreateUrl(url)}${url.includes("?") ? "&" : "?"}_=${counter++}`;
}

function read<T>(text: string): { reply?: Reply<T>; isReadable: boolean } {
  if (!text) return { isReadable: true };
  try {
    return { reply: JSON.parse(text), isReadable: true };
  } catch {
    return { isReadable: false };
  }
}

function kindOf(error: unknown): Exchange<never>["failure"] {
  if (isLeaving) return "abort";
  const name = error instanceof DOMException ? error.name : "";
  if (name === "TimeoutError") return "timeout";
  return name === "AbortError" ? "abort" : "error";
}
