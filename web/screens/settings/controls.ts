/*
 * Builds the controls of the settings page: a pair of radio buttons, a list of time zones, a
 * number field and a period made of several lists. Each follows the same two steps: it draws
 * itself into the box it gets, then returns a function that shows a stored value. Setting a value
 * from code fires no change event in the browser, so showing never stores anything back.
 */
import { html, render } from "lit-html";
import type { SettingName } from "../../../src/core/settings.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { type NumberOptions, NumberSetting } from "../../widgets/numberSetting.ts";
import { controlName } from "../../widgets/systemSettings.ts";
import { getUtcTimeZones } from "../../widgets/timeZones.ts";
import { lengthOf, type Part, partsOf } from "./longPeriod.ts";

/** Draws itself into its box, and gives back what shows a value of the server. What the user chooses it has stored. */
export type Control = (
  box: HTMLElement,
  setting: SettingName,
  store: (value: boolean | number) => unknown,
) => (value: unknown) => void;

export function choice(on: string, off: string): Control {
  return (box, setting, store) => {
    const radio = (value: boolean, text: string) => html`
      <label class="form-check form-check-inline">
        <input
          class="form-check-input"
          type="radio"
          name=${controlName(setting)}
          value=${value}
          @change=${() => store(value)}
        />
        <span class="form-check-label">${text}</span>
      </label>
    `;
    render([radio(true, on), radio(false, off)], box);
    return (value) => {
      // The radio button is found by its value as text, so this expects true or false.
      find<HTMLInputElement>(`[value="${value}"]`, box).checked = true;
    };
  };
}

/** A site may have no zone at all: then nothing is chosen. */
export const timeZone: Control = (box, setting, store) => {
  const name = controlName(setting);
  // The list is declared further down. This is fine because the handler runs only after a change
  // by the user.
  const change = () => store(Number(list.value));
  render(
    html`<select class="form-select" id=${name} name=${name} data-timezone @change=${change}></select>`,
    box,
  );
  const list = find<HTMLSelectElement>("select", box);
  const zones = getUtcTimeZones();
  // A select can't take a value it has no option for, so the value waits until the zones are
  // there.
  return (value) =>
    void zones.then(() => {
      list.value = String(value);
    });
};

/**
 * This control takes no part in store: the number field gets the name of the setting itself.
 */
export function number(options: NumberOptions): Control {
  return (box, setting) => {
    const field = new NumberSetting(box, setting, options);
    return (value) => field.show(Number(value));
  };
}

/** The longest that can be chosen of each part. */
const most: Record<Part, number> = { days: 30, months: 11, years: 5 };

export function period(parts: readonly Part[], shortest = 0): Control {
  const { numberOfDays, numberOfMonths, numberOfYears } = LANG_FILE.settings;
  const names: Record<Part, string> = { days: numberOfDays, months: numberOfMonths, years: numberOfYears };
  return (box, _setting, store) => {
    const listOf = (part: Part) => find<HTMLSelectElement>(`[name=${part}]`, box);
    // Any change reads all lists again, since the parts are stored as one length in milliseconds.
    // A sum below the shortest is raised to it: with a minimum of one day, all lists at 0 store
    // 86,400,000.
    const change = () => {
      const length = lengthOf(Object.fromEntries(parts.map((part) => [part, Number(listOf(part).value)])));
      store(Math.max(length, shortest));
    };
    // One option more than the highest count, because 0 can be chosen too: days run from 0 to 30.
    const counts = (part: Part) =>
      Array.from({ length: most[part] + 1 }, (_, count) => new Option(`${count}`));
    const list = (part: Part) => html`
      <label>${names[part]} <select class="form-select" name=${part} @change=${change}>${counts(part)}</select></label>
    `;
    render(html`<div class="setting-period">${parts.map(list)}</div>`, box);
    // Example: 400 days in days and months are 12 months of 31 days and 28 days. The list of
    // months ends at 11, so an option 12 is added and selected.
    return (value) => {
      for (const [part, count] of Object.entries(partsOf(Number(value), parts))) {
        const list = listOf(part as Part);
        list.value = String(count);
        // What was set elsewhere may be longer. A change of another part must not shorten it.
        if (list.selectedIndex < 0) list.add(new Option(`${count}`, undefined, false, true));
      }
    };
  };
}
