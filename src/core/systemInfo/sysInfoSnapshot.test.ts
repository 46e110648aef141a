import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { write } from "./sysInfoSnapshot.ts";

test("keeps one whole file, also when several write at once", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-sysinfo-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "logs", "sysinfo.json");
  const results = await Promise.all([1, 2, 3].map((id) => write({ id }, path)));
  expect(results).toMatchObject([{ status: "OK", data: path }, { status: "OK" }, { status: "OK" }]);
  expect(readdirSync(join(folder, "logs"))).toEqual(["sysinfo.json"]);
  expect(readFileSync(path, "utf8")).toMatch(/^\{\n {2}"id": [123]\n\}\n$/);

  const refused = await write({ id: 4 }, join(path, "below", "a", "file.json"));
  expect(refused).toMatchObject({ status: "UNEXPTED_ERROR", message: expect.stringContaining("ENOTDIR") });
  expect(readFileSync(path, "utf8")).toContain("id");
});
