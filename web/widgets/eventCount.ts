import "./eventCount.css";
import { find } from "../runtime/dom.ts";

/** Tells beside the title of a journal which of the listed records are shown. */
export function ChangeQtyEvent(offset: number, length: number, total: number): void {
  find(".j-shown-events").hidden = total === 0;
  find(".j-first-event").textContent = String(Math.min(offset, total) + 1);
  find(".j-last-event").textContent = String(Math.min(offset + length, total));
  find(".j-all-event").textContent = String(total);
  find(".events-count").classList.remove("invisible");
}
