/*
 * Carries out what a logged-in user does with people: reading, adding, changing, removing and
 * restoring them, lending them cards and listing them. Changes that take several steps run inside
 * one save of the connection, where unwrap ends the work at the first failed step, and the status
 * that comes out is turned into an answer with a key and details. Pictures lie outside the
 * database, so they are stored or replaced around that save. Adding and updating share their last
 * step, which needs the person and the access rules to be stored already.
 */
import type { Opened } from "../models/database/outdated.ts";
import { RowState } from "../models/database/removal.ts";
import type { PageQuery } from "../models/database/table.ts";
import type { EmployeeRow } from "../models/employee.ts";
import type { AccessSettings } from "../models/parameters.ts";
import type { Models } from "../models/registry.ts";
import type { UploadedPicture } from "../utils/fileSystem.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../utils/response.ts";
import {
  EmployeeLockModeClass,
  type LockPeriodInput,
  type ShownLockPeriod,
} from "./employeeLockModeClass.ts";
import {
  attachIdentifiersToWorker,
  connectWorkerToDepartment,
  EMPLOYEES_CLASS,
  type HeldCards,
} from "./employees/belongings.ts";
import { createUpdateGuest, findEmployee, type Guest } from "./employees/holder.ts";
import { addWithAccess, changeRecord, replaceAccess } from "./employees/record.ts";
import { pickerViews, tableRow, tableViews } from "./employees/table.ts";
import { __ResponseAction } from "./global.ts";
import { GuestCards, type LendingTerms } from "./guestCards.ts";
import { ModuleLog } from "./moduleLog.ts";
import { answerTo, labelled, type Outcome } from "./outcome.ts";
import { Pictures } from "./pictures.ts";
import type { Core } from "./registry.ts";

export { connectWorkerToDepartment } from "./employees/belongings.ts";

type OwnFields = "shortName" | "personalNumber" | "position" | "comment" | "description" | "sex" | "isGuest";

/** What the editor of people sends. Of what is missing, somebody who is known keeps what is stored. */
interface SentEmployee extends Partial<Pick<EmployeeRow, OwnFields>> {
  fullName?: string;
  birthdayUnixTime?: number | null;
  personalRate: number;
  avatar?: UploadedPicture | null;
  personalSettings: AccessSettings;
  /**
   * Missing leaves the departments alone. An empty list still counts as sent and is passed on.
   */
  selectedDepartments?: number[];
  identifiers?: HeldCards;
}

interface NewEmployee extends SentEmployee {
  fullName: string;
  periodsLockMode?: LockPeriodInput[];
}

export interface LockSummary {
  /** There is one at most. */
  periodsLockMode: ShownLockPeriod[];
  /**
   * Counted by a query of its own, so it can be greater than the length of the list above.
   */
  periodsLockModeQty: number;
}

const photos = new Pictures("employees-avatar");

/** Cards are taken back by the system. Who has removed their holder stands in the journal. */
const system = new ModuleLog(EMPLOYEES_CLASS);

/** Keeps the people of the site, for whoever is logged in. */
export class EmployeesClass {
  private readonly login: string;
  private readonly lockPeriods: EmployeeLockModeClass;
  private readonly guestCards: GuestCards;

  constructor(
    private readonly models: Models,
    user?: { login: string },
  ) {
    // The name under which journal entries and handed over cards are recorded. Without a user a
    // fixed text takes its place.
    this.login = user?.login ?? "unknown user";
    this.lockPeriods = new EmployeeLockModeClass(models);
    this.guestCards = new GuestCards(models, this.login);
  }

  async getEmployee(id: number): Promise<Outcome> {
    const employee = await this.models.Employee.readData(id);
    if (isOk(employee)) {
      // The summary is spread after the record, so its two fields win if the record has fields of
      // the same name.
      const locks = unwrap(await this.getReasonLockEmployee(id));
      return { key: "EMPLOYEES_GET_OK", data: { ...employee.data, ...locks } };
    }
    return answerTo(employee, {
      ERROR: ["EMPLOYEE_GET_ERROR", about(id, employee)],
      ERROR_NOT_FOUND: ["EMPLOYEE_GET_ERROR_NOT_FOUND", about(id)],
    });
  }

