import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["src", "simulator", "web", "test"].map((folder) => `${folder}/**/*.test.ts`),
    globalSetup: "test/support/postgres.ts",
    env: { ENV_FILE: "test", LOG_LANGUAGE: "en", ROOT_INITIAL_PASSWORD: "root password" },
    silent: "passed-only",
    testTimeout: 20_000,
    hookTimeout: 60_000,
  },
});
