import { DEFAULT_MESSAGE, ShowMessage } from "./messages.ts";

const REQUEST_TIMEOUT_MS = 10_000;
const UPLOAD_TIMEOUT_MS = 15_000;

export interface RequestParameters {
  /** From the root of the site, without a leading slash. */
  url: string;
  method: "GET" | "POST" | "PUT" | "DELETE";
  /** Sent as JSON; form fields and files as what they are. */
  data?: unknown;
  timeout?: number;
  /** The message code of a failure for which the server has none. */
  defaultMessage?: string;
  /** Whoever asks expects a refusal: it shows no message and leads to no other page. */
  isQuiet?: boolean;
}

/** The envelope of the server's replies. It leaves out data that is empty. */
export interface Reply<T = unknown> {
  code?: number;
  status?: string;
  message?: string;
  messageCode?: string | number;
  data?: T | null;
}

export type Outcome<T> = { ok: true; reply: Reply<T> } | { ok: false; reply?: Reply<T> };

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
export async function QueryAjax<T = unknown>(parameters: RequestParameters): Promise<Outcome<T>> {
  const exchange = await send<T>(parameters);
  const { failure, status, reply } = exchange;
  if (failure && !parameters.isQuiet) ShowMessageError(exchange, parameters.defaultMessage);
  else if (!failure && CheckResponse(reply, status)) return { ok: true, reply: reply ?? { data: null } };
  return { ok: false, reply };
}

/** The server takes the first file. */
export async function uploadFiles(
  url: string,
  files: ArrayLike<File> | null | undefined,
  timeout = UPLOAD_TIMEOUT_MS,
): Promise<boolean> {
  if (!files) return false;
  const data = new FormData();
  for (const [place, file] of Array.from(files).entries()) data.append(String(place), file);
  data.append("file_upload", "1");
  const { ok, reply } = await QueryAjax({ url, method: "POST", data, timeout });
  if (ok) ShowMessage("success", reply.messageCode, "ok");
  return ok;
}

/** Whether a reply tells of a success. Shows its message when it doesn't. */
export function CheckResponse(reply: Reply | undefined, httpStatus: number): boolean {
  const code = reply?.code ?? httpStatus;
  if ((code >= 200 && code <= 299) || reply?.status === "OK") return true;
  ShowMessage("error", reply?.messageCode);
  return false;
}

export function ShowMessageError(
  { status, failure, reply }: Exchange<unknown>,
  defaultMessage = DEFAULT_MESSAGE,
): void {
  if (status === 401 || status === 0) {
    if (failure === "error" && !isLeaving) location.assign("/login.html");
    return;
  }
  const code = reply?.messageCode ?? defaultMessage;
  if (code === "LOGIN_ALREADY_DONE") location.assign("/index.html");
  else if (failure === "error") ShowMessage("error", code);
  else ShowMessage("error", defaultMessage, "parsererror");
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
  try {
    const response = await fetch(method === "GET" ? uncached(url) : CreateUrl(url), request);
    const { ok, status } = response;
    const { reply, isReadable } = read<T>(await response.text());
    if (!ok) return { status, failure: "error", reply };
    return isReadable ? { status, reply } : { status, failure: "parsererror" };
  } catch (error) {
    return { status: 0, failure: kindOf(error) };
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
  const name = error instanceof DOMException ? error.name : "";
  if (name === "TimeoutError") return "timeout";
  return name === "AbortError" ? "abort" : "error";
}
