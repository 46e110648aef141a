// Brings a checkout into a state from which the server and the tests can run. Plain JavaScript without
// dependencies, because it runs before anything is installed. It prints to the error output only, so that
// commands whose standard output is read by scripts can use it too.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

const sources = [
  "src",
  "web",
  "desktop",
  "lang/ru.json",
  "package-lock.json",
  "tsconfig.json",
  "tsconfig.build.json",
  "vite.config.ts",
];

export function run(command, ...args) {
  const { status, signal, error } = spawnSync(command, args, {
    cwd: root,
    stdio: ["ignore", 2, 2],
    shell: process.platform === "win32",
  });
  if (error) throw error;
  if (status !== 0) process.exit(signal ? 1 : status);
}

/** How much can be installed, from the least to all, and what npm leaves out of it. */
const extents = {
  /** The server, its build and the simulator. Some releases of npm warn of what they leave out, too. */
  server: ["--omit=dev", "--omit=peer", "--loglevel=error"],
  /** The runtime of the desktop program is the one peer. */
  desktop: ["--omit=dev"],
  /** With NODE_ENV=production npm would leave out the tests' packages. */
  everything: ["--include=dev"],
};

/** Installs the packages that package-lock.json names, once for each state of that file. Whoever has more keeps it. */
export function install(extent = "everything") {
  checkNode();
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const missing = findMissing(extent, lock);
  if (!missing) return;
  console.error("Installing what is missing. This takes about a minute.");
  clear();
  const next = `${NEXT}${process.pid}`;
  mkdirSync(join(root, next));
  // Whoever has copied the files of a version with `*` lacks those that begin with a dot.
  for (const file of ["package.json", "package-lock.json", ".npmrc"])
    if (existsSync(join(root, file))) copyFileSync(join(root, file), join(root, next, file));
  run("npm", "ci", "--prefix", next, ...extents[missing]);
  writeFileSync(join(root, next, "node_modules/.installed"), `${lock} ${missing}`);
  // Another command that was given at the same time can have been faster, and uses what it has brought.
  if (findMissing(extent, lock)) replacePackages(next);
  clear();
}

/** On another Node.js the build fails, with advice that doesn't help, and half of the packages would be left behind. */
function checkNode() {
  const { engines } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  const [major, minor] = process.version.slice(1).split(".").map(Number);
  const ranges = [...engines.node.matchAll(/(\^|>=)(\d+)\.(\d+)/g)].map(([, sign, first, second]) => ({
    isMet: major === Number(first) ? minor >= Number(second) : sign === ">=" && major > Number(first),
    text: `${first}.${second} or ${sign === ">=" ? "newer" : `a later ${first}`}`,
  }));
  if (ranges.some(({ isMet }) => isMet)) return;
  const needed = ranges.map(({ text }) => text).join(", or ");
  console.error(`This needs Node.js ${needed}, and here is ${process.version}.`);
  process.exit(1);
}

/** How much has to be installed for a command that needs so much; nothing if that is there. */
function findMissing(extent, lock) {
  const stamp = join(root, "node_modules/.installed");
  const [presentLock, present] = existsSync(stamp) ? readFileSync(stamp, "utf8").split(" ") : [];
  const steps = Object.keys(extents);
  const isEnough = steps.indexOf(present) >= steps.indexOf(extent);
  if (isEnough && presentLock === lock) return undefined;
  return isEnough ? present : extent;
}

/** Each command brings the packages into a folder of its own, with its process id behind this. */
const NEXT = "node_modules.next.";

/**
 * The new packages take the place of the present ones when they are complete. So nothing is spoilt when the installation
 * is cut off, or the network is away.
 */
function replacePackages(next) {
  const present = join(root, "node_modules");
  if (existsSync(present)) renameSync(present, join(root, next, "former"));
  renameSync(join(root, next, "node_modules"), present);
}

/** Removes what is left of this installation, and of those that were cut off. */
function clear() {
  const isOver = (id) => id === process.pid || !isRunning(id);
  for (const name of readdirSync(root))
    if (name.startsWith(NEXT) && isOver(Number(name.slice(NEXT.length))))
      rmSync(join(root, name), { recursive: true, force: true });
}

function isRunning(id) {
  try {
    return process.kill(id, 0);
  } catch (error) {
    return error.code === "EPERM";
  }
}

/**
 * Fetches the runtime of the desktop program, unless it is there already. Its package installs without it, and brings
 * this step.
 */
export function fetchRuntime() {
  const step = join(root, "node_modules/electron/install.js");
  const { status, stderr } = spawnSync(process.execPath, [step], { encoding: "utf8" });
  if (status === 0) return;
  const [reason] = stderr.match(/^.*Error.*$/m) ?? ["no reason is given"];
  console.error(`The runtime of the desktop program can't be fetched (${reason}).`);
  process.exit(1);
}

/**
 * Compiles the server and the desktop program into build/ and the pages into public/, unless that is done for the
 * sources as they are. Tests and benchmarks that are run from here take that server.
 */
export function build() {
  process.env.BUILT_SERVER = join(root, "build/bin/www.js");
  const stamp = join(root, "build", ".sources");
  // Whoever saves a file during the build may come too late for it.
  const present = fingerprint();
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === present) return;
  rmSync(join(root, "build"), { recursive: true, force: true });
  run("npx", "tsc", "-p", "tsconfig.build.json");
  run("npx", "vite", "build", "--logLevel", "warn");
  run("node", "desktop/build.mjs");
  writeFileSync(stamp, present);
}

/** Runs a module as it is written, without a build. What it needs has to be installed. */
export async function runSource(path) {
  const { register } = await import("tsx/esm/api");
  register();
  await import(new URL(path, new URL("..", import.meta.url)));
}

/** Names and contents of the sources. Their times say nothing: files of another version often bring old ones along. */
function fingerprint() {
  const hash = createHash("sha256");
  const add = (name) => {
    const path = join(root, name);
    const isFolder = statSync(path).isDirectory();
    const content = isFolder ? readdirSync(path).sort() : readFileSync(path);
    hash.update(JSON.stringify([name, content.length]));
    if (isFolder) for (const each of content) add(`${name}/${each}`);
    else hash.update(content);
  };
  for (const name of sources) add(name);
  return hash.digest("hex");
}