  /** The absence that holds or comes next, and how many there are. */
  getReasonLockEmployee(id: number): Promise<BasicResponse<LockSummary>> {
    return attempt(async () => {
      const nearest = await this.lockPeriods.getNearestPeriod(id);
      // Having no absence is normal and gives an empty list. Any other failure still ends the
      // summary.
      const periodsLockMode = nearest.status === "ERROR_NOT_FOUND" ? [] : unwrap(nearest);
      const { qty } = unwrap(await this.lockPeriods.getQtyLockModesByEmployee(id));
      return ok("Get lock periods done successfully", { periodsLockMode, periodsLockModeQty: qty });
    });
  }

  async addEmployee({ avatar, ...sent }: NewEmployee): Promise<Outcome> {
    // The picture is stored first because the new record needs its link. From here on each failed
    // result has to delete it again.
    const employee = { ...sent, state: RowState.ON, imgDist: await photos.store(avatar) };
    const added = await this.models.connection.save(async () => {
      // The id exists only after this step, and the absences, departments and cards below all
      // refer to it.
      const person = unwrap(await addWithAccess(this.models, employee));
      this.note("EMPLOYEE_ADD_OK", employee, person.id);
      // Of three periods, a second one that fails with ERROR_INVALID_DATA is passed over and the
      // third is still entered. With UNEXPTED_ERROR the callback returns at once: the third is not
      // tried, and no departments or cards are given.
      for (const period of sent.periodsLockMode ?? []) {
        const entered = await this.lockPeriods.addPeriod({ ...period, employeeId: person.id });
        // An absence that can't be entered is told, and the next one follows.
        if (entered.status === "UNEXPTED_ERROR") return entered as BasicResponse<never>;
      }
      await this.equip(person.id, sent);
      return ok("Add employee done successfully", person);
    });
    if (!isOk(added)) {
      // The person was not added, so no record will use the picture that was stored above.
      await photos.delete(employee.imgDist);
      const isInvalid = added.status === "ERROR_INVALID_DATA";
      const details = labelled({ "Employee full name": sent.fullName, MESSAGE: added.message });
      return { key: isInvalid ? "EMPLOYEE_ADD_ERROR_INVALID_DATA" : "EMPLOYEE_ADD_ERROR", details };
    }
    return { key: "EMPLOYEE_ADD_OK", details: labelled({ "Employee full name": added.data.fullName }) };
  }

  /**
   * The picture and the time stamp are split off, so that neither is among the fields written to
   * the record. The stamp goes to changeRecord separately, and an outdated one is answered with
   * RECORD_UPDATE_ERROR_OUTDATED.
   */
  async updateEmployee({ avatar, updatedAt, ...sent }: SentEmployee & Opened, id: number): Promise<Outcome> {
    // This is the same object under a wider type, not a copy. The link that is set below therefore
    // also appears in the journal entry at the end.
    const employee: typeof sent & { imgDist?: string } = sent;
    const updated = await photos.replace(id, avatar, (link) => {
      // Without a new picture there is no link; the field is then undefined and counts as missing.
      employee.imgDist = link;
      return this.models.connection.save(async () => {
        const former = unwrap(await changeRecord(this.models, employee, id, { updatedAt }));
        if (link) this.note("EMPLOYEE_AVATAR_UPDATE_OK", { imgDist: link }, id);
        // The rules have to be replaced before equip runs, because equip ends by announcing them
        // to the doors.
        unwrap(await replaceAccess(this.models, id, sent.personalSettings));
        await this.equip(id, sent);
        return ok("Update employee done successfully", former);
      });
    });
    // The editor may leave the name out. The name from the former record then stands in the
    // answer, which is possible only after a success.
    const fullName = sent.fullName ?? (isOk(updated) && updated.data.fullName);
    const outcome = answerTo(updated, {
      OK: ["EMPLOYEE_UPDATE_OK", labelled({ "Employee full name": fullName })],
      ERROR: ["EMPLOYEE_UPDATE_ERROR", about(id, updated)],
      ERROR_ACCESS_DENIED: ["EMPLOYEE_UPDATE_ERROR_THIS_EMPLOYEE_DELETE", about(id)],
      ERROR_INVALID_DATA: ["EMPLOYEE_UPDATE_ERROR_INVALID_DATA", about(id, updated)],
      ERROR_NOT_FOUND: ["EMPLOYEE_UPDATE_ERROR_NOT_FOUND", about(id)],
      RECORD_UPDATE_ERROR_OUTDATED: ["RECORD_UPDATE_ERROR_OUTDATED", about(id)],
      UNEXPTED_ERROR: ["UNEXPTED_ERROR", labelled({ MESSAGE: updated.message })],
    });
    // Failures are journalled too, under their own key. Only an unknown id is left out, as there
    // is nobody to whom the entry could belong.
    if (updated.status !== "ERROR_NOT_FOUND") this.note(outcome.key, employee, id);
    return outcome;
  }

