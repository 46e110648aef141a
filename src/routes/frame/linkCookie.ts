import type { Request, RequestHandler, Response } from "express";
import { cookieOf, overHttps } from "./read.ts";

/* A browser may hold two keys: of the last link that was made in it over HTTP, and of the last over HTTPS. */

const PLAIN = "userLogin";
const SECURE = overHttps(PLAIN);

/** Browsers keep no cookie for longer. */
const LIFETIME_MS = 400 * 24 * 60 * 60 * 1000;

/** The keys by which a browser may use its personal login links. */
export function linkKeysOf(request: Request): string[] {
  return [PLAIN, SECURE].flatMap((name) => cookieOf(request, name) ?? []);
}

export function storeLinkKey({ secure }: Request, response: Response, key: string): void {
  store(response, secure ? SECURE : PLAIN, key);
}

/** Stores the keys of a browser anew, before it forgets them. */
export const keepLinkKeys: RequestHandler = (request, response, next) => {
  const [plain, secure] = [PLAIN, SECURE].map((name) => cookieOf(request, name));
  if (secure) store(response, SECURE, secure);
  if (plain && request.secure && !secure) {
    // Former versions stored it by the plain name, too. It stays safe, and no longer keeps those away that are made over HTTP.
    store(response, SECURE, plain);
    response.clearCookie(PLAIN);
  } else if (plain) store(response, PLAIN, plain);
  next();
};

function store(response: Response, name: string, key: string): void {
  response.cookie(name, key, {
    httpOnly: true,
    sameSite: "lax",
    secure: name === SECURE,
    maxAge: LIFETIME_MS,
  });
}
