import { defineConfig } from "vitest/config";
import { retries } from "./test/support/retries.ts";

const inPages = ["test/pages/**/*.test.ts"];
const globalSetup = "test/support/postgres.ts";

export default defineConfig({
  test: {
    env: { TZ: "UTC", ENV_FILE: "test", LOG_LANGUAGE: "en", ROOT_INITIAL_PASSWORD: "root password" },
    silent: "passed-only",
    // A busy machine takes ten times as long for a start of the server.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 10_000 } },
    reporters: ["default", retries],
    projects: [
      {
        extends: true,
        // What fails here now and then is wrong.
        test: {
          name: "sources",
          include: ["src", "desktop", "simulator", "web"].map((folder) => `${folder}/**/*.test.ts`),
          // Where UTC is the local time nobody notices who mistakes one for the other.
          env: { TZ: "America/New_York" },
          globalSetup,
        },
      },
      {
        extends: true,
        // Doors and databases keep their own time. Who fails three times is wrong.
        test: { name: "server", include: ["test/**/*.test.ts"], exclude: inPages, globalSetup, retry: 2 },
      },
      {
        extends: true,
        // A browser that has to share its processors with everything else keeps no operator's pace.
        test: { name: "pages", include: inPages, maxWorkers: "50%", retry: 2, sequence: { groupOrder: 1 } },
      },
    ],
  },
});
