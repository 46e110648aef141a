import "tom-select/dist/css/tom-select.css";
import "./picker.css";
import TomSelect from "tom-select/popular";
import { clearMarks, markField } from "../runtime/forms.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { LatestAnswer } from "../runtime/latest.ts";
import "./person.css";
import { showPhoto } from "./photos.ts";
import { closeness, isNamed, type Named, withoutRivals } from "./pickerRules.ts";

/** Whoever looks for one of thousands types; nobody scrolls that far. */
const MOST_SHOWN = 50;

/** More than the library ever gives a match. */
const CLOSER = 10;

export interface Choice extends Named {
  id: number | string;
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
  #coming?: Promise<void>;

  constructor(
    private readonly field: HTMLSelectElement | HTMLInputElement,
    { options, all, isSingle = false, onChange }: PickerSettings,
  ) {
    this.all = all;
    let typed = "";
    const select = new TomSelect(field, {
      plugins: isSingle ? [] : ["remove_button"],
      options: [...options],
      items: all === undefined ? [] : [all],
      valueField: "id",
      labelField: "text",
      searchField: ["text", "fullText"],
      score(this: TomSelect, typed: string) {
        const scoreOf = this.getScoreFunction(typed);
        return (choice: Choice) => {
          const score = scoreOf(choice);
          return score && score + CLOSER * closeness(choice, typed);
        };
      },
      maxItems: isSingle ? 1 : null,
      maxOptions: MOST_SHOWN,
      clearAfterSelect: true,
      // By a blank in an empty field the styles see that nothing has been typed.
      placeholder: " ",
      hidePlaceholder: false,
      // Otherwise Enter would choose out of the list before the last key.
      refreshThrottle: 0,
      // It would part a pasted text at its commas, and take numbers in it for ids.
      splitOn: /(?!)/,
      render: {
        option: (choice: Choice) => draw("option", choice.text, choice),
        item: (choice: Choice) => draw("item", choice.chosenText ?? choice.text, choice),
        no_results: () => {
          const { sLoadingRecords, sZeroRecords } = LANG_FILE.dataTablesLanguage;
          return draw("no-results", this.#coming ? sLoadingRecords : sZeroRecords);
        },
      },
      onDropdownOpen: () => this.#suggest(),
      onDropdownClose: () => clearMarks(field),
      onType: () => clearMarks(field),
      onBlur: () => this.#settle(typed),
      onChange: () => {
        SelectizeDefaultVal(this);
        onChange?.(this.value);
        // The library has marked the next one, and a second Enter would take it.
        this.#suggest();
      },
    });
    this.#select = select;
    // The library would close the list at a second click, and mark what is chosen: what is typed next would be lost.
    select.hook("instead", "onClick", () => {});
    select.hook("instead", "onItemSelect", () => false);
    select.control.addEventListener("click", () => {
      select.clearActiveItems();
      select.focus();
    });
    // The library tells itself a moment later that it has the focus, and loses the keys that are quicker.
    select.hook("instead", "focus", () => {
      const { isFocused, isOpen } = select;
      select.control_input.focus();
      if (isFocused && !isOpen) select.onFocus();
    });
    // The library empties the field before it tells that it was left.
    select.hook("before", "onBlur", () => {
      typed = select.inputValue();
    });
    // The library draws a list again now and then. What the arrows have reached stays.
    let isMarked = false;
    select.hook("before", "refreshOptions", () => {
      isMarked = select.isOpen && select.activeOption !== null && select.inputValue() === select.lastQuery;
    });
    select.hook("after", "refreshOptions", () => {
      if ((select.currentResults?.items.length ?? 0) > MOST_SHOWN)
        select.dropdown_content.append(draw("no-results", LANG_FILE.field.more));
      if (!isMarked) this.#suggest();
    });
    // Enter takes nobody because the pointer lies on the list.
    select.hook("instead", "onOptionHover", () => {});
    // Where there is nothing to take, Enter closes the list, and the next one sends the form.
    select.hook("before", "onKeyDown", (event: KeyboardEvent) => {
      if (event.key !== "Enter" || !select.isOpen || select.activeOption || select.inputValue()) return;
      event.preventDefault();
      select.close();
    });
    select.hook("after", "onKeyDown", ({ key }: KeyboardEvent) => {
      if (key === "ArrowDown" && !select.activeOption) select.setActiveOption(this.#next);
    });
    // The field that stands in front of it has its name, and gets its focus.
    field.ariaHidden = "true";
    field.addEventListener("focus", () => select.focus());
    // Sorts thousands of options now, and not when the picker is opened.
    select.refreshOptions(false);
  }

  get value(): string[] {
    return [this.#select.getValue()].flat().filter(Boolean);
  }

  /** Whether something was typed that isn't chosen, or not yet. */
  get isUnclear(): boolean {
    return this.#select.inputValue() !== "";
  }

  /** The list that is on its way, while whoever was typed may still be on it. */
  get arrival(): Promise<void> | undefined {
    return this.isUnclear ? this.#coming : undefined;
  }

  /** Chooses from code, which raises no change. What isn't on offer is passed over. */
  select(ids: readonly (string | number)[]): void {
    clearMarks(this.field);
    this.#select.setTextboxValue("");
    this.#select.setValue(ids.map(String), true);
  }

  /** Offers what is on its way, unless what was asked for later came first. If it doesn't come, all stays as it is. */
  offer(options: Promise<readonly Choice[] | undefined>): Promise<void> {
    const isNews = this.#answers.poll();
    const coming = options.then((options) => {
      if (this.#coming === coming) this.#coming = undefined;
      if (options && isNews()) this.setOptions(options);
    });
    this.#coming = coming;
    return coming;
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
    else this.#suggest();
    // Somebody was quicker than the list.
    if (!select.isFocused) this.#settle(typed.trim());
  }

  /**
   * Enter takes the first of those that are offered for a text. Of several with the very name that was typed, only the user
   * can choose one. Without a text it leaves the choice as it is.
   */
  #suggest(): void {
    const typed = this.#select.inputValue();
    const offered = this.#offered;
    if (!typed) {
      const chosen = offered.find(({ dataset }) => dataset.value === this.value[0]);
      this.#select.setActiveOption(chosen ?? null);
      return;
    }
    // Whole names come first.
    const [first = null, second] = offered;
    const next = this.#select.options[second?.dataset.value ?? ""] as Choice | undefined;
    this.#select.setActiveOption(next && isNamed(next, typed) ? null : first);
  }

  /** Where the arrows begin: behind the last choice, or with the first of those that are offered for a text. */
  get #next(): HTMLElement | null {
    const { options } = this.#select;
    const offered = this.#offered;
    const last = this.isUnclear ? undefined : options[this.value.at(-1) ?? ""];
    const next = offered.find(({ dataset }) => options[dataset.value ?? ""]?.$order > last?.$order);
    return next ?? offered[0] ?? null;
  }

  get #offered(): HTMLElement[] {
    return [...this.#select.dropdown_content.querySelectorAll<HTMLElement>("[data-selectable]")];
  }

  /** Chooses the one whose name was typed. Any other text stays, and says so: somebody was meant by it. */
  #settle(typed: string): void {
    if (!typed) return;
    const choices = Object.values(this.#select.options) as Choice[];
    const [choice, ...others] = choices.filter((choice) => isNamed(choice, typed));
    if (choice && !others.length) {
      this.#select.setTextboxValue("");
      this.#select.addItem(String(choice.id));
    } else {
      this.#select.setTextboxValue(typed);
      markField(this.field, LANG_FILE.field.notListed);
    }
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
