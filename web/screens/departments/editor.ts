/*
 * Adds and edits departments in a view with four steps. Opening it fills the form, the hours, the
 * members and the access settings; saving gathers all of them into one request and then reloads
 * the list. The opening that the view hands out is passed along, so that an answer that comes
 * after closing can be told from a wanted one. The record being edited is kept from opening to
 * saving, since its id decides between a new department and a change.
 */
import type { ListedDepartment } from "../../../src/routes/mangment/departmentsController.ts";
import { waitFor } from "../../runtime/arrivals.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import type { Opening } from "../../runtime/dialogs.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { Form, tellOfEmptyFields } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { anyText, filled, ticked } from "../../runtime/readers.ts";
import { getRecord } from "../../runtime/requests.ts";
import { AccessSettings } from "../../widgets/accessSettings.ts";
import { EditorView } from "../../widgets/editorView.ts";
import { offerReload } from "../../widgets/outdatedRecord.ts";
import type { RecordTree } from "../../widgets/recordTree.ts";
import { Steps } from "../../widgets/steps.ts";
import { offerParents, startParentList } from "../../widgets/treeLists.ts";
import type { Department } from "./list.ts";
import { Members } from "./members.ts";
import { ScheduleFields } from "./schedule.ts";

/** Each member who comes or goes takes the server a moment. */
const SAVE_TIMEOUT_MS = 150_000;

const box = find(".j-add-department-box");

/** The step of the working hours. */
const HOURS = 3;

/** Four steps: what the department is, who belongs to it, when they work and where they may pass. */
export class DepartmentEditor {
  readonly #view = new EditorView();
  readonly #details = new Form(box, {
    "parent-department": anyText,
    "department-name": filled,
    comment: anyText,
    "is-flexitime": ticked,
  });
  readonly #members = new Members(find(".j-department-employees", box));
  readonly #schedule = new ScheduleFields(find(".j-schedule", box));
  readonly #access = new AccessSettings(find(".j-department-time-zones", box), "department");
  readonly #steps: Steps;
  /** What is saved, and under which id unless it's new. */
  #opened?: { opening: Opening; department: Partial<ListedDepartment>; opener: HTMLElement };

  constructor(private readonly departments: RecordTree<Department>) {
    const { added } = LANG_FILE.departments;
    // Passes the outcome on unchanged and only adds the message, so a step can use it directly as
    // its condition.
    const orTell = (isDone: boolean) => {
      if (!isDone) tellOfEmptyFields(box);
      return isDone;
    };
    this.#steps = new Steps(find("form", box), {
      steps: [
        {
          title: added.departmentDetails,
          help: added.departmentDetailsInfo,
          isDone: () => orTell(this.#details.read() !== undefined),
        },
        { title: added.departmentEmployees },
        {
          title: added.departmentSchedule,
          help: added.departmentScheduleInfo,
          isDone: () => orTell(this.#areHoursDone()),
        },
        { title: added.departmentTimeZones, help: added.departmentTimeZonesInfo },
      ],
      onSave: (button) => this.#save(button),
    });
    // A parent of 0 puts the new department at the top, below no other.
    onClick(find(".j-add-department-btn"), (button) => this.#add(0, button));
    onClick(find(".j-back-to-list"), this.#view.close);
    departments.onClick("j-btn-add-child", ({ id }, button) => this.#add(id, button));
    departments.onClick("j-btn-edit", ({ id }, button) => this.#edit(id, button));
    startParentList(this.#parents);
    // Departments may come or go while the editor is open, so the parents are offered anew each
    // time. The id of the opened one goes along, undefined while it's new.
    departments.onNews = () => offerParents(this.#parents, departments.records, this.#opened?.department.id);
    this.#details.field("is-flexitime").addEventListener("change", () => this.#showHours());
  }

  get #parents(): HTMLSelectElement {
    return this.#details.field("parent-department");
  }

  #add(parentId: number, button: HTMLElement): void {
    // The view is opened first, because the members and the access settings need the opening to
    // tell whether they're still wanted.
    const opening = this.#view.open(button);
    this.#show({ parentId }, opening, button);
    // There is no department 0, so this loads the members for one that doesn't exist yet.
    void this.#members.load(0, opening.isOpen);
    this.#access.open(opening);
  }

  async #edit(id: number, button: HTMLElement): Promise<void> {
    const opening = this.#view.open(button);
    // Not waited for: the members are loaded alongside the record, which saves the time of one
    // request after the other.
    void this.#members.load(id, opening.isOpen);
    const department = await whileBusy(button, () => getRecord<ListedDepartment>(`department/${id}`));
    // Either the record didn't come or the editor was closed meanwhile. Filling the form now would
    // overwrite what has been opened since.
    if (!department || !opening.isOpen()) return;
    this.#show(department, opening, button);
    this.#access.open({ ...opening, stored: department });
  }

  #show(department: Partial<ListedDepartment>, opening: Opening, opener: HTMLElement): void {
    const { id, parentId, name, comment, isFlexitime, schedule } = department;
    const { edit, added } = LANG_FILE.departments;
    // Replaced at every opening, so #save works with the record that was shown last.
    this.#opened = { opening, department, opener };
    find(".j-editor-title", box).textContent = id ? edit.title : added.title;
    // The parents have to be on offer before the form is filled, as a select can't show a value it
    // has no option for.
    offerParents(this.#parents, this.departments.records, id);
    this.#details.fill({
      "parent-department": parentId ?? 0,
      "department-name": name,
      comment,
      "is-flexitime": isFlexitime,
    });
    // Reads the flexitime box, so it comes after the filling.
    this.#showHours();
    this.#schedule.show(schedule);
    this.#view.show();
    this.#steps.show(1);
  }

  #showHours(): void {
    find(".j-schedule", box).hidden = this.#details.field("is-flexitime").checked;
  }

  /** With flexitime there are none. */
  #areHoursDone(): boolean {
    // The box is asked first: with flexitime, unreadable hours that are left in the hidden fields
    // don't block the step.
    return this.#details.field("is-flexitime").checked || this.#schedule.isReadable();
  }

  async #save(button: HTMLElement): Promise<void> {
    if (!this.#opened) return;
    // Taken before the wait, so that this save keeps its own record even if another department is
    // opened meanwhile.
    const { opening, opener, department } = this.#opened;
    const { id, updatedAt } = department;
    // The access settings may still be loading. Without them the request would lack its
    // personalSettings, so nothing is saved until they have arrived.
    if (!(await waitFor(this.#access.arrival, button, opening))) return;
    // Checked here once more, as saving mustn't rely on the third step having been passed. The
    // user is taken back to it.
    if (!this.#areHoursDone()) return this.#steps.show(HOURS);
    const details = this.#details.read();
    const personalSettings = this.#access.read();
    // Without a readable form and readable settings no request is sent at all.
    if (!details || !personalSettings) return;
    void runCommand({
      url: id ? `department/${id}` : "department",
      method: id ? "PUT" : "POST",
      data: {
        name: details["department-name"],
        comment: details.comment,
        parentId: details["parent-department"],
        isFlexitime: details["is-flexitime"],
        ...this.#schedule.read(),
        ...this.#members.changes,
        personalSettings,
        updatedAt,
      },
      timeout: SAVE_TIMEOUT_MS,
      button,
      opening,
      // Offered just for a saved department whose editor is still open. Loading it again goes
      // through #edit, which brings the current updatedAt for the next try.
      refused: (code) => id && opening.isOpen() && offerReload(code, () => this.#edit(id, opener)),
      refresh: () => this.departments.reload(),
    });
  }
}
