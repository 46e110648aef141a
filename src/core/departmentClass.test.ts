/*
 * Drives `DepartmentClass` through its public methods against the database that `onBothEngines`
 * hands in, and compares what is stored, what the doors are told and what the employee journal
 * gets. The tests share one service and two collecting lists, `history` and `heard.results`, which
 * are emptied together with the tables before each test. Within a test, `told` empties the list of
 * notices as it reads it, so each call answers only for what happened since the last one. Several
 * tests make a late step fail, to show that the earlier ones are undone.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { listenTo } from "../../test/support/events.ts";
import { noHours } from "../../test/support/hours.ts";
import { dataOf } from "../../test/support/results.ts";
import type { DepartmentAccess } from "../models/parameters.ts";
import type { Models } from "../models/registry.ts";
import { failure } from "../utils/response.ts";
import { DepartmentClass, type DepartmentForm } from "./departmentClass.ts";
import { initResponseActionClass } from "./global.ts";

const hour = 3_600_000;
/**
 * From 32,400,000 to 64,800,000 milliseconds into the day. The start lies before the end, so these
 * hours are no night shift.
 */
const hours = { ...noHours, dayStartTime: 9 * hour, dayEndTime: 18 * hour };
const everywhere: DepartmentAccess = { accessType: "allow", workZone: "yes", access: "ever" };

