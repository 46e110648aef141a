import type { Page } from "playwright-core";

/** Measures for how many seconds a page works while something happens, whatever it waits for. */
export async function workOf(page: Page): Promise<(event: () => Promise<unknown>) => Promise<number>> {
  const browser = await page.context().newCDPSession(page);
  await browser.send("Performance.enable");
  const worked = async () => {
    const { metrics } = await browser.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN;
  };
  return async (event) => {
    const before = await worked();
    await event();
    return (await worked()) - before;
  };
}
