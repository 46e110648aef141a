// Gives the modules that a test imports after this one an empty working directory, for what they write there.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";

const home = process.cwd();
const folder = mkdtempSync(join(tmpdir(), "tessaro-"));
process.chdir(folder);

afterAll(() => {
  process.chdir(home);
  rmSync(folder, { recursive: true });
});
