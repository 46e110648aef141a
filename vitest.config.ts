import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["src", "simulator", "web", "test"].map((folder) => `${folder}/**/*.test.ts`),
    globalSetup: "test/support/postgres.ts",
    env: { ENV_FILE: "test", LOG_LANGUAGE: "en", ROOT_INITIAL_PASSWORD: "root password" },
    silent: "passed-only",
    // A busy machine takes ten times as long for a start of the server.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
