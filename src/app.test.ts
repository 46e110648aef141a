/*
 * Starts the application against a temporary data directory and checks how far it gets when a part
 * of it fails. The database models and the system log are shared by the whole module, so each
 * start closes its connection when the test ends, and the log is stopped once, after the last
 * test. What the app reports is read from a silenced console.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  afterEach,
  beforeAll,
  beforeEach,
  expect,
  type MockInstance,
  onTestFinished,
  test,
  vi,
} from "vitest";
import type { CoreStep } from "./app/services.ts";
import { App, parsePathDb } from "./app.ts";
import { AccessGateWayClass } from "./core/accessGatewayClass.ts";
import { models } from "./models/index.ts";
import { failure } from "./utils/response.ts";

/**
 * Made while the file loads, because the table of the last test needs the path before any hook
 * runs.
 */
const folder = mkdtempSync(join(tmpdir(), "tessaro-app-"));
let printed: MockInstance;

beforeAll(() => {
  vi.stubEnv("ENV_FILE", "build");
  vi.stubEnv("APP_DATA_DIR", folder);
  return async () => {
    // Any instance will do, since they share one log. It stops before its folder is removed.
    await new App().stopLogs();
    rmSync(folder, { recursive: true });
  };
});
beforeEach(() => {
  printed = vi.spyOn(console, "log").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

async function start(steps?: CoreStep[], mayServe?: boolean): Promise<App> {
  const app = new App(steps);
  // Registered before the run, so that the connection is closed even if the test fails.
  onTestFinished(() => models.connection.close());
  await app.run(mayServe);
  return app;
}

const output = () => printed.mock.calls.join("\n");

test("a service that fails ends the building, and the server answers with what there is", async () => {
  const later = vi.fn();
  const { express, core } = await start([
    (core) => {
      core.SystemUser = {} as never;
    },
    async () => {
      throw new Error("disk full");
    },
    later,
  ]);
  // The pipeline is assembled before the first step runs, so a failing step can't take it away.
  expect(express).toBeDefined();
  expect(core.SystemUser).toBeDefined();
  expect(later).not.toHaveBeenCalled();
  expect(output()).toContain("CORE initialization  STATUS: [UNEXPTED_ERROR]  MESSAGE: [disk full]");
  expect(output()).toMatch(/Error: disk full\n +at .*app\.test\.ts/);
});

test("an access gateway that can't start keeps no other service from it", async () => {
  const init = vi.spyOn(AccessGateWayClass.prototype, "init");
  // A failure that is returned, not thrown, doesn't end the loop over the steps.
  init.mockResolvedValue(failure("ERROR", "no settings"));
  const { DeviceManager, SystemUser } = (await start()).core;
  // Stopped ahead of the checks, so that it doesn't outlive a failed one.
  await DeviceManager?.stop();
  expect(SystemUser).toBeDefined();
  expect(output()).toContain("module initialization  STATUS: [ERROR]  MESSAGE: [no settings]");
});

test("a server that may not serve opens its database and no more", async () => {
  const step = vi.fn();
  const { express } = await start([step], false);
  expect(await models.Version.get()).toMatchObject({ status: "OK" });
  expect([express, step.mock.calls]).toEqual([undefined, []]);
});

test("a file that is no database ends the start, and says so", async () => {
  // `restoreAllMocks` doesn't undo this, so a later test that starts the app must set its own
  // directory.
  vi.stubEnv("DB_DIR", "damaged");
  mkdirSync(join(folder, "damaged"));
  writeFileSync(join(folder, "damaged/database.sqlite"), "x".repeat(10_000));
  expect((await start()).express).toBeUndefined();
  expect(output()).toContain("SQLITE_NOTADB: file is not a database::UNEXPTED_ERROR");
});

test.each([
  [undefined, join(folder, "db")],
  ["", join(folder, "db")],
  ["site/db", join(folder, "site/db")],
  ["/var/db", "/var/db"],
])("the database directory %s is %s", (given, expected) => {
  expect(parsePathDb(given)).toBe(expected);
});
