/*
 * Keeps the rows that tie employees to departments, and reads them back as lists, report pages and
 * plain ids. The methods that change or list memberships run inside `attempt` and answer a
 * response, so their callers check a status. `pullEmployees` answers bare ids instead and throws
 * when it fails. For the two list readers a missing department means all departments, while a new
 * membership needs both ids.
 */
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, BasicResponseFromError, failure, ok } from "../utils/response.ts";
import { primaryKey, type Row, reference, stamps } from "./database/columns.ts";
import { ExchangeableModel, errorFromModel, type Maybe } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

/**
 * Both references cascade: deleting the row of an employee or a department deletes its memberships
 * too. `Employee.delete` only sets a state, so memberships outlive it.
 */
const columns = {
  id: primaryKey(),
  employeeId: reference("Employees", { onDelete: "CASCADE" }),
  departmentsId: reference("Departments", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type DepartmentsHasEmployeeRow = Row<Columns>;

/** The people whom a report is about. Without a department, they are those of the list. */
interface ReportedEmployees {
  DepartmentId?: number | string | null;
  includeSubDepartments?: boolean;
  sEmployeesId?: (number | string)[];
}

const log = new Log("DEPARTMENTS_HAS_EMPLOYEES", process.env.MODELS_LOG_LEVEL);

/** Who belongs to which department. */
export class DepartmentsHasEmployee extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("DepartmentsHasEmployees", columns);

  /** Ends every membership of an employee. */
  deleteConnection(employeeId: number): Promise<BasicResponse<number>> {
    return attempt(async () => {
      // The count of deleted rows decides the answer, so an employee without memberships gets
      // ERROR_NOT_FOUND.
      const deleted = await this.table.delete({ employeeId });
      return deleted
        ? ok("Delete connections done with errors.", deleted)
        : failure("ERROR_NOT_FOUND", "Parameter not found.");
    }, errorFromModel);
  }

  connectionWorkerToDepartment(
    employeeId: Maybe<number>,
    departmentsId: Maybe<number>,
  ): Promise<BasicResponse<DepartmentsHasEmployeeRow>> {
    return attempt(async () => {
      if (employeeId == null || departmentsId == null)
        return failure("ERROR_INVALID_DATA", "Wrong incoming data.", [employeeId, departmentsId]);
      return ok("Create departmentsHasWorkers done", await this.table.insert({ employeeId, departmentsId }));
    }, errorFromModel);
  }

  /** The members of one department, or of all of them, the newest first. */
  readWorkersToDepartment(
    departmentsId?: Maybe<number>,
  ): Promise<BasicResponse<DepartmentsHasEmployeeRow[]>> {
    return attempt(async () => {
      const rows =
        departmentsId == null
          ? await this.table.findAll({}, { direction: "DESC" })
          : await this.table.findAll({ departmentsId });
      // An empty department is an ordinary answer with an empty list; finding no membership at all
      // is a failure.
      if (departmentsId == null && rows.length === 0) return nobody();
      return ok("Read departmentsHasWorkers done", rows);
    }, errorFromModel);
  }

  readWorkersToDepartmentReport(
    departmentsId?: Maybe<number>,
    offset?: Maybe<number>,
    limit?: Maybe<number>,
  ) {
    return attempt(async () => {
      const where = departmentsId == null ? {} : { departmentsId };
      // Paging needs both numbers: an offset of 20 without a limit reads everything. An offset of
      // 0 counts as given.
      const page = offset == null || limit == null ? {} : { offset, limit };
      const result = await this.table.find({ where, order: [["employeeId", "DESC"]], ...page });
      if (departmentsId != null) {
        // Counted without the page: with 25 members, offset 20 and limit 10, `result` has 5 rows
        // and `recordsTotal` is 25.
        const recordsTotal = await this.table.count(where);
        return ok("Read departmentsHasWorkers done", { result, recordsTotal });
      }
      return result.length > 0 ? ok("Read departmentsHasWorkers done", { result }) : nobody();
    }, errorFromModel);
  }

  /** Answers the ids of those people. A failure is thrown, as a `BasicResponse`. */
  async pullEmployees(params: ReportedEmployees): Promise<ReportedEmployees["sEmployeesId"]> {
    const department = Number(params.DepartmentId);
    // Written as a negation so that NaN is caught too: undefined and "abc" become NaN, null
    // becomes 0, and each leaves the given list as it is. "12" goes on as 12.
    if (!(department > 0)) return params.sEmployeesId;
    try {
      const { Department } = this.models;
      const departments = params.includeSubDepartments
        ? await Department.getSubtreeIds(department)
        : [department];
      // A given list narrows the members further, so the answer holds those who are in both.
      const members = await this.table.findAll(
        {
          departmentsId: departments,
          ...(params.sEmployeesId && { employeeId: params.sEmployeesId as number[] }),
        },
        { columns: ["employeeId"] },
      );
      return members.map(({ employeeId }) => String(employeeId));
    } catch (caught) {
      const failed = new BasicResponseFromError(caught);
      log.error(`GET_EMPLOYEES ${failed}`);
      throw failed;
    }
  }
}

function nobody() {
  return failure("ERROR_NOT_FOUND", "Not found employee on departments");
}
