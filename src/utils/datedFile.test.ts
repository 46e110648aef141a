/*
 * Writes several files for the same moment into a temporary folder and checks their names, during
 * the writing and after it.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { writeDatedFile } from "./datedFile.ts";

test("a file gets its own name only when it is complete", async ({ onTestFinished }) => {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-dated-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The first write into a folder removes such leftovers, so the full listing at the end must not
  // show it.
  writeFileSync(join(folder, "2026-01-01.json.unfinished"), "Of the last process");
  const finished = () => readdirSync(folder).filter((name) => name.endsWith(".json"));
  const time = new Date(2026, 0, 2, 3, 4, 5, 6);
  const write = (check = () => {}) => writeDatedFile(folder, "", ".json", async () => check(), time);
  await write(() => expect(finished()).toEqual([]));
  // The millisecond 6 is taken, so these two move on to 7 and 8.
  await Promise.all([write(), write()]);
  const names = [6, 7, 8].map((millisecond) => `2026-01-02-3-4-5-${millisecond}.json`);
  expect(readdirSync(folder).sort()).toEqual(names);
});
