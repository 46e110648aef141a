import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type BasicResponse, BasicResponseFromError, ok } from "../../utils/response.ts";
import { runtimeDir } from "../../utils/runtimeDir.ts";

export const FILE = join(runtimeDir(), "logs", "sysinfo.json");

let sequence = 0;

/** Replaces the file as a whole, so that nobody ever reads half of it. */
export async function write(snapshot: object, path = FILE): Promise<BasicResponse<string>> {
  const draft = `${path}.${process.pid}.${sequence++}.tmp`;
  try {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(draft, `${JSON.stringify(snapshot, null, 2)}\n`);
    await rename(draft, path);
    return ok("Sysinfo snapshot written", path);
  } catch (error) {
    await rm(draft, { force: true }).catch(() => undefined);
    return new BasicResponseFromError(error);
  }
}
