/*
 * Answers reads about employees for short lists, reports, timesheets, the employees screen, the
 * department editor and card checks. The usual path is to build a condition, often with within,
 * read the matching rows, and hand them to detailedRecords, fullRecords or pickerRecords, which
 * add what belongs to them. Results mostly travel as responses with a status, and many methods
 * report an empty result as ERROR_NOT_FOUND. A page is cut either by the database, through pageOf,
 * or in memory, through slice; both take an incomplete page as everything.
 */
import { Op, Sequelize } from "sequelize";
import { namesakesAmong } from "../../utils/namesakes.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { allowedConditions, type RequestedCondition } from "../database/conditions.ts";
import { ExchangeableModel, errorFromModel, type Maybe, wrongIncomingData } from "../database/model.ts";
import { allowedOrder } from "../database/order.ts";
import { reduceModelResponse } from "../database/reduceModelResponse.ts";
import { notRemoved } from "../database/removal.ts";
import { isComplete, type OrderBy, type PageQuery, type Where } from "../database/table.ts";
import type { Columns, EmployeeRow } from "./columns.ts";
import { pickerRecords, placesOf } from "./picker.ts";
import { BLOCK, type DetailedEmployee, detailedRecords, type FullEmployee, fullRecords } from "./records.ts";
import { membersOf, within } from "./scope.ts";

interface EmployeesQuery extends PageQuery {
  whereLike: string;
  where?: readonly RequestedCondition[];
}

/** Everybody is meant unless both are given. */
interface AnyPage {
  offset?: Maybe<number | string>;
  limit?: Maybe<number | string>;
}

/**
 * Removed people are included only when includeDeletedPersons is exactly true. A timesheet has the
 * opposite default: it leaves them out only when deleteEmployeeFlag is exactly false.
 */
interface ReportQuery extends AnyPage {
  employeeIdArr?: number[];
  includeDeletedPersons?: boolean;
  departmentId?: number | string;
}

interface TimesheetQuery extends AnyPage {
  sDepartmentId: number | string;
  includeSubDepartments?: boolean;
  groupByDepartments?: boolean;
  sEmployeesId?: Maybe<number[]>;
  deleteEmployeeFlag?: boolean;
}

/** A page of the department editor's lists. An empty text searches nothing. */
interface PickerQuery extends AnyPage {
  whereLike: string;
}

/**
 * The personalNumber is often null here, because shortList blanks it for guests and for people
 * without a namesake in the list.
 */
export type ShortRecord = Pick<
  EmployeeRow,
  "id" | "fullName" | "personalNumber" | "state" | "imgDist" | "isGuest"
>;

/** What searches look through. */
const textColumns = [
  "fullName",
  "shortName",
  "position",
  "personalNumber",
  "comment",
  "imgDist",
  "accessTypeSource",
] as const;

/** What callers may filter and sort by. */
const requestable = ["id", "fullName", "personalNumber", "position", "state", "isGuest"] as const;
/**
 * Each requestable name stands for the column of the same name, as in { id: "id", state: "state"
 * }.
 */
const sortable = Object.fromEntries(requestable.map((name) => [name, name]));

const byName: OrderBy<Columns> = [["fullName", "ASC"]];

/** Finds people. */
export abstract class EmployeeQueries extends ExchangeableModel<Columns> {
  /** One of them, also a removed one, or all who aren't removed. */
  readShortData(
    id?: Maybe<number>,
    query?: Maybe<{ where?: { isGuest?: boolean } }>,
  ): Promise<BasicResponse<ShortRecord[]>> {
    const { isGuest } = query?.where ?? {};
    // The guest condition is added only when it was given, so false selects those who aren't
    // guests while undefined selects both.
    const current = { state: notRemoved, ...(isGuest !== undefined && { isGuest }) };
    // An id replaces the other conditions altogether: with one, neither the removal state nor
    // isGuest is looked at.
    return this.shortList(async () => (id == null ? current : { id }));
  }

