/*
 * Reads and changes departments together with what hangs on them: hours, access rules, members and
 * their place in the tree. Every public method runs inside `logged`, and those that write go
 * through `save`, which puts their steps into one transaction. Inside, `unwrap` turns the refusal
 * of a model into a throw, so a later step never runs on the failure of an earlier one. Readers
 * pass "not found" back as a result or as an empty list, and shape the rows for the editor.
 */
import { isOutdated, type Opened, outdated } from "../models/database/outdated.ts";
import type { DepartmentRow, ListedDepartment } from "../models/departments.ts";
import type { PickerRecord } from "../models/employee.ts";
import type { DepartmentAccess } from "../models/parameters.ts";
import type { Models } from "../models/registry.ts";
import type { ScheduleRow, WorkingHours } from "../models/schedules.ts";
import { type ByParent, byParent } from "../utils/byParent.ts";
import {
  attempt,
  type BasicResponse,
  BasicResponseFromError,
  failure,
  isOk,
  ok,
  unwrap,
} from "../utils/response.ts";
import { log } from "./department/log.ts";
import { editMembers, type MemberChanges } from "./department/members.ts";

/** What the department editor sends. An edit leaves whatever is missing as it is. */
export interface DepartmentForm extends Partial<WorkingHours>, MemberChanges, Opened {
  name?: string;
  comment?: string | null;
  /** 0 at the top of the tree. */
  parentId?: number;
  isFlexitime?: boolean;
  /**
   * If this is given, it replaces all rules of the department at once.
   */
  personalSettings?: DepartmentAccess;
}

/** A page of the lists from which the editor's members are picked. An empty text finds everybody. */
interface PickerPage {
  whereLike: string;
  limit?: number;
  offset?: number;
}

/**
 * The schedule is absent, not null, where a department has no hours.
 */
type DepartmentOfTree = Omit<ListedDepartment, "schedule"> & {
  schedule?: ScheduleRow & { isNightShift: boolean };
};

/**
 * Departments are grouped under the id of their parent, and those at the top under 0.
 */
export type DepartmentTree = ByParent<DepartmentOfTree>;

const ACTIVE_STATE = 1;

/**
 * The departments with their working hours, rules and members. What a caller has to expect is returned; every other
 * failure is thrown, as a result.
 */
export class DepartmentClass {
  constructor(
    private readonly models: Models,
    private readonly login: string,
  ) {}

  /** The ids of the department's members, and of those who belong to none. */
  getEmployeesIds(departmentId: number) {
    return logged("CREATE_EMPLOYEE_LIST", async () => {
      const { Employee } = this.models;
      // Nobody found is an empty list for the editor. Any other refusal is thrown.
      const listed = (read: BasicResponse<number[]>) =>
        read.status === "ERROR_NOT_FOUND" ? [] : unwrap(read);
      const members = await Employee.readEmployeesIds({ depId: departmentId, state: ACTIVE_STATE });
      const free = await Employee.readEmployeesIds({ state: ACTIVE_STATE });
      // In spite of its name, `allEmpIds` holds only the active people who belong to no
      // department: that read is made without a `depId`.
      const ids = { departmentEmpIds: listed(members), allEmpIds: listed(free) };
      return ok("Pull employees done successfully", ids);
    });
  }

  /** A page of the department's members or of everybody else. */
  pullDepAssigneeUnassigneeEmployees({
    id: depId,
    ...page
  }: PickerPage & { id: number; isIncludeDep?: boolean }) {
    return logged("PULL_DEP_ASSIGNEE_EMPLOYEES", async () =>
      pickerPage(await this.models.Employee.readAssigneeAndUnassigneeEmps({ ...page, depId })),
    );
  }

  /** A page of the people who are picked so far. */
  pullShortEmployeesInfo(page: PickerPage & { selectedEmployees: number[] }) {
    return logged("PULL_DEP_ASSIGNEE_EMPLOYEES", async () =>
      pickerPage(await this.models.Employee.readShortDataEmployees(page)),
    );
  }

