import type { ResultStatus } from "../core/genericTypes.ts";

/**
 * What every model and service operation answers instead of throwing.
 *
 * `T` is the payload of a successful result, which `isOk` gives access to. A failure may carry anything that
 * helps to explain it.
 */
export class BasicResponse<T = unknown> {
  readonly status: ResultStatus;
  readonly message: string;
  readonly data?: unknown;
  declare private readonly payload?: T;

  constructor(status: ResultStatus, message: string, data?: unknown) {
    this.status = status;
    this.message = message;
    if (data !== undefined && data !== null) this.data = data;
  }

  toString(): string {
    return `${this.status}::${this.message}`;
  }
}

export function ok(message: string): BasicResponse<undefined>;
export function ok<T>(message: string, data: T): BasicResponse<T>;
export function ok(message: string, data?: unknown): BasicResponse {
  return new BasicResponse("OK", message, data);
}

export function failure(
  status: Exclude<ResultStatus, "OK">,
  message: string,
  data?: unknown,
): BasicResponse<never> {
  return new BasicResponse(status, message, data);
}

export function isOk<T>(result: BasicResponse<T>): result is BasicResponse<T> & { status: "OK"; data: T } {
  return result.status === "OK";
}

/** The payload of a successful result. Any other is thrown, and becomes the answer of the `attempt` around it. */
export function unwrap<T>(result: BasicResponse<T>): T {
  if (!isOk(result)) throw result;
  return result.data;
}

/** The same, and nothing where there is nothing. */
export function found<T>(result: BasicResponse<T>): T | undefined {
  return result.status === "ERROR_NOT_FOUND" ? undefined : unwrap(result);
}

/** The same result with its payload in another form. A failure stays as it is. */
export function mapped<T, Form>(result: BasicResponse<T>, form: (data: T) => Form): BasicResponse<Form> {
  return isOk(result) ? ok(result.message, form(result.data)) : (result as BasicResponse<never>);
}

/** A caught value as a result. A thrown `BasicResponse` is that very result. */
export class BasicResponseFromError extends BasicResponse<never> {
  constructor(caught: unknown) {
    super("UNEXPTED_ERROR", messageOf(caught), caught);
    // biome-ignore lint/correctness/noConstructorReturn: leaving an operation early by throwing its result must not wrap the result.
    if (caught instanceof BasicResponse) return caught as BasicResponseFromError;
  }

  override toString(): string {
    return `${this.message ?? ""}::${this.status}`;
  }
}

/** A database error as a result. */
export class ErrorFromModel extends BasicResponse<never> {
  constructor(error: Error) {
    const isDuplicate = error.name === "SequelizeUniqueConstraintError";
    super(isDuplicate ? "ERROR_INVALID_DATA" : "ERROR", `${error.name} ${error.message}`, error);
  }
}

export type Reduce = (caught: unknown) => BasicResponse<never>;

/** Tells callers no more than the message. What was caught goes along for the logs. */
export function unexpected(message: string): Reduce {
  return (caught) => failure("UNEXPTED_ERROR", message, caught);
}

/**
 * Runs the body of an operation. What it throws becomes the answer: a `BasicResponse` as it is, anything else
 * through `reduce`.
 */
export async function attempt<T>(
  body: () => Promise<BasicResponse<T>>,
  reduce: Reduce = (caught) => new BasicResponseFromError(caught),
): Promise<BasicResponse<T>> {
  try {
    return await body();
  } catch (caught) {
    return caught instanceof BasicResponse ? (caught as BasicResponse<never>) : reduce(caught);
  }
}

function messageOf(caught: unknown): string {
  return (caught as Error | undefined)?.message as string;
}

interface ReplyHead {
  code: number;
  message: string;
  messageCode: string;
}

/** The envelope of every reply. `data` is present only when there is some. */
export class HttpRestResponse implements ReplyHead {
  readonly code: number;
  readonly message: string;
  readonly messageCode: string;
  readonly data?: unknown;
  readonly time: number;

  constructor(head: ReplyHead);
  constructor(code: number, message: string, messageCode: string, data?: unknown);
  constructor(first: number | ReplyHead, message = "", messageCode = "", data?: unknown) {
    const head = typeof first === "object" ? first : { code: first, message, messageCode };
    this.code = head.code;
    this.message = head.message;
    this.messageCode = head.messageCode;
    if (data) this.data = data;
    this.time = Date.now();
  }
}

/** The envelope of a system message in flight. */
export class HttpRestResponseBySM extends HttpRestResponse {
  constructor(message: { code: number; message: string; name: string; data?: unknown }) {
    super(message.code, message.message, message.name, message.data);
  }
}