  readShortDataToDepartment(
    query: Maybe<{ where?: readonly RequestedCondition[] }>,
    departmentsId?: Maybe<number>,
    includeSubDepartments?: boolean,
  ): Promise<BasicResponse<ShortRecord[]>> {
    // The condition is built in a callback so that it runs inside the attempt of shortList. If
    // finding the members of a department fails, that becomes a response as well.
    return this.shortList(async () => {
      const departmentId = departmentOf(departmentsId);
      // Without a department this is 0, which within takes as no condition. The request's own
      // conditions and the scope must both hold.
      const scope = await within(this.models, { departmentId, includeSubDepartments, withRemoved: true });
      return { [Op.and]: [allowedConditions(query?.where, requestable), scope] };
    });
  }

  readShortDataEmployeesList(ids: Maybe<number[]>, departmentId: Maybe<number>, isIncludeDel?: boolean) {
    return attempt(async () => {
      // Only an explicit false leaves removed people out; when the flag is missing they are
      // listed.
      const where = await within(this.models, { ids, departmentId, withRemoved: isIncludeDel !== false });
      const employees = await this.table.findAll(where, { columns: ["id", "fullName", "state", "imgDist"] });
      return employees.length > 0 ? ok("Get employees list done successfully.", employees) : noList();
    }, reduceModelResponse);
  }

  /** One of them, or all, guests and removed people included. */
  readData(id: unknown): Promise<BasicResponse<DetailedEmployee>>;
  readData(): Promise<BasicResponse<DetailedEmployee[]>>;
  readData(id?: unknown): Promise<BasicResponse<DetailedEmployee | DetailedEmployee[]>> {
    return attempt<DetailedEmployee | DetailedEmployee[]>(async () => {
      // A null id counts as no id, so readData(null) reads everybody. A caller that needs one
      // person has to rule out null first, as checkInCode does.
      const isOne = id !== undefined && id !== null;
      const employees = await this.table.findAll(isOne ? { id: id as number } : {}, { direction: "DESC" });
      const records = await detailedRecords(this.models, employees);
      const [first] = records;
      // Both cases read a list, so a missing first record means nobody was found, whether one
      // person or all were asked for.
      return first ? ok("OK", isOne ? first : records) : nobody();
    }, errorFromModel);
  }

  /** One of them, those of a list, or all who aren't removed. */
  pullAllFullInfo(id: number): Promise<BasicResponse<FullEmployee>>;
  pullAllFullInfo(id?: null, ids?: Maybe<number[]>): Promise<BasicResponse<FullEmployee[]>>;
  pullAllFullInfo(
    id?: Maybe<number>,
    ids?: Maybe<number[]>,
  ): Promise<BasicResponse<FullEmployee | FullEmployee[]>> {
    return attempt<FullEmployee | FullEmployee[]>(async () => {
      // An id wins over a list. An empty list still counts as a list here, whereas within takes it
      // for no condition.
      const where = id != null ? { id } : ids ? { id: ids } : { state: notRemoved };
      const employees = await this.table.findAll(where, { direction: "DESC" });
      const records = await fullRecords(this.models, employees);
      const [first] = records;
      return first ? ok("Pull employees info", id != null ? first : records) : nobody();
    }, errorFromModel);
  }

  /**
   * Everybody, the newest first, a few at a time: what is held makes each collection of garbage longer. What fails is
   * thrown, as a result.
   */
  async *readDataInBlocks(): AsyncGenerator<DetailedEmployee[]> {
    try {
      // A block of the table may be larger than what is joined at once, so it is cut again: 1200
      // rows are yielded as 500, 500 and 200. The next records are built only when the consumer
      // asks for them.
      for await (const employees of this.table.blocks({}, { direction: "DESC" }))
        for (let start = 0; start < employees.length; start += BLOCK)
          yield await detailedRecords(this.models, employees.slice(start, start + BLOCK));
    } catch (error) {
      throw errorFromModel(error);
    }
  }

  readDataReport(query: ReportQuery) {
    return attempt(async () => {
      const where = await within(this.models, {
        ids: query.employeeIdArr,
        departmentId: departmentOf(query.departmentId),
        withRemoved: query.includeDeletedPersons === true,
      });
      // The condition is kept apart from the page because the count below needs it without offset
      // and limit. An offset past the last person ends in the not-found answer, although earlier
      // pages have people.
      const employees = await this.table.find({ where, order: byName, ...pageOf(query) });
      if (employees.length === 0) return nobody();
      const recordsTotal = await this.table.count(where);
      return ok("OK", { employees: await detailedRecords(this.models, employees), recordsTotal });
    }, errorFromModel);
  }

