import "./listFilter.css";
import { html, render } from "lit-html";

interface FilterSettings {
  /** What the choice is about, for screen readers. */
  title: string;
  name: string;
  /** The values in their order, each with its text. The first one is chosen at the start. */
  choices: Record<string, string>;
  onChange: (value: string) => unknown;
}

/** Narrows a list to one of a few kinds of records. */
export function drawListFilter(box: HTMLElement, { title, name, choices, onChange }: FilterSettings): void {
  const choice = ([value, text]: [string, string], place: number) => html`
    <label class="list-filter-choice">
      <input type="radio" name=${name} value=${value} ?checked=${place === 0} @change=${() => onChange(value)} />
      ${text}
    </label>
  `;
  box.classList.add("list-filter");
  box.role = "radiogroup";
  box.ariaLabel = title;
  render(Object.entries(choices).map(choice), box);
}
