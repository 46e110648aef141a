import { extname } from "node:path";
import { Worker, type WorkerOptions } from "node:worker_threads";

/** Out of the build or out of the sources: all modules have the same. */
const extension = extname(new URL(import.meta.url).pathname);

/** Starts a module of ours, given without its extension, in a thread of its own. */
export function startThread(module: URL, options: WorkerOptions): Worker {
  const url = `${module}${extension}`;
  if (extension === ".js") return new Worker(new URL(url), options);
  const script = `import("tsx/esm/api").then(({ register }) => { register(); return import("${url}"); });`;
  return new Worker(script, { ...options, eval: true });
}
