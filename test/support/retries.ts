import type { Reporter } from "vitest/node";

/** Names the tests that were tried more than once, and what they have found the first time: it would pass unseen. */
export const retries: Reporter = {
  onTestRunEnd(modules) {
    const tests = modules.flatMap(({ children }) => [...children.allTests()]);
    const repeated = tests.filter((test) => (test.diagnostic()?.retryCount ?? 0) > 0);
    if (repeated.length === 0) return;
    console.log("\nTried more than once:");
    for (const test of repeated) {
      const [first] = test.result().errors ?? [];
      console.log(`  ${test.module.relativeModuleId} > ${test.fullName}\n    ${first?.message}`);
    }
  },
};
