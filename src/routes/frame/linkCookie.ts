import type { Request, Response } from "express";
import { cookieOf } from "./read.ts";

const NAME = "userLogin";

/** Browsers keep no cookie for longer. */
const LIFETIME_MS = 400 * 24 * 60 * 60 * 1000;

/** The key by which a browser may use its personal login links. */
export function linkKeyOf(request: Request): string | undefined {
  return cookieOf(request, NAME);
}

/** Has to be called now and then for a key that is in use. */
export function keepLinkKey({ secure }: Request, response: Response, key: string): void {
  response.cookie(NAME, key, { httpOnly: true, sameSite: "lax", secure, maxAge: LIFETIME_MS });
}
