/*
 * Times the opening of a picker in a browser with 10,000 and with 100 persons, and answers the
 * ratio of the two medians. The trial page is built once, and each round opens it anew and closes
 * its context, so that no round finds the picker already opened.
 */
import { rmSync } from "node:fs";
import { Pages, root } from "../test/support/pages.ts";
import { buildTrialPage } from "../test/support/trialPage.ts";
import { type Figure, median } from "./figure.ts";

const ROUNDS = 7;

/** In the page: from the focus of the picker until its options are drawn. */
const opening = `new Promise((resolve) => {
  const start = performance.now();
  const drawn = new MutationObserver(() => {
    if (document.querySelectorAll(".ts-dropdown .option").length >= 50) resolve(performance.now() - start);
  });
  drawn.observe(document.body, { childList: true, subtree: true });
  document.querySelector("#persons-ts-control").focus();
})`;

/** Opening a picker must not take longer because the site has more people. */
export default async function measure(): Promise<Figure[]> {
  const [pages, files] = await Promise.all([Pages.start(), buildTrialPage()]);
  const timeWith = async (persons: number) => {
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const page = await pages.open(`/trial.html?persons=${persons}`, { login: root, files });
      // The script is an expression whose value is a promise, so evaluate waits until at least 50
      // options are drawn.
      times.push(Number(await page.evaluate(opening)));
      await page.context().close();
    }
    return median(times);
  };
  try {
    const value = (await timeWith(10_000)) / (await timeWith(100));
    return [{ name: "opening with 10,000 persons", value, limit: 3, unit: "times the opening with 100" }];
  } finally {
    await pages.stop();
    rmSync(files, { recursive: true });
  }
}
