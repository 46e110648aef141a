import type { Request, Response } from "express";
import { cookieOf, overHttps } from "./read.ts";

const NAME = "userLogin";
const SECURE_NAME = overHttps(NAME);

/** Browsers keep no cookie for longer. */
const LIFETIME_MS = 400 * 24 * 60 * 60 * 1000;

/** The key by which a browser may use its personal login links. Where it has two, the one from HTTP is newer. */
export function linkKeyOf(request: Request): string | undefined {
  return cookieOf(request, NAME) ?? cookieOf(request, SECURE_NAME);
}

/** Has to be called now and then for a key that is in use. */
export function keepLinkKey({ secure }: Request, response: Response, key: string): void {
  const name = secure ? SECURE_NAME : NAME;
  response.cookie(name, key, { httpOnly: true, sameSite: "lax", secure, maxAge: LIFETIME_MS });
  // Former versions gave that name to both, and one from HTTPS would keep others away.
  if (secure) response.clearCookie(NAME);
}
