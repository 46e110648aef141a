import "tom-select/dist/css/tom-select.css";
import "./picker.css";
import TomSelect from "tom-select/popular";
import { clearMarks, markField } from "../runtime/forms.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { LatestAnswer } from "../runtime/latest.ts";
import "./person.css";
import { showPhoto } from "./photos.ts";
import { named, withoutRivals } from "./pickerRules.ts";

/** Whoever looks for one of thousands types; nobody scrolls that far. */
const MOST_SHOWN = 50;

export interface Choice {
  id: number | string;
  text: string;
  /** The whole of a text that is cut. It can be searched too. */
  fullText?: string;
  /** What stands in the field once it is chosen, where that is another text. */
  chosenText?: string;
  /** An empty address shows the default picture. */
  picture?: string | null;
  colour?: string;
}

interface PickerSettings {
  options: readonly Choice[];
  /** The choice that means no restriction: it excludes all others, and comes back when nothing is left. */
  all?: string;
  /** Takes one thing only, in the place of the one before. */
  isSingle?: boolean;
  onChange?: (value: string[]) => void;
}

/** A field in which things can be chosen out of a long list, by typing. */
export class Picker {
  readonly #select: TomSelect;
  readonly all?: string;
  readonly #answers = new LatestAnswer();
  #isLoading = false;

  constructor(
    private readonly field: HTMLSelectElement | HTMLInputElement,
    { options, all, isSingle = false, onChange }: PickerSettings,
  ) {
    this.all = all;
    this.#select = new TomSelect(field, {
      plugins: isSingle ? [] : ["remove_button"],
      options: [...options],
      items: all === undefined ? [] : [all],
      valueField: "id",
      labelField: "text",
      searchField: ["text", "fullText"],
      // A whole name comes before longer ones that contain it.
      score(this: TomSelect, typed: string) {
        const score = this.getScoreFunction(typed);
        const exact = new Set<unknown>(named(Object.values(this.options) as Choice[], typed));
        return (choice: object) => (exact.has(choice) ? Number.MAX_VALUE : score(choice));
      },
      maxItems: isSingle ? 1 : null,
      maxOptions: MOST_SHOWN,
      // By a blank in an empty field the styles see that nothing has been typed.
      placeholder: " ",
      hidePlaceholder: false,
      // Otherwise Enter would choose out of the list before the last key.
      refreshThrottle: 0,
      render: {
        option: (choice: Choice) => draw("option", choice.text, choice),
        item: (choice: Choice) => draw("item", choice.chosenText ?? choice.text, choice),
        no_results: () => {
          const { sLoadingRecords, sZeroRecords } = LANG_FILE.dataTablesLanguage;
          return draw("no-results", this.#isLoading ? sLoadingRecords : sZeroRecords);
        },
      },
      onItemAdd(this: TomSelect) {
        this.setTextboxValue("");
      },
      // Enter right after the field was reached leaves the choice as it is.
      onDropdownOpen(this: TomSelect) {
        if (isSingle) this.setActiveOption(this.getOption(String(this.getValue())));
      },
      // The library would stay at what is chosen while that contains what is typed.
      onType(this: TomSelect, typed: string) {
        clearMarks(field);
        if (typed)
          this.setActiveOption(this.dropdown_content.querySelector<HTMLElement>("[data-selectable]"));
      },
      onChange: () => {
        SelectizeDefaultVal(this);
        onChange?.(this.value);
      },
    });
    // At a second click the library would close the list, and what is typed next would be lost.
    this.#select.hook("instead", "onClick", () => {
      this.#select.clearActiveItems();
      this.#select.focus();
    });
    let left = "";
    this.#select.hook("before", "onBlur", () => {
      if (this.#select.isFocused && document.hasFocus()) left = this.#takeTyped();
    });
    this.#select.on("blur", () => {
      if (!left) return;
      this.#select.setTextboxValue(left);
      markField(field, LANG_FILE.field.notListed);
      onChange?.(this.value);
    });
    // The field that stands in front of it has its name.
    field.ariaHidden = "true";
    // Sorts thousands of options now, and not when the picker is opened.
    this.#select.refreshOptions(false);
  }

  get value(): string[] {
    return [this.#select.getValue()].flat().filter(Boolean);
  }

  /** Whether a text was left in the field that is none of the choices. */
  get isUnclear(): boolean {
    return this.#select.inputValue() !== "";
  }

  /** Chooses from code, which raises no change. What isn't on offer is passed over. */
  select(ids: readonly (string | number)[]): void {
    clearMarks(this.field);
    this.#select.setTextboxValue("");
    this.#select.setValue(ids.map(String), true);
  }

  /** Offers what is on its way, unless what was asked for later came first. If it doesn't come, all stays as it is. */
  async offer(coming: Promise<readonly Choice[] | undefined>): Promise<void> {
    const isNews = this.#answers.poll();
    this.#isLoading = true;
    const options = await coming;
    this.#isLoading = false;
    if (options && isNews()) this.setOptions(options);
  }

  /** Somebody may be choosing by now: what is typed and what Enter would take stay as they are. */
  setOptions(options: readonly Choice[]): void {
    const { value } = this;
    const select = this.#select;
    const { isOpen, activeOption } = select;
    const typed = select.control_input.value;
    select.clear(true);
    select.clearOptions(() => false);
    select.addOptions([...options]);
    this.select(value);
    select.setTextboxValue(typed);
    select.refreshOptions(isOpen);
    const marked = select.getOption(activeOption?.dataset.value ?? null);
    if (isOpen && marked) select.setActiveOption(marked);
  }

  /** Chooses what was typed whole, as the field is left. Gives back a text that isn't exactly one of the choices. */
  #takeTyped(): string {
    const typed = this.#select.inputValue();
    const [choice, ...others] = named(Object.values(this.#select.options) as Choice[], typed);
    if (!choice || others.length) return typed;
    this.#select.addItem(String(choice.id));
    return "";
  }

  get isEnabled(): boolean {
    return !this.#select.isDisabled;
  }

  set isEnabled(isEnabled: boolean) {
    if (isEnabled) this.#select.enable();
    else this.#select.disable();
  }
}

/** Keeps the choice that means all exclusive. */
export function SelectizeDefaultVal(picker: Picker, callback?: (isDone: true) => void): void {
  const { value, all } = picker;
  if (all !== undefined) {
    const allowed = withoutRivals(value, all);
    if (allowed !== value) picker.select(allowed);
  }
  callback?.(true);
}

function draw(className: string, text: string, { picture, colour }: Partial<Choice> = {}): HTMLElement {
  const element = document.createElement("div");
  element.className = className;
  if (picture !== undefined) element.append(avatar(picture));
  if (colour) {
    const square = document.createElement("span");
    square.className = "picker-colour";
    square.style.background = colour;
    element.append(square);
  }
  const label = document.createElement("span");
  label.textContent = text;
  element.append(label);
  return element;
}

function avatar(address: string | null): HTMLImageElement {
  const image = new Image();
  image.className = "person-photo";
  image.alt = "";
  showPhoto(image, address);
  return image;
}
