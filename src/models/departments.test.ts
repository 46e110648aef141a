/*
 * Drives the department models of a shared test database through their public calls and checks the
 * answers, the stored rows and the events raised. The suite is handed to `onBothEngines`, and its
 * tests share one set of models and one listener on `Department`. Before each test the departments
 * and employees are emptied and the events heard so far are taken away, so a test builds all it
 * needs through `add` and `addMember`. Failures of the database are played by making a table
 * method reject once.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { listenTo } from "../../test/support/events.ts";
import { noHours } from "../../test/support/hours.ts";
import { dataOf } from "../../test/support/results.ts";
import type { Models } from "./registry.ts";

/**
 * In milliseconds, as are the other times of the shift: 20 * hour is 72,000,000.
 */
const hour = 3_600_000;
/**
 * The shift runs over midnight, from 20:00 to 8:00, so its end is a smaller number than its start.
 * `startLate` is 15 minutes, which tells this schedule from the variant with 0 further down.
 */
const nightShift = {
  ...noHours,
  dayStartTime: 20 * hour,
  dayEndTime: 8 * hour,
  lunchEndTime: hour,
  startLate: 900_000,
};

onBothEngines((database) => {
  let models: Models;
  let Department: Models["Department"];
  let heard: ReturnType<typeof listenTo>;

  beforeAll(() => {
    ({ models } = database);
    Department = models.Department;
    // Listens once for the whole suite; what the setup of one test raises must be taken away
    // before the next.
    heard = listenTo(Department);
  });
  beforeEach(async () => {
    await Department.empty();
    await models.Employee.empty();
    heard.take();
  });

  // A kind of access is filled in because creation is refused without one. `props` comes last, so
  // a test can override it.
  async function add(name: string, props: object = {}): Promise<number> {
    return dataOf(await Department.createDepartment({ name, accessTypeSource: "allow", ...props })).id;
  }

  async function addMember(
    fullName: string,
    accessTypeSource: string,
    ...departments: number[]
  ): Promise<number> {
    // Goes straight to the table, so no method of the `Employee` model takes part in the setup.
    const { id } = await models.Employee.table.insert({ fullName, accessTypeSource });
    // One after another, so that memberships are created in the order in which the departments are
    // named; the test that reads memberships builds on a known order.
    for (const department of departments)
      await models.DepartmentsHasEmployee.connectionWorkerToDepartment(id, department);
    return id;
  }

  // Anna follows the department and Boris has a rule of his own, so only Anna may change.
  test("who followed the rules of a deleted department keeps a single rule, that denies everything", async () => {
    const { Employee, Parameter } = models;
    const id = await add("Office");
    await Parameter.changeAccess({ departmentId: id, accessTypeSource: "ever", isWorkZone: "yes" });
    const follower = await addMember("Anna", "department", id);
    const colleague = await addMember("Boris", "allow", id);
    const own = { employeeId: colleague, accessTypeSource: "ever", isWorkZone: "yes" };
    await Parameter.changeAccess(own);
    await Parameter.changeAccess({ employeeId: follower, accessTypeSource: "department" });
    // Attached after the setup, so that only the deletion is heard.
    const events = listenTo(Employee);

    // The members are switched first, while the department and its memberships still stand; the
    // department itself goes second.
    expect(await Employee.deleteDepartment(id)).toMatchObject({ status: "OK" });
    expect(await Department.deleteDepartment(id)).toMatchObject({ status: "OK", data: 1 });
    // One event for two members: Boris, whose access doesn't depend on the department, causes
    // none.
    expect(events.take()).toEqual(["PARAMETER_UPDATE OK"]);
    expect(events.results).toMatchObject([{ data: { employeeId: follower } }]);
    expect(await Employee.pullProps()).toMatchObject({
      data: [{ accessTypeSource: "allow" }, { accessTypeSource: "allow" }],
    });
    // Anna was inserted first and has the lower id, so sorting by `employeeId` puts her rule
    // before that of Boris.
    const rules = await Parameter.table.find({ order: [["employeeId", "ASC"]] });
    const everywhere = { entityId: null, departmentId: null, activePeriodMask: null };
    expect(rules).toMatchObject([
      { ...everywhere, employeeId: follower, accessTypeSource: "never", isWorkZone: "no" },
      { ...everywhere, ...own },
    ]);
    expect(rules).toHaveLength(2);
    expect(await Employee.deleteDepartment(id)).toMatchObject({ status: "ERROR", data: [] });
  });

  test("a member whose new rule can't be written keeps the old ones, and nobody hears of it", async () => {
    const { Employee, Parameter } = models;
    const id = await add("Office");
    const employeeId = await addMember("Anna", "department", id);
    await Parameter.changeAccess({ employeeId, accessTypeSource: "ever" });
    const events = listenTo(Employee);
    // Only the next `insertAll` rejects; the setup above is already done and can't use it up.
    vi.spyOn(Parameter.table, "insertAll").mockRejectedValueOnce(new Error("disk full"));
    expect(await Employee.deleteDepartment(id)).toMatchObject({ status: "UNEXPTED_ERROR" });
    // Both the kind of access and the old rule have to survive: either of them changed alone would
    // leave Anna with access that fits neither state.
    expect(await Employee.pullProps(employeeId)).toMatchObject({ data: { accessTypeSource: "department" } });
    expect(await Parameter.getByEmployee(employeeId)).toMatchObject({ data: [{ accessTypeSource: "ever" }] });
    expect(events.take()).toEqual([]);
  });

  test("a department is read with its rules and its first schedule", async () => {
    const { Parameter, Schedule } = models;
    const [yard = 0, office = 0] = [await add("Yard"), await add("Office", { comment: "upstairs" })];
    await Parameter.changeAccess({ departmentId: office, accessTypeSource: "ever" });
    // The body names the yard, the second argument the office. The argument wins, as the expected
    // record and the yard without a schedule show.
    await Schedule.createSchedule({ ...nightShift, departmentId: yard } as never, office);
    // A second schedule of the same department, told apart by `startLate`: reading must go on
    // answering the first one, with 900,000.
    await Schedule.createSchedule({ ...nightShift, startLate: 0 }, office);
    const record = {
      id: office,
      name: "Office",
      comment: "upstairs",
      parentId: 0,
      isFlexitime: false,
      parameters: [{ accessTypeSource: "ever" }],
      schedule: { ...nightShift, departmentId: office },
    };
    expect(await Department.readDepartments(office)).toMatchObject({ data: record });
    // The yard was created first but comes second, because lists are sorted by name. Without rules
    // it has an empty list, not a missing one.
    expect(dataOf(await Department.readDepartments())).toMatchObject([record, { id: yard, parameters: [] }]);
    // The key itself must be absent; one that holds undefined would fail here.
    expect(dataOf(await Department.readDepartments(yard))).not.toHaveProperty("schedule");
    const [listed] = dataOf(await Department.listDepartments(false));
    expect(listed).toMatchObject({ id: office, schedule: nightShift });
    expect(listed).not.toHaveProperty("parameters");
    expect(await Department.readDepartmentsReport([])).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
    expect(await Department.readDepartments(777)).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });

    // Both schedules of the office are changed, hence 2, although reading shows only the first.
    expect(await Schedule.changeData({ ...nightShift, endLate: 60_000 }, office)).toMatchObject({
      data: [2],
    });
    expect(await Schedule.getSheduleByDepId(office)).toMatchObject({ data: { endLate: 60_000 } });
    expect(await Schedule.changeData(nightShift, yard)).toMatchObject({ status: "ERROR", data: [0] });
    expect(await Schedule.getSheduleByDepId(yard)).toMatchObject({ status: "UNEXPTED_ERROR" });
    const { lunchEndTime, ...incomplete } = nightShift;
    const refused = { status: "ERROR_INVALID_DATA" };
    expect(await Schedule.createSchedule(incomplete as never, yard)).toMatchObject(refused);
    expect(await Schedule.changeData(incomplete as never, office)).toMatchObject(refused);
  });

  test("a name is given once, but letter case counts", async () => {
    // Started together on purpose: the second "Office" has to find the row of the first, which
    // works only if looking up and inserting aren't interleaved between calls.
    const results = await Promise.all(
      ["Office", "Office", "office"].map((name) =>
        Department.createDepartment({ name, personalSettings: { accessType: "entity" } }),
      ),
    );
    expect(results).toMatchObject([
      { status: "OK", data: { accessTypeSource: "entity" } },
      {
        status: "ERROR_ALREADY_EXIST",
        message: "Department already Office exists",
        data: { name: "Office" },
      },
      { status: "OK" },
    ]);
    expect(await Department.createDepartment({ name: "Yard" })).toMatchObject({
      status: "ERROR_INVALID_DATA",
    });
    expect(await Department.createDepartment({} as never)).toMatchObject({ status: "ERROR_INVALID_DATA" });
    const refused = "CREATE ERROR_INVALID_DATA";
    // Four events for five calls: the duplicate name is answered without one, while the two
    // refused rows are announced as failures.
    expect(heard.take()).toEqual(["CREATE OK", "CREATE OK", refused, refused]);
  });

  test("a change keeps what it doesn't name, but not without a name and a kind of access", async () => {
    const id = await add("Office", { comment: "upstairs", parentId: 5, isFlexitime: true });
    // Names two kinds of access at once; for a change the one in the settings wins, so "entity" is
    // stored.
    const change = { name: "Hall", accessTypeSource: "allow", personalSettings: { accessType: "entity" } };
    expect(await Department.changeData(change, id)).toMatchObject({ status: "OK", data: [1] });
    expect(await Department.readDepartments(id)).toMatchObject({
      data: { name: "Hall", accessTypeSource: "entity", comment: "upstairs", parentId: 5, isFlexitime: true },
    });
    expect(await Department.changeData({ name: "Hall" }, id)).toMatchObject({ status: "ERROR_INVALID_DATA" });
    expect(await Department.changeData(change, 777)).toMatchObject({ status: "ERROR", data: [0] });
  });

  test("the departments below one are found generation by generation, even in a circle", async () => {
    const top = await add("1");
    const [left = 0, right = 0] = [await add("2", { parentId: top }), await add("3", { parentId: top })];
    const last = await add("4", { parentId: left });
    const circle = [await add("5"), await add("6")];
    const [first = 0, second = 0] = circle;
    // Neither id is known before both departments exist, so the circle is closed afterwards,
    // directly in the table.
    await Department.table.update({ parentId: second }, { id: first });
    await Department.table.update({ parentId: first }, { id: second });
    expect(await Department.getSubtreeIds(String(top))).toEqual([top, left, right, last]);
    // The circle is missing: its two departments have only each other as parents, so no path from
    // 0 leads to them.
    expect(await Department.getSubtreeIds(0)).toEqual([0, top, left, right, last]);
    expect(await Department.getSubtreeIds(second)).toEqual([second, first]);
    // The starting id is part of the answer even if no department has it.
    expect(await Department.getSubtreeIds(777)).toEqual([777]);

    const moved = "Update parentId department done successfully";
    // The last department has no children, so nothing moves: still OK, but without `data`. The
    // next call moves the two children of the top one.
    expect(await Department.changeParent(last, 0)).toEqual({ status: "OK", message: moved });
    expect(await Department.changeParent(top, 0)).toMatchObject({ message: moved, data: [2] });
    expect(await Department.getSubtreeIds(top)).toEqual([top]);
  });

  test("reports get the members of a department as texts, narrowed by a list", async () => {
    const { DepartmentsHasEmployee } = models;
    const office = await add("Office");
    const lab = await add("Lab", { parentId: office });
    const [anna, boris] = [
      await addMember("Anna", "allow", office, lab),
      await addMember("Boris", "allow", lab),
    ];
    const pull = (params: object) =>
      DepartmentsHasEmployee.pullEmployees({ DepartmentId: office, ...params });
    expect(await pull({})).toEqual([`${anna}`]);
    // Anna comes twice, once for each of her memberships: duplicates aren't removed.
    expect(await pull({ includeSubDepartments: true })).toEqual([anna, anna, boris].map(String));
    expect(await pull({ includeSubDepartments: true, sEmployeesId: [boris] })).toEqual([`${boris}`]);
    // An empty list leaves nobody; it doesn't count as a missing filter.
    expect(await pull({ sEmployeesId: [] })).toEqual([]);
    // With department "0" the list comes back as it was given, as numbers and without a look at
    // whether such employees exist.
    expect(await pull({ DepartmentId: "0", sEmployeesId: [5, 7] })).toEqual([5, 7]);
    expect(await pull({ DepartmentId: undefined })).toBeUndefined();
    // Here the failure reaches the caller as a rejection that carries a status, not as an answer.
    vi.spyOn(DepartmentsHasEmployee.table, "findAll").mockRejectedValueOnce(new Error("gone"));
    await expect(pull({})).rejects.toMatchObject({ status: "UNEXPTED_ERROR", message: "gone" });
  });

  test("memberships are read by department, and end all at once", async () => {
    const { DepartmentsHasEmployee } = models;
    const [office = 0, lab = 0] = [await add("Office"), await add("Lab")];
    expect(await DepartmentsHasEmployee.readWorkersToDepartment()).toMatchObject({
      status: "ERROR_NOT_FOUND",
    });
    const anna = await addMember("Anna", "allow", office, lab);
    const boris = await addMember("Boris", "allow", office);
    const all = await DepartmentsHasEmployee.readWorkersToDepartment();
    // Boris was connected last and comes first.
    expect(all).toMatchObject({ data: [{ employeeId: boris }, { employeeId: anna }, { employeeId: anna }] });
    // One row after skipping one: of Boris and Anna that is Anna, while the total still counts
    // both.
    const page = await DepartmentsHasEmployee.readWorkersToDepartmentReport(office, 1, 1);
    expect(page).toMatchObject({ data: { result: [{ employeeId: anna }], recordsTotal: 2 } });
    expect(await DepartmentsHasEmployee.readWorkersToDepartmentReport(office, 10)).toMatchObject({
      data: { result: { length: 2 }, recordsTotal: 2 },
    });
    expect(await DepartmentsHasEmployee.deleteConnection(anna)).toMatchObject({ status: "OK", data: 2 });
    expect(await DepartmentsHasEmployee.deleteConnection(anna)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    // A department without members is answered with an empty list, unlike the read of an empty
    // table at the start of this test.
    expect(await DepartmentsHasEmployee.readWorkersToDepartment(lab)).toMatchObject({
      status: "OK",
      data: [],
    });
    expect(await DepartmentsHasEmployee.connectionWorkerToDepartment(777, lab)).toMatchObject({
      status: "ERROR",
    });
  });
});