  /** The people of one page of a timesheet, in their order, and how many there are on all pages. */
  readIdsReport(query: TimesheetQuery): Promise<BasicResponse<{ ids: number[]; recordsTotal: number }>> {
    return attempt(async () => {
      // All ids are read and the page is cut in memory, so one read gives both the page and the
      // total. With 45 ids, offset 40 and limit 20 the answer holds 5 ids and a recordsTotal of
      // 45. An empty timesheet is still OK here, unlike in readDataReportTest.
      const ids = await this.table.ids(await this.inTimesheet(query));
      return ok("OK", { ids: [...slice(ids, query)], recordsTotal: ids.length });
    }, errorFromModel);
  }

  /** The people of a timesheet, with their lock periods. */
  readDataReportTest(query: TimesheetQuery) {
    return attempt(async () => {
      const { where, order } = await this.inTimesheet(query);
      const employees = await this.table.find({ where, order, ...pageOf(query) });
      if (employees.length === 0) return failure("ERROR_NOT_FOUND", "Empty employees list");
      // The result is a function that picks the periods of one employee. They are thus read once
      // for the page, and the loop below only looks them up.
      const lockModesOf = await this.models.EmployeesLockMode.table.referring("employeeId", employees);
      const generalInfo = (await detailedRecords(this.models, employees)).map((employee) => ({
        ...employee,
        lockModes: lockModesOf(employee),
      }));
      return ok("OK", { generalInfo, recordsTotal: await this.table.count(where) });
    }, errorFromModel);
  }

  /** One page of the employees screen. */
  pull(query: Maybe<EmployeesQuery>) {
    return attempt(async () => {
      if (!isComplete(query)) return wrongIncomingData(query);
      const { whereLike, where: conditions, limit, offset } = query;
      const where = { [Op.and]: [allowedConditions(conditions, requestable), this.search(whereLike)] };
      // Terms that don't end in a direction are dropped before the order is built, so ["fullName",
      // "up"] is ignored and doesn't fail the request.
      const order = allowedOrder(query.order.filter(hasDirection), sortable);
      const page = await this.table.find({ where, order, limit, offset });
      if (page.length === 0) return nobody();
      // An attempt of its own separates a failure to build the records from the other failures of
      // this method. It is answered as ERROR with its message and an empty list.
      const employees = await attempt(
        async () => ok("OK", await fullRecords(this.models, page)),
        errorFromModel,
      );
      if (!isOk(employees)) return failure("ERROR", employees.message, []);
      // The first count has no condition, so it also takes in removed people and guests. The
      // second applies the filters and the search, but not the page.
      return ok("Pull data employees", {
        qtyEmployeesInDB: await this.table.count(),
        qtyEmployeesFilteredInDB: await this.table.count(where),
        employeesList: employees.data,
      });
    }, reduceModelResponse);
  }

  /** One page of the chosen people, each with all departments. */
  readShortDataEmployees(query: Maybe<PickerQuery & { selectedEmployees: Maybe<number[]> }>) {
    return attempt(async () => {
      if (!query?.selectedEmployees) return wrongIncomingData(query);
      // This step also drops removed people and sorts by name, so the order of selectedEmployees
      // is lost.
      const ids = await this.findIdsByStringAttrs(query.whereLike, query.selectedEmployees);
      // The page is cut from people before they are spread over departments. Ten people of whom
      // one is in three departments give twelve records, and recordsQty still counts people.
      const places = await placesOf(this.models, slice(ids, query));
      const records = await pickerRecords(this.models, places);
      if (records.length === 0) return noList();
      return ok("Get employees list done successfully.", { recordsQty: ids.length, records });
    }, reduceModelResponse);
  }

  /** Those of the chosen people in whose texts a search finds something. */
  findIdsByStringAttrs(text: string, ids: readonly number[]): Promise<number[]> {
    // The ids limit the search, and the state is checked again because a chosen person may have
    // been removed.
    const where = { [Op.and]: [{ id: [...ids], state: notRemoved }, this.search(text)] };
    return this.table.ids({ where, order: byName });
  }

