/*
 * Runs prepareEnvironment on a temporary folder and checks which directory becomes both the
 * working directory and APP_DATA_DIR. Each table row overrides part of a shared place, sets its
 * own environment variables and names the expected directory relative to that folder. The macOS
 * rows create their bundles while the table is being built, before a test runs.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { prepareEnvironment } from "./dataDirectory.ts";

/**
 * Read while the module loads, because the packaged cases below move the working directory.
 */
const checkout = process.cwd();
const folder = mkdtempSync(join(tmpdir(), "tessaro-places-"));
const place = {
  isPackaged: true,
  executable: join(folder, "bin/tessaro"),
  homeDirectory: join(folder, "home"),
};
mkdirSync(join(folder, "bin"));

/** Puts the program into a bundle, perhaps with something beside it. */
function bundleIn(name: string, beside?: string) {
  // This is the directory that the code under test finds three levels above MacOS: Contents,
  // Tessaro.app, then the parent.
  const parent = join(folder, name);
  mkdirSync(join(parent, "Tessaro.app/Contents/MacOS"), { recursive: true });
  if (beside) writeFileSync(join(parent, beside), "");
  return { platform: "darwin", executable: join(parent, "Tessaro.app/Contents/MacOS/Tessaro") } as const;
}

afterAll(() => rmSync(folder, { recursive: true }));

beforeEach(() => {
  // prepareEnvironment writes ENV_FILE and APP_DATA_DIR into the process and prefers values it
  // finds there, so a case would otherwise inherit the directory of the one before.
  for (const name of ["ENV_FILE", "APP_DATA_DIR", "APPIMAGE"]) vi.stubEnv(name, undefined);
});

test.for([
  ["beside the program", { platform: "win32" }, {}, "bin"],
  ["where the environment says", { platform: "linux" }, { APP_DATA_DIR: join(folder, "a/b") }, "a/b"],
  ["beside an image file", { platform: "linux" }, { APPIMAGE: join(folder, "bin/Tessaro.AppImage") }, "bin"],
  ["at home on macOS", bundleIn("Applications"), {}, "home/Tessaro"],
  ["where an earlier version left it", bundleIn("Earlier", "db"), {}, "Earlier"],
  ["at home when the bundle wasn't moved", bundleIn("AppTranslocation/x", "db"), {}, "home/Tessaro"],
] as const)("keeps the data %s", ([, program, environment, expected]) => {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  prepareEnvironment({ ...place, ...program });
  expect(process.cwd()).toBe(join(folder, expected));
  expect(process.env).toMatchObject({ ENV_FILE: "build", APP_DATA_DIR: join(folder, expected) });
});

test("runs out of the sources for a developer", () => {
  // Unpackaged, ENV_FILE becomes "develop" and the choice of a data directory is skipped.
  prepareEnvironment({ ...place, platform: "linux", isPackaged: false });
  expect(process.cwd()).toBe(checkout);
  expect(process.env.APP_DATA_DIR).toBeUndefined();
});
