import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readFile } from "./readFile.ts";

test("one file is read at a time, also after one that can't be or takes too long", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-read-"));
  const done: string[] = [];
  const read = (name: string, content: string, longestMs?: number) => {
    const path = join(folder, name);
    writeFileSync(path, content);
    return readFile("json", path, longestMs).then(
      () => done.push(name),
      ({ message }) => done.push(`${name}: ${message}`),
    );
  };
  const long = JSON.stringify(Array.from({ length: 200_000 }, (_, number) => ({ fullName: `${number}` })));
  await Promise.all([read("long", long), read("late", long, 1), read("broken", "["), read("short", "[]")]);
  rmSync(folder, { recursive: true });
  expect(done).toEqual([
    "long",
    "late: It takes too long to read the file.",
    "broken: The file is no complete JSON.",
    "short",
  ]);
});
