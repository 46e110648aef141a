import { Router } from "express";

/** The access rules judge a path as it was sent, so the routes must not take another letter case for the same. */
export function createRouter(): Router {
  return Router({ caseSensitive: true });
}