  createDepartment(form: DepartmentForm & { name: string }): Promise<BasicResponse<DepartmentRow>> {
    // The department comes first because hours, rules and members need its id. Each failure after
    // that point takes the new row away again.
    return this.save("ADD_DEPARTMENT", async () => {
      const { Department, Schedule } = this.models;
      const { name, comment, parentId, isFlexitime, personalSettings } = form;
      if (!(await this.canLieBelow(parentId))) return wrongParent();
      const info = { name, comment, parentId, isFlexitime, personalSettings };
      const created = await Department.createDepartment(info);
      // The data of the refusal is passed on, so that the caller can show which department has the
      // name.
      if (created.status === "ERROR_ALREADY_EXIST")
        return failure("ERROR_ALREADY_EXIST", "Department already exist", created.data);
      if (!isOk(created)) return failure("ERROR", `Add department done with error. ${created.message}`);
      const { id } = created.data;
      // The cast hides that the form may lack some of the hours. `createSchedule` refuses an
      // incomplete set, and the department isn't made then.
      const hours = await Schedule.createSchedule(form as WorkingHours, id);
      if (!isOk(hours))
        return failure("DEPARTMENT_ADD_ERROR_NOT_CREATE_SCHEDULE", "Create shedule done with error");
      await this.changeAccess(id, personalSettings);
      await editMembers(this.models, id, form, this.login);
      return ok("Add department done successfully", created.data);
    });
  }

  editDepartment({
    departmentInfo,
    departmentId: id,
  }: {
    departmentInfo: DepartmentForm;
    departmentId: number;
  }): Promise<BasicResponse<unknown>> {
    return this.save<unknown>("EDIT_DEPARTMENT", async () => {
      const { Department } = this.models;
      // Whatever isn't taken out by name in these two lines ends up in `hours`. A new field of the
      // form has to be added here, or it would be taken for a change of the schedule.
      const { updatedAt, forAssigneeEmp, forUnassignee, personalSettings, ...info } = departmentInfo;
      const { name, comment, parentId, isFlexitime, ...hours } = info;
      // `canLieBelow` guards the tree as well, but this case has a status of its own.
      if (parentId === id) return failure("DEPARTMENT_UPDATE_ERROR_ID_EQUALLY_PARENT", "Invalid data.");
      // Somebody else may have deleted it meanwhile.
      const stored = unwrap(await Department.readDepartments(id));
      // This has to come before the first write: it compares the stored row with the state in
      // which the editor was opened.
      if (isOutdated(stored, { updatedAt })) return outdated();
      if (!(await this.canLieBelow(parentId, id))) return wrongParent();
      // The name falls back to the stored one. The other fields are passed on as undefined if the
      // form doesn't have them.
      const changes = { name: name ?? stored.name, comment, parentId, isFlexitime };
      // The kind of access is written back unchanged. It changes only together with the rules, in
      // `changeAccess`.
      const { accessTypeSource } = stored;
      const changed = unwrap(await Department.changeData({ ...changes, accessTypeSource }, id));
      await editMembers(this.models, id, { forAssigneeEmp, forUnassignee }, this.login);
      await this.changeAccess(id, personalSettings);
      // `stored` was read before the changes, and its schedule decides between an update and a new
      // row.
      await this.changeHours(id, hours, stored.schedule);
      return ok("Update department data done successfully", changed);
    });
  }

  pullDepartment(id: number) {
    // A department that is gone comes back as a result, while other failures are thrown.
    return logged("PULL_DEPARTMENT", async () => expected(await this.models.Department.readDepartments(id)));
  }

  pullDepartments(withRules = true) {
    return logged("PULL_DEPARTMENTS", async () =>
      expected(await this.models.Department.listDepartments(withRules)),
    );
  }

  pullAllDepartments(withRules = true): Promise<BasicResponse<DepartmentTree>> {
    return logged("PULL_ALL_DEPARTMENTS", () =>
      attempt(async () => {
        const departments = unwrap(await this.models.Department.listDepartments(withRules));
        return ok("Pull all departments done successfully", byParent(departments.map(withShift)));
      }),
    );
  }

  /** The departments below it go to its parent. */
  deleteDepartment(id: number): Promise<BasicResponse<unknown>> {
    // The order matters. The members are read first, because their links are gone by the time the
    // doors are told. The departments below move up before their parent is deleted: with 8 below 5
    // and 5 below 2, deleting 5 puts 8 below 2.
    return this.save<unknown>("DELETE_DEPARTMENT", async () => {
      const { Department, DepartmentsHasEmployee, Employee, Parameter } = this.models;
      // This also ends a second deletion with ERROR_NOT_FOUND.
      const { parentId } = unwrap(await Department.readDepartments(id));
      const members = unwrap(await DepartmentsHasEmployee.readWorkersToDepartment(id));
      if (members.length > 0) unwrap(await Employee.deleteDepartment(id));
      unwrap(await Department.changeParent(id, parentId));
      const deleted = unwrap(await Department.deleteDepartment(id));
      // Settings of their own can follow the department in single zones.
      for (const { employeeId } of members) unwrap(await Parameter.eventUpdate({ employeeId }));
      return ok("Delete department done successfuly.", deleted);
    });
  }

