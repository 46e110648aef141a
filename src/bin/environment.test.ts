/*
 * Runs loadEnvironment against a real config.json in a temporary folder, then checks the file,
 * process.env and the mocked log. The data directory doesn't exist when a test begins, so the
 * first load() is a first start and later ones find what it or the test has written. Both hooks
 * replace process.env as a whole, which keeps one test's settings from the next.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { loadEnvironment } from "./environment.ts";

const log = { info: vi.fn(), warn: vi.fn(), debug: vi.fn() };
const before = { ...process.env };
let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tessaro-config-"));
  const dataDir = join(folder, "data");
  file = join(dataDir, "config.json");
  // This plain object, unlike the real process.env, doesn't turn assigned values into strings, so
  // a later "0" for DB_PORT proves that the loader converts them.
  process.env = { ...before, ENV_FILE: "build", APP_DATA_DIR: dataDir };
  // An inherited DB_DIR would override the one in the file.
  delete process.env.DB_DIR;
});
afterEach(() => {
  process.env = before;
  vi.resetAllMocks();
  rmSync(folder, { recursive: true });
});

const load = () => loadEnvironment(log as never);
const stored = () => JSON.parse(readFileSync(file, "utf8"));

test("the first start makes the file, for its owner alone, and the second leaves it as it is", () => {
  load();
  const first = readFileSync(file, "utf8");
  expect(Object.keys(stored())).toHaveLength(43);
  expect(stored().SESSION_SECRET).toMatch(/^[0-9a-f]{64}$/);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // As older programs left it.
  chmodSync(file, 0o644);
  load();
  expect(readFileSync(file, "utf8")).toBe(first);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // The count covers both starts, since the mocks are reset only after the test.
  expect(log.warn).toHaveBeenCalledOnce();
});

test("a missing key comes back, the others keep their values", () => {
  load();
  const { PORT: _, ...rest } = stored();
  writeFileSync(
    file,
    JSON.stringify({ ...rest, LOG_LANGUAGE: "", DB_PORT: 0, SYS_LOG_TO_FILE: false, own: 1 }),
  );
  load();
  expect(log.warn).toHaveBeenLastCalledWith(
    "File does not have [PORT] got from default setting and update in file",
  );
  // Falsy values such as "" and 0 count as present and stay, but a stored false for
  // SYS_LOG_TO_FILE turns into true.
  expect(stored()).toMatchObject({ PORT: 5870, LOG_LANGUAGE: "", DB_PORT: 0, SYS_LOG_TO_FILE: true });
  expect(stored()).not.toHaveProperty("own");
  expect(process.env.DB_PORT).toBe("0");
});

test("a file that a Windows tool has saved counts, byte order mark and all", () => {
  load();
  // JSON.parse rejects a leading U+FEFF, so the mark has to go before parsing.
  writeFileSync(file, `\uFEFF${JSON.stringify({ ...stored(), DB_TYPE: "postgres" })}`);
  load();
  expect(process.env.DB_TYPE).toBe("postgres");
});

test("the file wins over the environment, except for the database directory", () => {
  Object.assign(process.env, { PORT: "1", DB_DIR: "/elsewhere", SYS_LOG_TO_FILE: "false" });
  load();
  expect(process.env).toMatchObject({ PORT: "5870", DB_DIR: "/elsewhere", SYS_LOG_TO_FILE: "false" });
  // The override reaches process.env only and is not written back.
  expect(stored().DB_DIR).toBe("./db");
  expect(log.info).toHaveBeenCalledWith("DB_DIR is taken from process environment: [/elsewhere]");
});

test.each(["{ broken", "", "null", "[]"])("the file %j is left alone, and the defaults count", (content) => {
  load();
  writeFileSync(file, content);
  load();
  expect(readFileSync(file, "utf8")).toBe(content);
  expect(process.env).toMatchObject({ PORT: "5870", SESSION_SECRET: "" });
  expect(log.warn).toHaveBeenCalledWith("System configuration file not valid , fix file");
});
