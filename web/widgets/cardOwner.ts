import type { Person } from "../../src/routes/mangment/workersController.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { getList } from "../runtime/requests.ts";
import { trunc } from "../runtime/text.ts";
import { distinctNames } from "./choices.ts";
import { type Choice, Picker } from "./picker.ts";
import { REMOVED } from "./states.ts";

const NOBODY = "0";
const NAME_LENGTH = 60;

/** Who has a card: whoever had it when it was loaded, until the user chooses another one. */
export class CardOwner {
  employeeId: string | number = NOBODY;
  readonly #picker: Picker;
  readonly #first: Promise<void>;
  #listed = new Set<number>();

  constructor(field: HTMLSelectElement) {
    this.#picker = new Picker(field, {
      options: [nobody()],
      all: NOBODY,
      isSingle: true,
      onChange: ([chosen = NOBODY]) => {
        this.employeeId = chosen;
      },
    });
    this.#first = this.#load();
  }

  /** Whether the field shows a text that is nobody's name. */
  get isUnclear(): boolean {
    return this.#picker.isUnclear;
  }

  /** Somebody who has come after the start of the page isn't in the list yet. Nor is anybody whose list was lost. */
  async offer(employeeId?: number | null): Promise<void> {
    await this.#first;
    if (!this.#listed.size || (employeeId && !this.#listed.has(employeeId))) await this.#load();
  }

  show(employeeId: number | null | undefined): void {
    this.employeeId = employeeId || NOBODY;
    this.#picker.select([this.employeeId]);
  }

  async #load(): Promise<void> {
    await this.#picker.offer(this.#people());
    // Whoever is chosen may only now be on offer.
    if (this.#picker.value[0] !== String(this.employeeId)) this.#picker.select([this.employeeId]);
  }

  async #people(): Promise<Choice[] | undefined> {
    const all = await getList<Person>("employees/all/short");
    if (!all) return undefined;
    const people = all.filter(({ state }) => state !== REMOVED);
    this.#listed = new Set(people.map(({ id }) => id));
    const nameOf = distinctNames(people);
    const options = people.map((person) => {
      const fullText = nameOf(person);
      return { id: person.id, text: trunc(fullText, NAME_LENGTH), fullText };
    });
    return [nobody(), ...options];
  }
}

const nobody = () => ({ id: NOBODY, text: LANG_FILE.identifierModal.not });