  /** Stores all or nothing, with the notice for the doors. */
  private save<T>(step: string, body: () => Promise<BasicResponse<T>>): Promise<BasicResponse<T>> {
    // A refusal that is returned undoes the work just like one that is thrown. `logged` stands
    // outside, so the outcome is logged once the transaction is over.
    return logged(step, () => this.models.connection.save(body));
  }

  /** Below itself, or below one that is gone, it would drop out of the tree with all that lies below it. */
  private async canLieBelow(parentId = 0, id?: number): Promise<boolean> {
    // A missing parent counts as 0, the top, which is part of its own subtree. That is how an edit
    // that doesn't name the parent gets through.
    const { Department } = this.models;
    const below = id === undefined ? [] : await Department.getSubtreeIds(id);
    // With 8 below 5, moving 5 below 8 finds 8 in both lists and is refused. An id that no longer
    // exists is missing from the first list.
    return (await Department.getSubtreeIds(0)).includes(parentId) && !below.includes(parentId);
  }

  private async changeAccess(departmentId: number, settings?: DepartmentAccess): Promise<void> {
    if (!settings) return;
    const { Parameter } = this.models;
    // The notice follows the replacement, and a failed replacement throws before it.
    unwrap(await Parameter.replaceAccess({ departmentId }, settings));
    unwrap(await Parameter.eventUpdate({ departmentId }));
  }

  private async changeHours(
    departmentId: number,
    hours: Partial<WorkingHours>,
    stored?: ScheduleRow,
  ): Promise<void> {
    // An edit without hours must not touch the schedule, or a department that has none couldn't
    // even be renamed.
    if (Object.keys(hours).length === 0) return;
    const { Schedule } = this.models;
    // What the form names wins over what is stored: hours from 9 to 18 with a new start at 19
    // become 19 to 18. With nothing stored the set may be incomplete, and `createSchedule` refuses
    // it.
    const all = { ...stored, ...hours } as WorkingHours;
    const change = stored
      ? Schedule.changeData(all, departmentId)
      : Schedule.createSchedule(all, departmentId);
    unwrap<unknown>(await change);
  }
}

function wrongParent() {
  return failure("ERROR_INVALID_DATA", "The parent is gone, or lies below the department");
}

/** A department that isn't found is an ordinary outcome. */
function expected<T>(read: BasicResponse<T>): BasicResponse<T> {
  if (read.status !== "ERROR_NOT_FOUND") unwrap(read);
  return read;
}

function pickerPage(read: BasicResponse<{ recordsQty: number; records: PickerRecord[] }>) {
  // Only the failure is passed on here, so the cast to a result without data holds.
  if (read.status === "ERROR_NOT_FOUND") return read as BasicResponse<never>;
  const { recordsQty, records } = unwrap(read);
  return ok(read.message, { recordsQty, records: records.map(pickerRow) });
}

/** A line of the editor's lists. Whoever belongs to no department comes without. */
export type PickedPerson = ReturnType<typeof pickerRow>;

function pickerRow({ departmentId, departmentName, ...person }: PickerRecord) {
  // This is false for somebody without a department, and spreading false adds no property.
  const department = departmentId !== null && { department: { name: departmentName, id: departmentId } };
  return { ...person, ...department };
}

function withShift({ schedule, ...department }: ListedDepartment): DepartmentOfTree {
  if (!schedule) return department;
  // A shift that starts later than it ends runs over midnight, such as 19 to 18. Equal times don't
  // count as one.
  const isNightShift = schedule.dayStartTime > schedule.dayEndTime;
  return { ...department, schedule: { ...schedule, isNightShift } };
}

/**
 * Callers have to expect both ways out: a refusal that the body returns is logged and returned,
 * while anything thrown is logged and thrown again as a `BasicResponseFromError`.
 */
async function logged<T>(step: string, body: () => Promise<BasicResponse<T>>): Promise<BasicResponse<T>> {
  try {
    const result = await body();
    if (!isOk(result)) log.outcome(step, result);
    return result;
  } catch (caught) {
    const failed = new BasicResponseFromError(caught);
    log.outcome(step, failed);
    throw failed;
  }
}
