import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { serverRoot } from "../src/utils/runtimeDir.ts";

/** One of the shell's own bridges, pages and icons, as the build puts them beside it. */
export function shellFile(name: string): string {
  return join(serverRoot, "build/desktop", name);
}

export function shellPage(name: string): string {
  return pathToFileURL(shellFile(name)).href;
}
