/*
 * Runs the view in which a person is added or changed, and joins its parts: personal data, photo,
 * cards, absences, department and access settings. The add button and the edit button of the table
 * both lead to #show, which hands the person to the parts and remembers the opening in #opened.
 * #save collects from the parts, sends one request and has the table reloaded. The view can be
 * left while a request is under way, so the opening is carried along and asked whether it still
 * lasts.
 */
import type { StoredPerson } from "../../../../src/routes/mangment/workersController.ts";
import { waitFor } from "../../../runtime/arrivals.ts";
import { whileBusy, whileSaving } from "../../../runtime/busy.ts";
import { runCommand } from "../../../runtime/command.ts";
import type { Opening } from "../../../runtime/dialogs.ts";
import { find, onClick } from "../../../runtime/dom.ts";
import { focusFirstField, tellOfEmptyFields } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { mayCall } from "../../../runtime/menu.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { getRecord } from "../../../runtime/requests.ts";
import { AccessSettings } from "../../../widgets/accessSettings.ts";
import { getEmMarine } from "../../../widgets/cardNumbers.ts";
import { offerReload } from "../../../widgets/outdatedRecord.ts";
import {
  deletePicture,
  dropPicture,
  initInputFileListeners,
  pictureOf,
  showAvatar,
} from "../../../widgets/picture.ts";
import type { PagedTable } from "../../../widgets/table.ts";
import { Absences } from "../absences/absences.ts";
import type { ShownPerson } from "../columns.ts";
import { view } from "../page.ts";
import { AvailableCards } from "./cards.ts";
import { DepartmentChoice } from "./departments.ts";
import { PersonalInfo } from "./info.ts";

/** A photo takes its time. Whoever gives up early finds the employee stored, and a namesake refused. */
const PHOTO_TIMEOUT_MS = 60_000;

/**
 * Looked up as the module loads, so the markup has to be on the page by then.
 */
const box = find(".j-management-worker");