  /** Departments, rules and history stay. The cards are free. */
  async deleteEmployee(id: number): Promise<Outcome> {
    const { Employee, Identifier, connection } = this.models;
    const removed = await connection.save(async () => {
      unwrap(await Employee.delete(id));
      // The ids have to be read before the cards are released, since afterwards no card would be
      // found by this holder. If person 3 holds cards 7 and 9, the result is [7, 9], and the loop
      // below writes one entry for each.
      const cards = await Identifier.table.ids({ where: { employeeId: id } });
      unwrap(await Identifier.deleteWorker(id));
      return ok("Employee is removed", cards);
    });
    if (!isOk(removed)) return { key: "EMPLOYEE_DELETE_ERROR", details: about(id, removed) };
    const released = "IDENTIFIERS_REMOVE_TO_WORKER_OK";
    // The journal is written only after the save has succeeded, so a failed removal leaves no
    // entries about released cards.
    system.journal("DELETE_EMPLOYEE", released, about(id));
    __ResponseAction.employeeLog(released, { employeeId: id }, system.user, id);
    for (const card of removed.data) {
      const note = { id: card, employeeId: id };
      __ResponseAction.identifierLog("IDENTIFIER_DELETE_EMPLOYEE_OK", note, card, system.user, id);
    }
    return { key: "EMPLOYEE_DELETE_OK", details: about(id) };
  }

  /** The doors don't know the cards that were given to somebody who was removed: a file can bring both. */
  async restoreEmployee(id: number, comment: string): Promise<Outcome> {
    const { Employee, Parameter, connection } = this.models;
    const restored = await connection.save(async () => {
      const result = await Employee.restore(id);
      // The rules are announced only for somebody who was really restored. A failed restore is
      // returned as it is, so that its message reaches the answer.
      if (isOk(result)) unwrap(await Parameter.eventUpdate({ employeeId: id }));
      return result;
    });
    const outcome = answerTo(
      restored,
      { OK: ["EMPLOYEE_RESTORE_OK", labelled({ "EMPLOYEE ID": id, COMMENT: comment })] },
      ["EMPLOYEE_RESTORE_ERROR", labelled({ MESSAGE: restored.message })],
    );
    // Written for a failed attempt as well; the key tells which it was.
    this.note(outcome.key, { id, comment }, id);
    return outcome;
  }

  async deleteAvatar(id: number): Promise<Outcome> {
    const cleared = await photos.remove(id, () => this.models.Employee.deleteAvatar(id));
    return answerTo(
      cleared,
      {
        OK: ["EMPLOYEE_UPDATE_OK", about(id)],
        ERROR_NOT_FOUND: ["EMPLOYEE_UPDATE_ERROR_NOT_FOUND", about(id)],
      },
      ["EMPLOYEE_UPDATE_ERROR", about(id, cleared)],
    );
  }

