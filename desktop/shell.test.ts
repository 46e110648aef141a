/*
 * Starts a whole Shell on a headless runtime and follows it through the three ways in which it
 * gives up: a second instance, an unusable data folder and a folder that another server holds. The
 * tests answer its boxes and wait until it has quit.
 */
import { fileURLToPath } from "node:url";
import { expect, test, vi } from "vitest";
import { HeadlessRuntime } from "../test/support/headlessRuntime.ts";
import { TestServer } from "../test/support/server.ts";
import { until } from "../test/support/until.ts";
import { Shell } from "./shell.ts";

/**
 * The environment must be set before the shell starts, since start reads it at once. With
 * `isAlone` false the runtime plays a second instance.
 */
function start(dataDirectory: string, isAlone = true): HeadlessRuntime {
  vi.stubEnv("ENV_FILE", "build");
  vi.stubEnv("APP_DATA_DIR", dataDirectory);
  const runtime = Object.assign(new HeadlessRuntime(), { isAlone });
  new Shell(runtime).start();
  runtime.getReady();
  return runtime;
}

test("a second instance ends at once", async () => {
  // The folder is never touched, because the lock is asked for first.
  const runtime = start("/nowhere", false);
  await until(() => runtime.hasQuit);
  expect(runtime.windows).toEqual([]);
});

test("tells which folder it can't use, and ends", async () => {
  // An existing file stands where the directory should be made, so mkdirSync throws EEXIST.
  const file = fileURLToPath(import.meta.url);
  const runtime = start(file);
  const box = await runtime.box();
  expect(box.message).toContain(file);
  expect(box.detail).toContain("EEXIST");
  expect(runtime.hasQuit).toBe(false);
  box.answer("OK");
  await until(() => runtime.hasQuit);
});

test("leaves a folder to the server that uses it", async ({ onTestFinished }) => {
  const server = await TestServer.start();
  onTestFinished(() => server.remove());
  const runtime = start(server.dataDir);
  const box = await runtime.box();
  expect(box).toMatchObject({
    message: expect.stringContaining(server.dataDir),
    detail: "С ней уже работает другой сервер.",
  });
  box.answer("OK");
  await until(() => runtime.hasQuit);
  // The shell that quit must leave the other server running.
  expect((await fetch(`${server.url}/version`)).status).toBe(200);
});
