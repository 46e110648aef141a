import "./choiceBar.css";
import { html, nothing } from "lit-html";

export interface ChoiceBar {
  /** What the choice is about, for screen readers. */
  title: string;
  /** The name of the radio buttons. */
  name: string;
  /** The values in their order, each with its text. The first one is chosen at the start. */
  choices: Record<string, string>;
  onChange?: (value: string) => unknown;
}

/** A few choices side by side. */
export function choiceBar({ title, name, choices, onChange }: ChoiceBar) {
  const choice = ([value, text]: [string, string], place: number) => html`
    <label class="radio-label choice-bar-item">
      <input
        type="radio"
        name=${name}
        value=${value}
        ?checked=${place === 0}
        @change=${onChange ? () => onChange(value) : nothing}
      />
      ${text}
    </label>
  `;
  return html`
    <div class="choice-bar" role="radiogroup" aria-label=${title}>${Object.entries(choices).map(choice)}</div>
  `;
}
