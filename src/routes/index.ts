/*
 * Walks its own folder, subfolders included, and mounts the router of each module that exports one
 * on a single shared router. Modules are imported one at a time in path order, which also decides
 * which of two matching routes comes first. The top-level await holds importers back until the
 * loop is done.
 */
import { readdirSync } from "node:fs";
import { extname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { Router } from "express";
import { Log } from "../utils/logger.ts";
import { createRouter } from "./frame/router.ts";

const log = new Log("ROUTES", process.env.ROUTES_LOG_LEVEL);
const self = fileURLToPath(import.meta.url);

/** One router with those of all route modules: a new file in this folder is mounted without being named anywhere. */
export const Routes = createRouter();

log.info("Start assign routes to system.");
try {
  for (const file of modulesOf(join(self, ".."))) {
    const { router }: { router?: Router } = await import(pathToFileURL(file).href);
    // A helper module without a `router` is still imported, but adds no routes.
    if (!router) continue;
    log.verbose(`Router require: ${file}`);
    Routes.use(router);
  }
} catch (error) {
  // A failing import ends the loop, while the routers mounted before it stay.
  log.error(error);
}
log.info("End assign routes to system.");

function modulesOf(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((name) => extname(name) === extname(self) && !name.includes(".test."))
    .map((name) => join(folder, name))
    .filter((file) => file !== self)
    .sort();
}
