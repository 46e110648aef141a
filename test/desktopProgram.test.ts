/*
 * Starts the desktop program around the built server, and checks how its preparation script
 * reports a runtime that it can't fetch. Both run in processes of their own.
 */
import { spawnSync } from "node:child_process";
import { expect, test } from "vitest";
import { TestServer } from "./support/server.ts";

test.runIf(process.env.BUILT_SERVER)(
  "the built desktop program starts the server beside it",
  async ({ onTestFinished }) => {
    // The stub is loaded before the program itself, which is the package in the current folder.
    const program = ["--import", "./test/support/electronStub.mjs", "."];
    const server = await TestServer.start({ program });
    onTestFinished(() => server.remove());
    await server.asRoot();
  },
);

test("says in one sentence that the runtime can't be fetched", () => {
  const nowhere = "/nowhere";
  const script = 'import("./tools/prepare.mjs").then(({ fetchRuntime }) => fetchRuntime())';
  const { status, stdout, stderr } = spawnSync(process.execPath, ["-e", script], {
    encoding: "utf8",
    env: {
      ...process.env,
      // One that is installed doesn't count, and nothing is asked of the network.
      ELECTRON_OVERRIDE_DIST_PATH: nowhere,
      electron_config_cache: nowhere,
      npm_config_electron_mirror: "http://127.0.0.1:1/",
    },
  });
  expect({ status, stdout }).toEqual({ status: 1, stdout: "" });
  // Without the m flag the pattern spans the whole output, so a stack trace or a second line
  // fails.
  expect(stderr).toMatch(/^The runtime of the desktop program can't be fetched \(.+\)\.\n$/);
});
