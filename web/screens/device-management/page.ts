import { find } from "../../runtime/dom.ts";
import { LatestAnswer } from "../../runtime/latest.ts";

const CONTROLLERS_BOX = ".j-controllers";

/** What the page can show, one at a time, and the boxes that belong to it. */
const views = {
  converters: [".j-converters-list"],
  controllers: [CONTROLLERS_BOX, ".j-controllers-list"],
  card: [CONTROLLERS_BOX, ".j-controller-card"],
  history: [".j-controller-history"],
};

type View = keyof typeof views;

/** Which list is kept up to date. That of the controllers goes on behind a card, whose head it feeds. */
export let interviewConvertersActive = false;
export let interviewControllersActive = false;

/** The card or the history that was asked for last. Once a list is shown, none is wanted any more. */
export const openings = new LatestAnswer();

export function showView(view: View): void {
  for (const box of new Set(Object.values(views).flat())) find(box).hidden = !views[view].includes(box);
  interviewConvertersActive = view === "converters";
  interviewControllersActive = view === "controllers" || view === "card";
  if (view === "converters" || view === "controllers") openings.end();
}
