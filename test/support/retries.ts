import type { Reporter } from "vitest/node";

/** Names the tests that were tried more than once: what they have found the first time would pass unseen. */
export const retries: Reporter = {
  onTestRunEnd(modules) {
    const tests = modules.flatMap(({ children }) => [...children.allTests()]);
    const repeated = tests.filter((test) => (test.diagnostic()?.retryCount ?? 0) > 0);
    if (repeated.length === 0) return;
    console.log("\nTried more than once:");
    for (const { fullName, module } of repeated) console.log(`  ${module.relativeModuleId} > ${fullName}`);
  },
};
