import { afterAll, afterEach, beforeEach } from "vitest";

type TearDown = () => unknown;

/**
 * Prepares what the tests of a file share, and answers how to take it down. After a failed try it is prepared anew, so that
 * the next try begins as the first did.
 */
export function setUp(prepare: () => Promise<TearDown>, timeout?: number): void {
  let present: TearDown | undefined;
  const tearDown = async () => {
    const last = present;
    present = undefined;
    await last?.();
  };
  beforeEach(async () => {
    present ??= await prepare();
  }, timeout);
  afterEach(async ({ task }) => {
    if (task.result?.state === "fail") await tearDown();
  });
  afterAll(tearDown);
}