  /* Guest cards. */

  addGuest(identifier: number, terms: LendingTerms, guest: Guest): Promise<Outcome> {
    // The guest is handed over as a function, so lend decides whether and when the record is
    // created or updated.
    return this.guestCards.lend(identifier, terms, () => createUpdateGuest(this.models, guest, this.login));
  }

  getIdentifierToEmployee(identifier: number, terms: LendingTerms, idEmployee: number): Promise<Outcome> {
    // Works like lending to a guest, except that the holder must be found by id and is not
    // created.
    return this.guestCards.lend(identifier, terms, () => findEmployee(this.models, idEmployee));
  }

  /* Lists. */

  /** A page of the table of people. Where they are comes from memory. */
  getEmployees(page: PageQuery, view: string, { AccessGateWay, WorkersMangement }: Core) {
    return attempt(async () => {
      // The last accesses are held by the gateway, so without it the query isn't even started.
      if (!AccessGateWay) return failure("ERROR_NOT_READY", "Access gateway not ready.");
      const query = { ...page, whereLike: page.whereLike ?? "", where: tableViews.get(view) };
      const pulled = unwrap(await this.models.Employee.pull(query));
      // Without the zones the table still loads; the rows just show no zone name or color.
      const zones = WorkersMangement?.entitiesMap ?? new Map();
      return ok("Get employees done successfully", {
        recordsTotal: pulled.qtyEmployeesInDB,
        recordsFiltered: pulled.qtyEmployeesFilteredInDB,
        data: pulled.employeesList.map((person) =>
          tableRow(person, AccessGateWay.userMap.get(person.id), zones),
        ),
      });
    });
  }

  /** Pickers offer everybody who isn't removed, or the guests among them. */
  getEmployeesShortInfo(view: string) {
    // Only the name "guests" sets a filter. Any other view, "employees" included, gets guests as
    // well.
    return this.models.Employee.readShortData(null, view === "guests" ? { where: { isGuest: true } } : null);
  }

  getEmployeesShortInfoToDepartment(view: string, idDepartment: number, includeSubDepartments: boolean) {
    // An unknown view gives undefined here, so people of both kinds and of any state match.
    const where = pickerViews.get(view);
    return this.models.Employee.readShortDataToDepartment({ where }, idDepartment, includeSubDepartments);
  }

  /**
   * The search text is taken out of the query, so movements are paged but not searched.
   */
  getEmployeeMovements(id: number, { whereLike, ...page }: PageQuery) {
    return this.models.AccessGateWayEvent.events(page, true, id);
  }

  gatEmployeeHistory(id: number, page: PageQuery) {
    return this.models.EmployeeLog.read(id, page);
  }

  /**
   * Binds the entry to the logged-in user. The release of cards on removal goes past this method,
   * because it is recorded under the system.
   */
  private note(key: string, data: unknown, id: number): void {
    __ResponseAction.employeeLog(key, data, this.login, id);
  }

  /**
   * Gives somebody whose rules stand the departments and cards that were sent. The doors hear of each card that is handed
   * over, and of the rules.
   */
  private async equip(id: number, { selectedDepartments, identifiers }: SentEmployee): Promise<void> {
    if (selectedDepartments)
      await connectWorkerToDepartment(this.models, id, selectedDepartments, this.login);
    if (identifiers) await attachIdentifiersToWorker(this.models, id, identifiers, this.login);
    // Runs even when neither departments nor cards were sent, since both callers have just written
    // the rules. It comes last, so that the doors hear of them after the cards are handed over.
    unwrap(await this.models.Parameter.eventUpdate({ employeeId: id }));
  }
}

/**
 * The message is added only when a failed response is given: about(7) holds the id alone.
 */
function about(id: number, failed?: BasicResponse): string {
  return labelled({ "Employee ID": id, ...(failed && { MESSAGE: failed.message }) });
}
