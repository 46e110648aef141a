import { join } from "node:path";
import { replaceFile } from "../../utils/replaceFile.ts";
import { attempt, type BasicResponse, ok } from "../../utils/response.ts";
import { runtimeDir } from "../../utils/runtimeDir.ts";

export const FILE = join(runtimeDir(), "logs", "sysinfo.json");

/** Each snapshot takes the place of the one before. */
export function write(snapshot: object, path = FILE): Promise<BasicResponse<string>> {
  return attempt(async () => {
    replaceFile(path, `${JSON.stringify(snapshot, null, 2)}\n`);
    return ok("Sysinfo snapshot written", path);
  });
}
