import type { Person } from "../../src/routes/mangment/workersController.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { getList } from "../runtime/requests.ts";
import { personChoices } from "./choices.ts";
import { type Choice, Picker } from "./picker.ts";
import { REMOVED } from "./states.ts";

const NOBODY = "0";
const NAME_LENGTH = 60;

/** Who has a card: whoever had it when it was loaded, until the user chooses another one. */
export class CardOwner {
  employeeId: string | number = NOBODY;
  readonly #picker: Picker;
  #coming: Promise<void>;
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
    this.#coming = this.#load();
  }

  get arrival(): Promise<void> | undefined {
    return this.#picker.arrival;
  }

  /** Somebody who has come after the start of the page isn't in the list yet. Nor is anybody whose list was lost. */
  offer(employeeId?: number | null): Promise<void> {
    this.#coming = this.#coming.then(async () => {
      if (!this.#listed.size || (employeeId && !this.#listed.has(employeeId))) await this.#load();
    });
    return this.#coming;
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
    const options = personChoices(people, NAME_LENGTH);
    return [nobody(), ...options.map((choice) => ({ ...choice, picture: undefined }))];
  }
}

const nobody = () => ({ id: NOBODY, text: LANG_FILE.identifierModal.not });
