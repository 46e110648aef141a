/*
 * Builds a data directory with open permissions, protects it, and compares the modes of old and
 * new entries.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { protectData } from "./protectData.ts";

test.each([
  [0o700, "nothing else"],
  [0o755, "the program"],
])("what the server keeps is for its owner alone, and the directory %o with %s in it", (mode, other) => {
  // Makes the fixtures readable by others whatever the caller's umask is: directories get 0o755,
  // files 0o644.
  const before = process.umask(0o022);
  const directory = mkdtempSync(join(tmpdir(), "tessaro-data-"));
  const data = join(directory, "data");
  for (const folder of ["data", "data/logs", "data/uploads"]) mkdirSync(join(directory, folder));
  // With "the program" only 3 of 4 entries are the server's, so the directory itself keeps 0o755.
  for (const file of ["server.lock", ...(other === "the program" ? [other] : [])])
    writeFileSync(join(data, file), "");
  const warn = vi.fn();
  protectData(data, { warn } as never);
  // Written afterwards, this gets 0o600 from the umask that protectData has set: 0o666 without
  // 0o077.
  writeFileSync(join(data, "config.json"), "");
  process.umask(before);

  const modes = ["", "logs", "uploads", "server.lock", "config.json"].map(
    (name) => statSync(join(data, name)).mode & 0o777,
  );
  expect(modes).toEqual([mode, 0o700, 0o700, 0o600, 0o600]);
  expect(warn).not.toHaveBeenCalled();
  rmSync(directory, { recursive: true });
});