  /** The members of a department, or those who belong to none. */
  readEmployeesIds(
    query: Maybe<{ depId?: Maybe<number>; state?: unknown }>,
  ): Promise<BasicResponse<number[]>> {
    return attempt(async () => {
      if (!query) return wrongIncomingData(query);
      const { depId } = query;
      // A missing or unreadable state becomes NaN and sets no condition. The test is for NaN and
      // not for a falsy value because 0 is a real state.
      const state = Number.parseInt(String(query.state), 10);
      // Only a null or missing depId asks for people without a department; 0 is looked up like any
      // other id, unlike in within. Having no membership shows as a null in the reached membership
      // column.
      const ids = await this.table.ids({
        where: {
          [Op.and]: [
            Number.isNaN(state) ? {} : { state },
            depId == null
              ? Sequelize.where(this.table.reached("DepartmentsHasEmployees.employeeId", "id"), null)
              : { id: await membersOf(this.models, [depId]) },
          ],
        },
        order: [["id", "DESC"]],
      });
      return ids.length > 0 ? ok("Get employees list done successfully.", ids) : noList();
    }, reduceModelResponse);
  }

  /** One page of the members of a department, or of everybody else. Who is in two departments counts twice. */
  readAssigneeAndUnassigneeEmps(
    query: Maybe<PickerQuery & { depId: Maybe<number>; isIncludeDep?: boolean }>,
  ) {
    return attempt(async () => {
      if (query?.depId == null) return wrongIncomingData(query);
      // The filter below compares strictly, so a depId that arrives as the text "2" has to become
      // the number 2 first.
      const department = Number(query.depId);
      const isOfMembers = query.isIncludeDep !== false;
      const where = { [Op.and]: [{ state: notRemoved }, this.search(query.whereLike)] };
      const ids = await this.table.ids({ where, order: byName });
      // Places are filtered, not people. Somebody in departments 2 and 5 is listed with 2 among
      // the members of 2, and with 5 among everybody else. Who has no department has a null there
      // and so belongs to everybody else.
      const places = (await placesOf(this.models, ids)).filter(
        ({ departmentsId }) => (departmentsId === department) === isOfMembers,
      );
      // Here the page is cut from places, so recordsQty counts places and a page has no more lines
      // than its limit.
      const records = await pickerRecords(this.models, slice(places, query));
      if (records.length === 0) return noList();
      return ok("Get employees list done successfully.", { recordsQty: places.length, records });
    }, reduceModelResponse);
  }

  /** One row, or all of them. */
  pullProps(id: number): Promise<BasicResponse<EmployeeRow>>;
  pullProps(): Promise<BasicResponse<EmployeeRow[]>>;
  pullProps(id?: number): Promise<BasicResponse<EmployeeRow | EmployeeRow[]>> {
    return attempt<EmployeeRow | EmployeeRow[]>(async () => {
      // Only undefined asks for all rows, and an empty table gives OK with an empty list.
      if (id === undefined) return ok("Pull props", await this.table.findAll());
      const employee = await this.table.findById(id);
      return employee ? ok("Pull props", employee) : failure("ERROR_NOT_FOUND", "Not found", id);
    });
  }

  /** Whether the card is one of the employee's. Every passage asks. */
  async checkInCode(
    id: Maybe<number>,
    identId: Maybe<number | string>,
  ): Promise<BasicResponse<DetailedEmployee>> {
    // This guard has to come first: with a null id, readData would return a list of everybody
    // instead of one person.
    if (id == null || identId == null) return wrongIncomingData(id, identId);
    const employee = await this.readData(id);
    // Only this status gets a message of its own along with both ids. Other failures are passed on
    // unchanged by the next check.
    if (employee.status === "ERROR_NOT_FOUND")
      return failure("ERROR_NOT_FOUND", "Employee dos'nt found in system.", [id, identId]);
    if (!isOk(employee)) return employee;
    const { identifiers } = employee.data;
    if (identifiers.length === 0) return failure("ERROR_NOT_FOUND", "Employee  havn't any identifiers.");
    // The card's id may arrive as text, so "12" has to match the card with id 12. The refusal
    // still carries the employee, so the caller can see whom it concerns.
    if (!identifiers.some((identifier) => identifier.id === Number(identId)))
      return failure("ERROR_INVALID_ACCESS", "Code doesn't found in employees list.", employee.data);
    return ok("Code found in employees list.", employee.data);
  }

