import { basename, dirname } from "node:path";
import type { Response } from "express";

/** Replies with a file to keep. With a root, a data directory below a hidden folder is no obstacle. */
export function download(path: string): (response: Response) => void {
  const name = basename(path);
  return (response) => response.download(name, name, { root: dirname(path) });
}
