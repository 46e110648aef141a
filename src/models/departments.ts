/*
 * Stores the departments and answers reads and changes as response objects with a status. Reads
 * fetch departments by name and then join schedules, and where wanted access rules, in memory.
 * Creating and changing both build their row through `valuesOf`, which turns missing required
 * values into ones that the table refuses. Creation looks for a namesake and inserts within one
 * `save`, and is the one operation here that raises events; the others run in `attempt`.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { ChangeEvents, names } from "./database/changeEvents.ts";
import { boolean, integer, type NewRow, primaryKey, type Row, stamps, string } from "./database/columns.ts";
import {
  ExchangeableModel,
  errorFromModel,
  type Maybe,
  type UpdateResult,
  wrongIncomingData,
} from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { subtreeIds } from "./database/subtree.ts";
import { defineTable, type Where } from "./database/table.ts";
import type { ParameterRow } from "./parameters.ts";
import type { ScheduleRow } from "./schedules.ts";

/**
 * As `parentId` is no reference, `defineTable` gives it no index, and deleting a department leaves
 * the `parentId` of those below it as it was.
 */
const columns = {
  id: primaryKey(),
  name: string({ required: true }),
  comment: string(),
  /** Members work flexible hours: the shift times of the schedule don't count. */
  isFlexitime: boolean({ required: true, default: false }),
  /** "allow": one access rule for all zones; "entity": one for each. */
  accessTypeSource: string({ required: true }),
  /** 0 at the top of the tree. No reference stands behind it. */
  parentId: integer({ required: true, default: 0 }),
  ...stamps,
};

type Columns = typeof columns;
export type DepartmentRow = Row<Columns>;

/**
 * `schedule` is left out altogether when the department has none.
 */
interface DepartmentWithHours extends DepartmentRow {
  schedule?: ScheduleRow;
}

/** A department with its access rules and its working hours. */
export interface DepartmentRecord extends DepartmentWithHours {
  parameters: ParameterRow[];
}

/** A department in a list. It can have a rule for each zone: all of them together are megabytes that few need. */
export type ListedDepartment = DepartmentWithHours & Partial<DepartmentRecord>;

/** What the department editor sends: the kind of access comes with the access settings. */
interface DepartmentInfo extends Pick<NewRow<Columns>, "name" | "comment" | "isFlexitime" | "parentId"> {
  /**
   * Optional in both places: either may carry the kind of access, and the two writing methods
   * choose between them.
   */
  accessTypeSource?: string;
  personalSettings?: { accessType: string };
}

const EventsAlias = names("CREATE", "UPDATE", "DELETE");

