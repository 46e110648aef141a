/*
 * Runs the install and build steps of tools/prepare.mjs in a temporary folder, with small shell
 * scripts in place of npm and npx. The scripts note their calls in a file, and the tests read from
 * it whether and how they were asked. The tests share the folder: node_modules is removed before
 * each, but the lock file stays as the last one wrote it.
 */
import { spawnSync } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";

/**
 * The tools get copied here, so nothing touches the packages of the project itself.
 */
const folder = mkdtempSync(join(tmpdir(), "tessaro-install-"));
const programs = join(folder, "programs");
const calls = join(folder, "calls");
beforeEach(() => rmSync(join(folder, "node_modules"), { recursive: true, force: true }));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Notes what it is asked for, and makes the folder with the packages; without a network it ends on the way. Something else can
 * happen meanwhile.
 */
const npm = `#!/bin/sh
echo "$@" >> ${calls}
mkdir $3/node_modules && [ -z "$NO_NETWORK" ] && eval "$MEANWHILE"
`;

mkdirSync(programs);
// It has to be executable to be found through PATH. Called as "ci --prefix node_modules.next.1",
// it finds the folder to fill in its third argument.
writeFileSync(join(programs, "npm"), npm, { mode: 0o755 });
cpSync("tools/prepare.mjs", join(folder, "tools/prepare.mjs"));
// Without .npmrc, which `cp *` leaves behind.
cpSync("package.json", join(folder, "package.json"));

/**
 * The content stands for a version of the packages: another text means that others are needed.
 */
const useLock = (content: string) => writeFileSync(join(folder, "package-lock.json"), content);

/**
 * The dot keeps the finished node_modules out, and finds the folders of installations that weren't
 * cleaned up.
 */
const leftovers = () => readdirSync(folder).filter((name) => name.startsWith("node_modules."));

const programFor = (extent: string) =>
  `import("./tools/prepare.mjs").then(({ install }) => install("${extent}"))`;

function run(program: string, environment = {}) {
  // The scripts come first in PATH and so hide the real npm and npx.
  const env = { ...process.env, PATH: `${programs}:${process.env.PATH}`, ...environment };
  return spawnSync(process.execPath, ["-e", program], { cwd: folder, env, encoding: "utf8" });
}

/** What npm was asked to leave out, if it was asked for anything. */
function install(extent: string, environment = {}): string | undefined {
  // Without this the calls of an earlier run would be taken for those of this one.
  rmSync(calls, { force: true });
  const { status } = run(programFor(extent), environment);
  expect(status).toBe("NO_NETWORK" in environment ? 1 : 0);
  return existsSync(calls)
    ? readFileSync(calls, "utf8")
        .replace(/^ci --prefix node_modules.next.\d+/gm, "")
        .trim()
    : undefined;
}

test("installs what each command needs, once, and never takes away what another one needs", () => {
  useLock("first");
  // The server needs the least. "everything" then has to add the development packages, and after
  // that the server finds all it needs.
  expect(install("server")).toBe("--omit=dev --omit=peer --loglevel=error");
  expect(install("server")).toBeUndefined();
  expect(install("everything")).toBe("--include=dev");
  expect(install("server")).toBeUndefined();
  useLock("second");
  // The development packages were there before, so even the server asks for them with the new lock
  // file. Without a network this fails, and the former packages have to stay.
  expect(install("server", { NO_NETWORK: "1" })).toBe("--include=dev");
  // Whoever goes back to the former version finds its packages.
  useLock("first");
  expect(install("everything")).toBeUndefined();
  useLock("second");
  // The installation that broke off must not count as done, so npm is asked again.
  expect(install("server")).toBe("--include=dev");
  expect(leftovers()).toEqual([]);
});

test("two commands that are given at once install side by side, and the packages of the first one stay", () => {
  // Runs a second installation from inside npm of the first. MEANWHILE is emptied for it, or it
  // would start another one in turn. The marker shows whose folder is left at the end.
  const other = `MEANWHILE= node -e '${programFor("server")}' && touch node_modules/of-the-first`;
  install("server", { MEANWHILE: other });
  expect(existsSync(join(folder, "node_modules/of-the-first"))).toBe(true);
  expect(leftovers()).toEqual([]);
});

test("builds for the sources as they are, whatever their times, and after a build that was broken off", () => {
  const write = (name: string, content = "") => {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    // Files of another version bring their own times along.
    utimesSync(path, 0, 0);
  };
  const others = ["web/index.ts", "desktop/build.mjs", "lang/ru.json", "vite.config.ts"];
  for (const name of [...others, "package-lock.json", "tsconfig.json", "tsconfig.build.json"]) write(name);
  // Tells whether the compiler was called, which a failing one is, too.
  const build = (source: string, compiler = "mkdir -p build") => {
    write("src/app.ts", source);
    writeFileSync(join(programs, "npx"), `#!/bin/sh\necho built >> ${calls}\n${compiler}\n`, { mode: 0o755 });
    rmSync(calls, { force: true });
    run('import("./tools/prepare.mjs").then(({ build }) => build())');
    return existsSync(calls);
  };
  expect(build("first")).toBe(true);
  expect(build("first")).toBe(false);
  expect(build("second")).toBe(true);
  // The compiler fails here. "second" was built before, but has to be built again after this, as
  // the output can't be relied on.
  expect(build("third", "exit 1")).toBe(true);
  expect(build("second")).toBe(true);
  expect(build("second")).toBe(false);
});

// Just below 20.19, between the two supported ranges, and just below 22.12.
test.each(["v20.18.3", "v21.7.0", "v22.11.0"])(
  "on Node.js %s it installs nothing and tells what it needs",
  (version) => {
    useLock("third");
    rmSync(calls, { force: true });
    // Has to run before the import, so that the tools see the pretended version from the start.
    const pretend = `Object.defineProperty(process, "version", { value: "${version}" });`;
    const { status, stderr } = run(pretend + programFor("server"));
    expect(status).toBe(1);
    expect(stderr).toBe(
      `This needs Node.js 20.19 or a later 20, or 22.12 or newer, and here is ${version}.\n`,
    );
    // The new lock file would call for an installation, so it is the version that prevents it.
    expect(existsSync(calls)).toBe(false);
  },
);