/** Adds employees and guests, and changes them. */
export class EmployeeEditor {
  readonly #info = new PersonalInfo(find(".j-info-worker", box));
  readonly #photo = find(".j-avatar-row", box);
  readonly #deletePhotoButton = find(".j-employee-avatar-delete", box);
  readonly #cards = new AvailableCards(find(".j-free-card", box));
  readonly #absences = new Absences(find(".j-absence-time-list", box));
  readonly #access = new AccessSettings(find(".j-access-settings", box), "employee");
  /**
   * Runs when the user chooses, or when a load no longer finds the chosen department.
   * DepartmentChoice.show doesn't call it, which is why #show tells the access settings itself.
   */
  readonly #department = new DepartmentChoice(find(".j-departments-list", box), () =>
    this.#access.changeDepartment(this.#department.chosen !== undefined),
  );
  /** What is saved, and under which id unless it's new. */
  #opened?: { opening: Opening; person?: StoredPerson; opener: HTMLElement };

  constructor(private readonly people: PagedTable<ShownPerson>) {
    initInputFileListeners();
    find(".j-open-add-box").hidden = !mayCall("POST /worker");
    find(".j-save-info-worker").hidden = !mayCall("PUT /worker/:id");
    onClick(find(".j-open-add-box"), (button) => this.#show(view.open(button), button));
    onClick(find(".j-back-to-list"), view.close);
    onClick(find(".j-save-info-worker"), (button) => this.#save(button));
    // #opened is read at the click, so the address gets the id of whoever is open then. For a new
    // person, who has no id, #show hides this button.
    onClick(this.#deletePhotoButton, (button) =>
      deletePicture(this.#photo, `employee/avatar/delete/${this.#opened?.person?.id}`, button),
    );
    people.onClick("j-btn-edit", ({ id }, button) => this.#edit(id, button));
  }

  async #edit(id: number, button: HTMLElement): Promise<void> {
    const opening = view.open(button);
    const person = await whileBusy(button, () => getRecord<StoredPerson>(`worker/${id}`));
    // The answer may come after the user has left the view, or not at all. In both cases nothing
    // is shown.
    if (person && opening.isOpen()) this.#show(opening, button, person);
  }

  #show(opening: Opening, opener: HTMLElement, person?: StoredPerson): void {
    const { isOpen } = opening;
    const { adding, editing } = LANG_FILE.employee;
    this.#opened = { opening, opener, person };
    find(".j-editor-title").textContent = person ? editing : adding;
    this.#info.show(person);
    // The picture of the former person has to go first, since a new person gets none in its place.
    dropPicture(this.#photo);
    if (person) showAvatar(this.#photo, person.imgDist);
    this.#deletePhotoButton.hidden = !person || !mayCall("DELETE /employee/avatar/delete/:id");
    this.#cards.open(isOpen, person?.identifiers);
    this.#absences.open(isOpen, person);
    // Only the first stored department is taken. It must be set before the access settings are
    // opened, because hasDepartment is worked out from it.
    this.#department.show(person?.selectedDepartments[0]?.departmentsId ?? undefined);
    this.#access.open({
      isOpen,
      stored: person,
      hasDepartment: this.#department.chosen !== undefined,
      before: () => this.#department.load(),
    });
    view.show();
    focusFirstField(box);
  }

  async #save(button: HTMLElement): Promise<void> {
    if (!this.#opened) return;
    // Taken once, as #opened may belong to somebody else after one of the waits below.
    const { opening, opener, person } = this.#opened;
    const id = person?.id;
    // The access settings arrive after the view is shown, and reading them earlier would miss what
    // is stored.
    if (!(await waitFor(this.#access.arrival, button, opening))) return;
    const info = this.#info.read();
    if (!info) tellOfEmptyFields(box);
    // The access settings are read only once the personal data is in order. If either can't be
    // taken, the saving ends here.
    const personalSettings = info && this.#access.read();
    if (!personalSettings) return;
    const { chosen } = this.#department;
    // Put together before the next wait, so what is typed during it isn't sent. held lists the
    // cards the employee had at the opening, beside those ticked now, and is undefined for a new
    // person.
    const data = {
      personalSettings,
      selectedDepartments: chosen === undefined ? [] : [chosen],
      periodsLockMode: this.#absences.entered,
      identifiers: {
        exist: this.#cards.ticked.map((id) => ({ state: "exist", id })),
        new: [],
        held: id && this.#cards.heldBy(id),
      },
      ...info,
      updatedAt: person?.updatedAt,
    };
    // The photo and the cards are fetched side by side. Without cards the saving stops, while an
    // empty array of them goes on.
    const [avatar, cards] = await whileSaving(button, () =>
      Promise.all([pictureOf(this.#photo), this.#cards.loadTicked(id)]),
    );
    if (!cards) return;
    const isSaved = await runCommand({
      url: id ? `worker/${id}` : "worker",
      method: id ? "PUT" : "POST",
      data: { ...data, avatar },
      timeout: avatar && PHOTO_TIMEOUT_MS,
      button,
      opening,
      // A refusal changes nothing here once the view was left. Only a stored person can be loaded
      // again, and #edit then starts afresh with the button that opened the view.
      refused: (code) => {
        if (!opening.isOpen()) return;
        if (code === "EMPLOYEE_ADD_ERROR") this.#info.suspectNamesake();
        if (id) offerReload(code, () => this.#edit(id, opener));
      },
      refresh: () => this.people.reload(),
    });
    if (!isSaved) return;
    // The cards were loaded before the request, so one without an employeeId is new to this
    // person. One that is off but was already theirs isn't mentioned.
    const off = cards.filter(({ active, employeeId }) => !employeeId && !active);
    const about = off.map(({ number }) => getEmMarine(number)).join("; ");
    if (about) ShowMessage("success", "EMPLOYEE_IDENTIFIER_ADD_OFF", "ok", { about });
  }
}
