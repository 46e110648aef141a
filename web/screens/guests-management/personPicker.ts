import type { Person } from "../../../src/routes/mangment/workersController.ts";
import { getList } from "../../runtime/requests.ts";
import { personChoices } from "../../widgets/choices.ts";
import { type Choice, Picker } from "../../widgets/picker.ts";
import type { Holder } from "./terms.ts";

/** The lists of people, with the names under which one of them is sent. */
const kinds = { guestsActive: "idGuest", employeesActive: "idEmployee" };

const NOBODY = { id: 0, text: "-", picture: null };

/** Lets the user choose one person, or nobody. */
export class PersonPicker implements Holder {
  readonly #picker: Picker;

  constructor(
    field: HTMLSelectElement,
    private readonly kind: keyof typeof kinds,
    private readonly onChange: () => void,
  ) {
    this.#picker = new Picker(field, { options: [NOBODY], all: String(NOBODY.id), isSingle: true, onChange });
  }

  /** Whoever is typed is chosen once the field is left, with the click that sends the form. */
  get chosen(): object | undefined {
    const id = Number(this.#picker.value[0]);
    return id || this.#picker.isUnclear ? { [kinds[this.kind]]: id } : undefined;
  }

  get arrival(): Promise<void> | undefined {
    return this.#picker.arrival;
  }

  reset(): void {
    this.#picker.select([NOBODY.id]);
  }

  async load(): Promise<void> {
    await this.#picker.offer(this.#people());
    // Whoever was chosen may have left.
    this.onChange();
  }

  async #people(): Promise<Choice[] | undefined> {
    const people = await getList<Person>(`employees/${this.kind}/short/department/0`);
    return people && [NOBODY, ...personChoices(people)];
  }
}
