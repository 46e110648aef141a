// Gives the modules that a test imports after this one an empty data directory.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";

export const dataDirectory = mkdtempSync(join(tmpdir(), "tessaro-"));

const { ENV_FILE } = process.env;
Object.assign(process.env, { ENV_FILE: "build", APP_DATA_DIR: dataDirectory });

afterAll(() => {
  Object.assign(process.env, { ENV_FILE });
  delete process.env.APP_DATA_DIR;
  rmSync(dataDirectory, { recursive: true });
});
