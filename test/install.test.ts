import { spawnSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";

const folder = mkdtempSync(join(tmpdir(), "tessaro-install-"));
const programs = join(folder, "programs");
const calls = join(folder, "calls");
afterAll(() => rmSync(folder, { recursive: true }));

/** Notes what it is asked for, and makes the folder with the packages; without a network it ends on the way. */
const npm = `#!/bin/sh
echo "$@" >> ${calls}
mkdir node_modules.next/node_modules && [ -z "$NO_NETWORK" ]
`;

mkdirSync(programs);
writeFileSync(join(programs, "npm"), npm, { mode: 0o755 });
cpSync("tools/prepare.mjs", join(folder, "tools/prepare.mjs"));
for (const file of ["package.json", ".npmrc"]) writeFileSync(join(folder, file), "");

const useLock = (content: string) => writeFileSync(join(folder, "package-lock.json"), content);

/** What npm was asked to leave out, if it was asked for anything. */
function install(extent: string, environment = {}): string | undefined {
  rmSync(calls, { force: true });
  const program = `import("./tools/prepare.mjs").then(({ install }) => install(${JSON.stringify(extent)}))`;
  const { PATH } = process.env;
  const env = { ...process.env, PATH: `${programs}:${PATH}`, ...environment };
  const { status } = spawnSync(process.execPath, ["-e", program], { cwd: folder, env });
  expect(status).toBe("NO_NETWORK" in environment ? 1 : 0);
  return existsSync(calls)
    ? readFileSync(calls, "utf8")
        .replace(/^ci --prefix node_modules.next/, "")
        .trim()
    : undefined;
}

test("installs what each command needs, once, and never takes away what another one needs", () => {
  useLock("first");
  expect(install("server")).toBe("--omit=dev --omit=peer --loglevel=error");
  expect(install("server")).toBeUndefined();
  expect(install("everything")).toBe("");
  expect(install("server")).toBeUndefined();
  useLock("second");
  expect(install("server", { NO_NETWORK: "1" })).toBe("");
  // Whoever goes back to the former version finds its packages.
  useLock("first");
  expect(install("everything")).toBeUndefined();
  useLock("second");
  expect(install("server")).toBe("");
  expect(existsSync(join(folder, "node_modules.next"))).toBe(false);
});