/** The tree of the site's departments. */
export class Department extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Departments", columns);

  readonly EventsAlias = EventsAlias;
  /**
   * Field initialisers run after the base constructor, so `this.models` has to be set there.
   */
  readonly events = new ChangeEvents<keyof typeof EventsAlias>(this.models);

  /** The department and all departments below it, generation by generation. 0 stands above them all. */
  async getSubtreeIds(departmentId: number | string): Promise<number[]> {
    // The whole tree is read once, in two narrow columns, and walked in memory; that saves a query
    // for each generation.
    const tree = await this.table.findAll({}, { columns: ["id", "parentId"] });
    return subtreeIds(tree, [Number.parseInt(String(departmentId), 10)]);
  }

  /** One department, or all of them. */
  readDepartments(departmentId: unknown): Promise<BasicResponse<DepartmentRecord>>;
  readDepartments(): Promise<BasicResponse<DepartmentRecord[]>>;
  readDepartments(departmentId?: unknown): Promise<BasicResponse<DepartmentRecord | DepartmentRecord[]>> {
    return attempt<DepartmentRecord | DepartmentRecord[]>(async () => {
      // Null counts as no id and reads all, whereas 0 asks for one department with that id.
      const isOne = departmentId !== undefined && departmentId !== null;
      const departments = await this.records(isOne ? { id: departmentId as number } : {});
      const [first] = departments;
      // An unknown id and an empty table end alike, with an empty list as data even where one
      // department was asked for.
      if (!first) return failure("ERROR_NOT_FOUND", "Empty department list.", []);
      return ok("Read all departments done successfuly.", isOne ? first : departments);
    }, errorFromModel);
  }

  /** All of them, with or without their rules. */
  listDepartments(withRules: boolean): Promise<BasicResponse<ListedDepartment[]>> {
    if (withRules) return this.readDepartments();
    return attempt(async () => {
      // Leaves the rules unread, and so the records have no `parameters` key at all.
      const departments = await this.withHours({});
      if (!departments.length) return failure("ERROR_NOT_FOUND", "Empty department list.", []);
      return ok("Read all departments done successfuly.", departments);
    }, errorFromModel);
  }

  readDepartmentsReport(ids: number[]): Promise<BasicResponse<DepartmentRecord[]>> {
    return attempt(async () => {
      // The answer is sorted by name, not in the order of `ids`. Ids without a department are
      // passed over; only when none is found does the call fail.
      const departments = await this.records({ id: ids });
      if (departments.length === 0)
        return failure("ERROR_NOT_FOUND", "Read all departments done with errors.", []);
      return ok("Read all departments done successfuly.", departments);
    }, errorFromModel);
  }

  createDepartment(department: Maybe<DepartmentInfo>): Promise<BasicResponse<DepartmentRow>> {
    // Search and insertion belong in the same `save`: of two calls with one name at the same time,
    // the second must see the row of the first.
    return this.table.connection.save(async () => {
      if (!department) return wrongIncomingData(department);
      // The direct field goes first here, in `changeData` the settings do. With "allow" in the
      // field and "entity" in the settings, creation stores "allow" and a change "entity".
      const accessTypeSource = department.accessTypeSource ?? department.personalSettings?.accessType;
      const values = valuesOf(department, accessTypeSource);
      const namesake = await this.table.findOne({ name: values.name });
      // Returned, not thrown, so it bypasses `raiseFailure` and no event tells of a duplicate
      // name.
      if (namesake)
        return failure("ERROR_ALREADY_EXIST", `Department already ${values.name} exists`, namesake);
      const created = await this.table.insert(values);
      return this.events.raise("CREATE", ok("Create department done successfully", created));
    }, this.events.raiseFailure("CREATE"));
  }

  /** The schedule, the rules and the memberships of a department go with it. */
  deleteDepartment(departmentId: Maybe<number>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (departmentId == null)
        return failure("ERROR_INVALID_PARAMETER", "ID is null. Or props.", [departmentId]);
      // Members who follow the department's rules aren't switched here.
      // `Employee.deleteDepartment` does that and has to run before, as the test shows.
      const deleted = await this.table.delete({ id: departmentId });
      return deleted
        ? ok("Delete department done successfuly.", deleted)
        : failure("ERROR", "Delete department done with errors.", deleted);
    }, reduceModelResponse);
  }

  /**
   * Moves the children of `oldParentId`, not that department itself: for a department with two
   * children and a new parent 0, both go to the top and the answer is [2].
   */
  changeParent(
    oldParentId: Maybe<number>,
    newParentId: number,
  ): Promise<BasicResponse<UpdateResult | undefined>> {
    return attempt<UpdateResult | undefined>(async () => {
      if (oldParentId == null) return wrongIncomingData(oldParentId, newParentId);
      const done = "Update parentId department done successfully";
      const changed = await this.table.update({ parentId: newParentId }, { parentId: oldParentId });
      // Having no children is no failure; the answer then merely lacks the count.
      return changed ? ok(done, [changed]) : ok(done);
    }, reduceModelResponse);
  }

  changeData(
    department: Maybe<DepartmentInfo>,
    departmentId: Maybe<number>,
  ): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      if (!department || departmentId == null) return wrongIncomingData(department, departmentId);
      const accessTypeSource = department.personalSettings?.accessType ?? department.accessTypeSource;
      // An absent comment, flexitime or parent is undefined and keeps its stored value; name and
      // kind of access must come with every change. The count is of rows matched, so 0 means that
      // no department has this id.
      const changed = await this.table.update(valuesOf(department, accessTypeSource), { id: departmentId });
      return changed
        ? ok("Update department done successfully", [changed])
        : failure("ERROR", "Update department done with errors", [changed]);
    }, reduceModelResponse);
  }

  private async records(where: Where<Columns>): Promise<DepartmentRecord[]> {
    const departments = await this.withHours(where);
    // One call serves all departments: `referring` reads the rules in blocks of 500 departments,
    // so 1,200 of them take three rounds instead of 1,200. It answers an empty list where there
    // are no rules.
    const parametersOf = await this.models.Parameter.table.referring("departmentId", departments);
    return departments.map((department) => ({ ...department, parameters: parametersOf(department) }));
  }

  private async withHours(where: Where<Columns>): Promise<DepartmentWithHours[]> {
    const departments = await this.table.find({ where, order: [["name", "ASC"]] });
    const schedulesOf = await this.models.Schedule.table.referring("departmentId", departments);
    return departments.map((department) => {
      // `referring` reads by ascending id, so this is the schedule with the lowest id; further
      // ones are ignored.
      const [schedule] = schedulesOf(department);
      // Spreading undefined adds nothing, which keeps the key out of departments without a
      // schedule.
      return { ...department, ...(schedule && { schedule }) };
    });
  }
}

/** A missing name or kind of access becomes null, which the table refuses. */
function valuesOf({ name, comment, isFlexitime, parentId }: DepartmentInfo, accessTypeSource?: string) {
  // Null instead of undefined matters for changes: `Table.update` lets undefined columns stay, so
  // a missing name would pass unnoticed.
  const required = { name: name ?? null, accessTypeSource: accessTypeSource ?? null };
  return { ...(required as Pick<DepartmentRow, keyof typeof required>), comment, isFlexitime, parentId };
}