  /** Everybody may read it. Numbers only tell employees of one name apart; a guest's is that of a document. */
  private shortList(condition: () => Promise<Where<Columns>>): Promise<BasicResponse<ShortRecord[]>> {
    return attempt(async () => {
      const columns = ["id", "fullName", "personalNumber", "state", "imgDist", "isGuest"] as const;
      const employees = await this.table.find({ columns, where: await condition(), order: byName });
      // Namesakes are looked for only among the rows just read, so whether a number is shown
      // depends on who else is in the list.
      const namesakes = namesakesAmong(employees);
      // If two employees are called Anna and one Ben, both Annas keep their numbers and Ben's
      // becomes null. A guest called Anna gets null as well. The field itself stays in each
      // record.
      const list = employees.map((employee) =>
        namesakes.has(employee) && !employee.isGuest ? employee : { ...employee, personalNumber: null },
      );
      return list.length > 0 ? ok("Get employees list done successfully.", list) : noList();
    }, reduceModelResponse);
  }

  /**
   * Condition and order come from one place so that readIdsReport and readDataReportTest go
   * through the same people in the same way for the same query.
   */
  private async inTimesheet(query: TimesheetQuery) {
    // A missing or unreadable sDepartmentId becomes NaN, which is falsy, so within sets no
    // department condition, just as for 0.
    const where = await within(this.models, {
      ids: query.sEmployeesId,
      departmentId: Number.parseInt(String(query.sDepartmentId), 10),
      includeSubDepartments: query.includeSubDepartments,
      withRemoved: query.deleteEmployeeFlag !== false,
    });
    return { where, order: query.groupByDepartments ? this.byDepartment : byName };
  }

  private search(text: string): Where<Columns> {
    // An empty text has to give an empty condition, which leaves the other conditions in force and
    // adds none.
    return text.length > 0 ? this.table.contains(text, textColumns) : {};
  }

  /** People come by their first department, and by name within it. Who has none comes last. */
  private get byDepartment(): OrderBy<Columns> {
    const name = this.table.reached("DepartmentsHasEmployees.employeeId", "departmentsId", "name");
    // Database engines differ in where they sort nulls. The first term settles it, since false
    // sorts before true: people with a department name come first, the others after them. The
    // employee's name then orders people of one department.
    return [[Sequelize.literal(`${name.val} IS NULL`), "ASC"], [name, "ASC"], ...byName];
  }
}

function hasDirection(term: readonly string[]): boolean {
  // An empty term has no last element; the empty text used instead fails the pattern, so the term
  // is dropped.
  return /^(asc|desc)$/i.test(term.at(-1) ?? "");
}

/** Only a number above 0 names a department. */
function departmentOf(value: unknown): number {
  // The text "12" gives 12, while "x", undefined and -3 all give 0, which within reads as no
  // department.
  return Math.max(0, Number.parseInt(String(value), 10) || 0);
}

function pageOf({ offset, limit }: AnyPage): { offset?: number; limit?: number } {
  // A page needs both values: an offset of 20 without a limit means everything, and so does the
  // offset "all".
  if (offset == null || offset === "all" || limit == null) return {};
  return { offset: Number(offset), limit: Number(limit) };
}

function slice<Item>(items: readonly Item[], page: AnyPage): readonly Item[] {
  // Without a page the defaults cover the whole list: 5 items are cut from 0 to 5. The text values
  // "20" and "10" have become numbers in pageOf, so the sum is 30 and not "2010".
  const { offset = 0, limit = items.length } = pageOf(page);
  return items.slice(offset, offset + limit);
}

function nobody() {
  return failure("ERROR_NOT_FOUND", "Empty employees list", []);
}

/**
 * Differs from nobody only in the full stop that ends the message.
 */
function noList() {
  return failure("ERROR_NOT_FOUND", "Empty employees list.", []);
}