onBothEngines((database) => {
  let models: Models;
  let service: DepartmentClass;
  let heard: ReturnType<typeof listenTo>;
  // Keys and people in the order in which the journal got them.
  const history: [key: string, employeeId: number | null][] = [];

  beforeAll(() => {
    ({ models } = database);
    service = new DepartmentClass(models, "anna");
    heard = listenTo(models.Parameter);
    const EmployeeLog = {
      add: async (key: string, _data: unknown, user: string, employeeId: number | null) => {
        expect(user).toBe("anna");
        history.push([key, employeeId]);
      },
    };
    // `editMembers` writes to the journal through the shared `__ResponseAction`, so this has to be
    // set up before the first member moves.
    initResponseActionClass(
      { push: () => {}, pushToDb: () => {} },
      { EmployeeLog, connection: models.connection },
    );
  });

  beforeEach(async () => {
    for (const name of ["Department", "Employee", "Entity"] as const) await models[name].empty();
    // The lists are emptied in place, because the journal above and the listener keep adding to
    // these same arrays.
    for (const list of [history, heard.results]) list.length = 0;
  });

  let names = 0;
  // The counter goes on over all tests, since a name that is taken would be refused. `form` is
  // spread last, so that a test can override each default.
  const add = async (form: DepartmentForm = {}) =>
    dataOf(
      await service.createDepartment({
        name: `Department ${++names}`,
        personalSettings: everywhere,
        ...hours,
        ...form,
      }),
    ).id;
  // Only the row of the person is made. They have no rules until a test or the service gives them
  // some.
  const person = async (accessTypeSource = "allow") =>
    (await models.Employee.table.insert({ fullName: "Boris", accessTypeSource, state: 1 })).id;
  // Each rule is cut down to its zone and its kind of access. The zone is null where a rule isn't
  // bound to one.
  const rulesOf = async (owner: { employeeId?: number; departmentId?: number }) => {
    const rules = await models.Parameter.table.find({ where: owner });
    return rules.map(({ entityId, accessTypeSource }) => [entityId, accessTypeSource]);
  };
  const sourceOf = async (id: number) => (await models.Employee.table.findById(id))?.accessTypeSource;
  /** Whose rules the doors were told of. */
  const told = () => heard.results.splice(0).map(({ data }) => data);

  test("somebody who is taken out of a department has one rule left, never, and the doors hear of it", async () => {
    const [old, next, id] = [await add(), await add(), await person()];
    // Rules of their own come first, to show that joining a department removes them.
    await models.Parameter.replaceAccess({ employeeId: id }, everywhere as never);
    told();
    const edit = (departmentId: number, departmentInfo: DepartmentForm) =>
      service.editDepartment({ departmentId, departmentInfo });
    await edit(old, { forAssigneeEmp: [id] });
    await edit(next, { forAssigneeEmp: [id] });
    // Whoever still has the old one open can't take them out of the next one.
    await edit(old, { forUnassignee: [id] });
    // The person is no longer in the old department, and isn't free either, because they belong to
    // the next one.
    expect(await service.getEmployeesIds(old)).toMatchObject({
      data: { departmentEmpIds: [], allEmpIds: [] },
    });
    expect(await service.getEmployeesIds(next)).toMatchObject({ data: { departmentEmpIds: [id] } });
    // A member has no rows of their own: the source "department" refers to those of the
    // department.
    expect([await sourceOf(id), await rulesOf({ employeeId: id })]).toEqual(["department", []]);

    await edit(next, { forUnassignee: [id] });
    expect([await sourceOf(id), await rulesOf({ employeeId: id })]).toEqual(["allow", [[null, "never"]]]);
    expect(await service.getEmployeesIds(next)).toMatchObject({ data: { allEmpIds: [id] } });
    // Four edits give three notices. The attempt through the old department finds no member to
    // take out, and so ends before it tells anybody.
    expect(told()).toEqual(Array(3).fill({ employeeId: id, departmentId: null }));
    const moved = ["EMPLOYEE_DEPARTMENTS_REMOVED_OK", "EMPLOYEE_DEPARTMENT_ADD_OK"];
    // Joining notes a removal and an addition, even for somebody who was in no department before.
    // Leaving notes only the removal, which makes 2 + 2 + 1 entries.
    expect(history).toEqual([...moved, ...moved, moved[0]].map((key) => [key, id]));
  });

  test("an edit with a member who can't be moved changes nothing, and nobody hears of it", async () => {
    const [id, member] = [await add(), await person()];
    await service.editDepartment({ departmentId: id, departmentInfo: { forAssigneeEmp: [member] } });
    history.length = 0;
    told();
    // Nobody has the id 777. When it fails, the new name is written and the member's link deleted
    // already, so only undoing the whole edit can bring them back.
    const departmentInfo = { name: "New", forAssigneeEmp: [777], forUnassignee: [member], dayStartTime: 1 };
    expect(await service.editDepartment({ departmentId: id, departmentInfo })).toMatchObject({
      status: "ERROR_NOT_FOUND",
    });
    expect([await sourceOf(member), await rulesOf({ employeeId: member })]).toEqual(["department", []]);
    // The journal and the doors must not hear of the member's removal, which was undone with the
    // rest.
    expect([history, told()]).toEqual([[], []]);
    expect(dataOf(await service.pullDepartment(id))).toMatchObject({
      name: expect.not.stringMatching("New"),
      schedule: hours,
    });
  });

  test("the rules change as a whole, with the kind of access, or not at all", async () => {
    const { id: zone } = await models.Entity.table.insert({ name: "Yard", state: 1 });
    const departmentId = await add();
    // Making the department has sent a notice of its own, which is dropped here.
    told();
    const single = (id: number) => ({ id, workZone: "yes", access: "schedule", activePeriod: 5 });
    const edit = (...zones: number[]) => {
      const personalSettings: DepartmentAccess = { accessType: "entity", objectsSettings: zones.map(single) };
      return service.editDepartment({ departmentId, departmentInfo: { personalSettings } });
    };
    // One unknown zone spoils the whole edit, although the other one exists.
    expect(await edit(zone, 777)).toMatchObject({ status: expect.not.stringMatching("OK") });
    expect(dataOf(await service.pullDepartment(departmentId))).toMatchObject({ accessTypeSource: "allow" });
    // The rule from before is still there, so the old rows weren't lost to the failed replacement.
    expect(await rulesOf({ departmentId })).toEqual([[null, "ever"]]);
    expect(told()).toEqual([]);

    expect(await edit(zone)).toMatchObject({ status: "OK" });
    expect(dataOf(await service.pullDepartment(departmentId))).toMatchObject({ accessTypeSource: "entity" });
    expect(await rulesOf({ departmentId })).toEqual([[zone, "schedule"]]);
    // One notice for the department is enough. It names no employee, as the edit moves nobody.
    expect(told()).toEqual([{ employeeId: null, departmentId }]);
  });

  test("a new department that lacks something isn't made at all", async () => {
    const member = await person("department");
    // Takes the end of the day out, so that the hours are refused after the department itself has
    // been inserted.
    const { dayEndTime, ...incomplete } = hours;
    const create = (form: DepartmentForm) =>
      service.createDepartment({ name: "New", personalSettings: everywhere, ...form });
    expect(await create(incomplete)).toMatchObject({ status: "DEPARTMENT_ADD_ERROR_NOT_CREATE_SCHEDULE" });
    // Here the department, its hours and its rules are made before the unknown member fails.
    expect(await create({ ...hours, forAssigneeEmp: [member, 777] })).toMatchObject({
      status: "ERROR_NOT_FOUND",
    });
    expect(await models.Department.table.count()).toBe(0);
    expect([await sourceOf(member), await rulesOf({ employeeId: member })]).toEqual(["department", []]);
    // The name "New" is free only because neither attempt above has left a department behind. The
    // same name is refused right after this one has succeeded.
    expect(await create({ ...hours, forAssigneeEmp: [member] })).toMatchObject({ status: "OK" });
    expect(await create(hours)).toMatchObject({ status: "ERROR_ALREADY_EXIST", data: { name: "New" } });
  });

  test("an edit leaves whatever it doesn't name, and makes missing hours once they are whole", async () => {
    const id = await add({ comment: "ground floor", isFlexitime: true });
    const before = dataOf(await service.pullDepartment(id));
    told();
    const edit = (departmentInfo: DepartmentForm) =>
      service.editDepartment({ departmentId: id, departmentInfo });
    expect(await edit({ name: "Shop", dayStartTime: 19 * hour })).toMatchObject({ status: "OK" });
    // The later keys win over `before`: apart from the name, the start of the day and the time of
    // the change, everything has to be as it was.
    expect(dataOf(await service.pullDepartment(id))).toMatchObject({
      ...before,
      updatedAt: expect.anything(),
      name: "Shop",
      schedule: { ...hours, dayStartTime: 19 * hour },
    });
    // Neither rules nor members were named, so the doors have nothing to learn.
    expect(told()).toEqual([]);
    // The first index is the parent, 0 for the top of the tree, and the second the place among its
    // children. A start at 19 hours lies after the end at 18, which makes a night shift.
    expect(dataOf(await service.pullAllDepartments())[0]).toMatchObject({
      0: { id, schedule: { isNightShift: true } },
    });

    await models.Schedule.table.delete({ departmentId: id });
    expect(dataOf(await service.pullAllDepartments())[0]?.[0]).not.toHaveProperty("schedule");
    // An edit that names no hours succeeds without a schedule, and doesn't try to make one.
    expect(await edit({ comment: null })).toMatchObject({ status: "OK" });
    // With nothing stored to fill the gaps, a start alone isn't enough for a new schedule.
    expect(await edit({ dayStartTime: 0 })).toMatchObject({ status: "ERROR_INVALID_DATA" });
    expect(await edit(hours)).toMatchObject({ status: "OK" });
    expect(dataOf(await service.pullDepartment(id)).schedule).toMatchObject(hours);
  });

  test("a department leaves its place to those below it, and its members without access", async () => {
    const top = await add();
    const [follower, other] = [await person(), await person()];
    const id = await add({ parentId: top, forAssigneeEmp: [follower, other] });
    const child = await add({ parentId: id });
    // Now one member follows the department, and the other one has rules of their own while still
    // belonging to it.
    await models.Parameter.replaceAccess({ employeeId: other }, everywhere as never);
    told();
    // Fails one call only, so the second deletion below runs against the real method.
    vi.spyOn(models.Parameter, "replaceAccess").mockResolvedValueOnce(
      failure("UNEXPTED_ERROR", "No database"),
    );
    expect(await service.deleteDepartment(id)).toMatchObject({ message: "No database" });
    // The failed deletion has left the department in place.
    expect(await service.pullDepartment(id)).toMatchObject({ status: "OK" });
    expect(await service.deleteDepartment(id)).toMatchObject({ status: "OK" });
    expect(dataOf(await service.pullDepartment(child)).parentId).toBe(top);
    expect(await rulesOf({ employeeId: follower })).toEqual([[null, "never"]]);
    // Rules of their own outlive the department. Only the follower, who had none, is left with
    // "never".
    expect(await rulesOf({ employeeId: other })).toEqual([[null, "ever"]]);
    // One notice for each of the two members, and none from the attempt that failed.
    expect(told()).toHaveLength(2);
    expect(await service.deleteDepartment(id)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });
});
