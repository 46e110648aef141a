import { defineConfig } from "vitest/config";
import { retries } from "./test/support/retries.ts";

const inPages = ["test/pages/**/*.test.ts"];

export default defineConfig({
  test: {
    env: { ENV_FILE: "test", LOG_LANGUAGE: "en", ROOT_INITIAL_PASSWORD: "root password" },
    silent: "passed-only",
    // A busy machine takes ten times as long for a start of the server.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 10_000 } },
    // Doors, databases and browsers keep their own time. Who fails three times is wrong.
    retry: 2,
    reporters: [retries, "default"],
    projects: [
      {
        extends: true,
        test: {
          name: "server",
          include: ["src", "desktop", "simulator", "web", "test"].map((folder) => `${folder}/**/*.test.ts`),
          exclude: inPages,
          globalSetup: "test/support/postgres.ts",
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        // A browser that has to share its processors with everything else keeps no operator's pace.
        test: { name: "pages", include: inPages, maxWorkers: "50%", sequence: { groupOrder: 1 } },
      },
    ],
  },
});
