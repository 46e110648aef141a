import { find } from "./dom.ts";
import { ShowMessage } from "./messages.ts";

export type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** Says in words why what was typed can't be taken. */
export class Refusal {
  constructor(readonly reason: string) {}
}

/** Makes of what was typed what is sent. */
export type Reader<T = unknown> = (typed: string, field: Field) => T | Refusal;

type Readers = Record<string, Reader>;

/** What the fields hold, by their names. One that is missing or disabled has no part in it, as in every form. */
type Values<R extends Readers> = { [Name in keyof R]?: Exclude<ReturnType<R[Name]>, Refusal> };

/** What a form hands on. */
export type Typed<F> = F extends Form<infer R> ? Values<R> : never;

/** Pickers judge by themselves what was typed into them, as they are left. */
const UNCLEAR_PICKER = ".ts-hidden-accessible[aria-invalid=true]:enabled";

/** The fields of a box, by their names, each with the reader that judges it. */
export class Form<R extends Readers> {
  constructor(
    private readonly box: HTMLElement,
    private readonly readers: R,
  ) {}

  field<F extends Field = HTMLInputElement>(name: keyof R & string): F {
    return find<F>(`[name="${name}"]`, this.box);
  }

  /** Shows a record, in place of whatever was typed before. What the record lacks is emptied. */
  fill(record: { [Name in keyof R]?: unknown } = {}): void {
    for (const name of Object.keys(this.readers)) {
      const field = this.field(name);
      const value = record[name];
      clearMarks(field);
      if (field.type === "checkbox") field.checked = Boolean(value);
      else field.value = String(value ?? "");
    }
  }

  /** Nothing when a field can't be taken. Each of these says why, and the first gets the focus. */
  read(): Values<R> | undefined {
    const taken = Object.entries(this.readers).flatMap(([name, read]) => {
      const field = this.box.querySelector<Field>(`[name="${name}"]`);
      return field?.matches(":enabled") ? [[field, read(field.value, field)] as const] : [];
    });
    for (const [field, value] of taken)
      if (value instanceof Refusal) markField(field, value.reason);
      else clearMarks(field);
    const refused =
      taken.find(([, value]) => value instanceof Refusal)?.[0] ??
      this.box.querySelector<HTMLElement>(UNCLEAR_PICKER);
    refused?.focus();
    return refused
      ? undefined
      : (Object.fromEntries(taken.map(([{ name }, value]) => [name, value])) as Values<R>);
  }

  /** Refuses a field for what shows only once all of them are known. */
  refuse(name: keyof R & string, reason: string): void {
    markField(this.field(name), reason);
    this.field(name).focus();
  }

  /** Enter and the button of the form hand on what it holds, unless a field can't be taken. */
  onSubmit(submit: (values: Values<R>, button: HTMLElement) => unknown): void {
    this.box.addEventListener("submit", (event) => {
      event.preventDefault();
      const values = this.read();
      if (values && event.submitter) submit(values, event.submitter);
    });
  }
}

const FIELDS = ":is(input, select, textarea):not([type=hidden], :disabled, .ts-hidden-accessible)";

/** Where whoever opens a form starts to type. False when there is no such field, or not yet. */
export function focusFirstField(box: HTMLElement): boolean {
  const fields = Array.from(box.querySelectorAll<HTMLElement>(FIELDS));
  const first = fields.find((field) => field.checkVisibility() && !field.closest("[inert]"));
  first?.focus();
  return first !== undefined;
}

export function startForms(): void {
  // The pages send their forms themselves. The browser would write what was typed into the address, passwords too.
  document.addEventListener("submit", (event) => event.preventDefault());
  // Whoever corrects a field has read what was wrong with it.
  document.addEventListener("input", ({ target }) => clearMarks(target as Element));
}

/** Says that something is missing, if that is among what is wrong in a box. */
export function tellOfEmptyFields(box: HTMLElement): void {
  const marked = [...box.querySelectorAll<Field>("[aria-invalid=true]")];
  if (marked.some(({ value }) => !value.trim())) ShowMessage("error", "EMPTY_INPUT");
}

let problems = 0;

/** Shows beside a field why it can't be taken. */
export function markField(field: Element, reason: string): void {
  clearMarks(field);
  field.classList.add("state-invalid");
  const problem = document.createElement("small");
  problem.className = "field-problem";
  problem.id = `field-problem-${++problems}`;
  problem.textContent = reason;
  // It describes the field, and has no part in its name, even where a label holds both.
  problem.ariaHidden = "true";
  field.ariaInvalid = "true";
  field.setAttribute("aria-describedby", problem.id);
  shownPartOf(field).after(problem);
}

export function clearMarks(...fields: Element[]): void {
  for (const field of fields) {
    field.classList.remove("state-invalid");
    if (!field.ariaInvalid) continue;
    field.ariaInvalid = null;
    field.removeAttribute("aria-describedby");
    const problem = shownPartOf(field).nextElementSibling;
    if (problem?.matches(".field-problem")) problem.remove();
  }
}

/** A picker stands behind the field that it hides. */
function shownPartOf(field: Element): Element {
  const next = field.nextElementSibling;
  return next?.matches(".ts-wrapper") ? next : field;
}
