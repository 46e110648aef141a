/*
 * Moves a person's own data between the stored record and the fields of the editor. show fills the
 * fields, and read checks them and returns the values under the names they are sent by. Birthday
 * and sex go past the form's fill: one through the date picker, the other through the choice with
 * the matching value. The guest box decides whether a position is required, in the check as well
 * as in the label.
 */
import type { StoredPerson } from "../../../../src/routes/mangment/workersController.ts";
import { find } from "../../../runtime/dom.ts";
import { clearMarks, Form } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { anyText, filled, optional, ticked } from "../../../runtime/readers.ts";
import { SYSTEM_SETTINGS } from "../../../runtime/settings.ts";
import { MILLISECONDS_IN_DAY } from "../../../runtime/time.ts";
import { DateTimePicker } from "../../../widgets/datePicker.ts";
import { money, moneyText, startMoneyField } from "../../../widgets/money.ts";

/** From there it isn't far to any birthday. */
const USUAL_AGE_MS = 35 * 365 * MILLISECONDS_IN_DAY;

/** Who an employee is. */
export class PersonalInfo {
  /**
   * Has to be made before the form, which takes its birthday reader from it.
   */
  readonly #birthday: DateTimePicker;
  readonly #form;

  constructor(private readonly box: HTMLElement) {
    const field = (name: string) => find<HTMLInputElement>(`[name="${name}"]`, box);
    this.#birthday = new DateTimePicker(field("birthday"), {
      latest: Date.now,
      isDay: true,
      // Worked out at each call, as 35 × 365 = 12,775 days back. Leap days are left out, so it
      // lands some days after the exact date.
      opensAt: () => Date.now() - USUAL_AGE_MS,
    });
    startMoneyField(field("personal-rate"));
    // Only an explicit false removes it, and a missing setting doesn't. show and read both cope
    // when no choice is found.
    if (SYSTEM_SETTINGS?.display_employee_sex?.value === false) find(".j-display-employee-sex", box).remove();
    // The reader of the position looks at the guest box when the form is read, so it doesn't
    // matter which of the two was filled in first.
    this.#form = new Form(box, {
      "full-name": filled,
      "short-name": anyText,
      // A guest needs no job.
      position: (typed) => (field("guest").checked ? typed : filled(typed)),
      "personal-number": anyText,
      birthday: optional(this.#birthday.read),
      "personal-rate": optional(money),
      comment: anyText,
      description: anyText,
      guest: ticked,
    });
    field("guest").addEventListener("change", () => this.#requirePosition());
  }

  /** Shows somebody, or empty fields for a new person. */
  show(person: Partial<StoredPerson> = {}): void {
    const { personalRate, birthday, sex } = person;
    // A rate of 0 gives an empty field, just like a missing one.
    this.#form.fill({
      "full-name": person.fullName,
      "short-name": person.shortName,
      position: person.position,
      "personal-number": person.personalNumber,
      "personal-rate": personalRate ? moneyText(personalRate) : "",
      comment: person.comment,
      description: person.description,
      guest: person.isGuest,
    });
    // Set for a new person, too, or the birthday of the former one would stay.
    this.#birthday.time = birthday ?? undefined;
    // A missing sex is looked up as an empty value, and without such a choice nothing is changed.
    const choice = this.box.querySelector<HTMLInputElement>(`[name="sex"][value="${sex ?? ""}"]`);
    if (choice) choice.checked = true;
    // Reads the guest box, so it has to come after the filling.
    this.#requirePosition();
  }

  /** What is sent of it. Nothing when a field can't be taken. */
  read() {
    // When a field can't be taken, the failed reading itself is returned, and the editor stops
    // there. An empty birthday becomes null, but an empty rate an empty text.
    const typed = this.#form.read();
    return (
      typed && {
        fullName: typed["full-name"],
        shortName: typed["short-name"],
        personalNumber: typed["personal-number"],
        comment: typed.comment,
        description: typed.description,
        sex: this.box.querySelector<HTMLInputElement>('[name="sex"]:checked')?.value,
        isGuest: typed.guest,
        birthdayUnixTime: typed.birthday ?? null,
        position: typed.position,
        personalRate: typed["personal-rate"] ?? "",
      }
    );
  }

  /** The server has no message of its own for them. */
  suspectNamesake(): void {
    this.#form.refuse("full-name", LANG_FILE.employee.namesake);
  }

  #requirePosition(): void {
    // An earlier check may have marked the empty position. For a guest that mark no longer holds,
    // so it goes together with the required label.
    const isGuest = this.#form.field("guest").checked;
    find(".j-position-label", this.box).classList.toggle("required", !isGuest);
    if (isGuest) clearMarks(this.#form.field("position"));
  }
}
