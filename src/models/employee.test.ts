/*
 * Checks the `Employee` model against a database: adding and removing people, the events this
 * raises, and the lists, timesheets and pickers that read them. Each test starts from emptied
 * tables and an emptied record of events. Most tests then insert rows straight through the tables,
 * past the model's own checks and events, and read them back through the model. `dataOf` takes the
 * data out of an answer, and `heard.take()` returns the events since the last take, so its place
 * among the calls matters.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { listenTo } from "../../test/support/events.ts";
import { dataOf } from "../../test/support/results.ts";
import type { NewEmployee } from "./employee.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let models: Models;
  let Employee: Models["Employee"];
  let heard: ReturnType<typeof listenTo>;

  beforeAll(() => {
    ({ models } = database);
    Employee = models.Employee;
    heard = listenTo(Employee);
  });
  // Memberships aren't named here because they cascade from employees and departments. The events
  // are taken last, so that whatever the emptying raises isn't counted in the test.
  beforeEach(async () => {
    await Employee.empty();
    await models.Department.empty();
    await models.Entity.empty();
    heard.take();
  });

  // Inserts past `Employee.add`, so namesakes and names with odd blanks can be stored and no
  // CREATE is heard. Memberships are inserted in the order of the arguments, which tests about a
  // person's first department rely on.
  async function add(
    fullName: string,
    props: Partial<NewEmployee> = {},
    ...departments: number[]
  ): Promise<number> {
    // `props` comes last, so a test can override any of these defaults, such as `state: 2` for a
    // removed person.
    const employee = { fullName, accessTypeSource: "allow", isGuest: false, state: 1, ...props };
    const { id: employeeId } = await Employee.table.insert(employee);
    for (const departmentsId of departments)
      await models.DepartmentsHasEmployee.table.insert({ employeeId, departmentsId });
    return employeeId;
  }

  async function addDepartment(name: string, parentId = 0): Promise<number> {
    return (await models.Department.table.insert({ name, accessTypeSource: "entity", parentId })).id;
  }

  // Takes `unknown` because the lists under test have different row types that share just
  // `fullName`.
  const names = (employees: unknown) => (employees as { fullName: string }[]).map(({ fullName }) => fullName);

  // Somebody is refused when a stored person in the same state has a name that contains the new
  // one: " Alpha " is trimmed and found in "Alpha Beta", but "Alpha Beta" isn't in "Alpha". A
  // missing short name matches only an empty one, so it passes beside "Al", whereas "A" is found
  // in it. Being a guest makes no difference, letter case and ё or е don't either, and `_` and the
  // backslash are plain characters.
  test.each<[Partial<NewEmployee>, Partial<NewEmployee>, boolean]>([
    [{ fullName: "Alpha Beta" }, { fullName: " Alpha " }, true],
    [{ fullName: "Alpha" }, { fullName: "Alpha Beta" }, false],
    [{ fullName: "Alpha", state: 2 }, { fullName: "Alpha" }, false],
    [{ fullName: "Alpha", isGuest: false }, { fullName: "Alpha", isGuest: true }, true],
    [{ fullName: "Alpha", shortName: "Al" }, { fullName: "Alpha" }, false],
    [{ fullName: "Alpha", shortName: "Al" }, { fullName: "Alpha", shortName: "A" }, true],
    [{ fullName: "Alpha" }, { fullName: "Al_ha" }, false],
    [{ fullName: "Иванов Иван" }, { fullName: "ИВАНОВ ИВАН" }, true],
    [{ fullName: "Пётр" }, { fullName: "ПЕТР" }, true],
    [{ fullName: "Петр" }, { fullName: "Пётр" }, true],
    [{ fullName: "Al\\pha" }, { fullName: "Al\\pha" }, true],
  ])("beside %j, adding %j is refused: %s", async (stored, added, isRefused) => {
    // Both people get state 1 unless the row says otherwise, since a different state alone lets a
    // namesake in.
    const employee = { accessTypeSource: "allow", state: 1 };
    await Employee.add({ ...employee, ...stored } as NewEmployee);
    const { status } = await Employee.add({ ...employee, ...added } as NewEmployee);
    expect(status).toBe(isRefused ? "ERROR_ALREADY_EXIST" : "OK");
    // `add` returns the refusal before it raises anything, so the listeners hear just the first
    // CREATE.
    expect(heard.take()).toEqual(isRefused ? ["CREATE OK"] : ["CREATE OK", "CREATE OK"]);
  });

  test("whom an older version has stored with a wide blank isn't added again", async () => {
    // The name holds an em space. `add` would store a single plain blank, but it looks for
    // namesakes by the name as it was sent, so it finds this row. The row needs the short name ""
    // because that is what is searched for when none is sent.
    const fullName = "Berg\u2003Anna";
    await add(fullName, { shortName: "" });
    expect(await Employee.add({ fullName, state: 1 } as NewEmployee)).toMatchObject({
      status: "ERROR_ALREADY_EXIST",
    });
  });

  test("somebody is added, changed, removed and comes back, and the listeners hear of it", async () => {
    const personalSettings = { accessType: "entity" };
    // `birthdayUnixTime` and `personalSettings` are no columns: `add` turns them into `birthday`
    // and `accessTypeSource`. The id that is sent must not be used, which leaves 777 as an id that
    // nobody has in the calls below.
    const form = { fullName: "Anna Berg", birthdayUnixTime: 5, imgDist: "a.png", personalSettings, id: 777 };
    const added = dataOf(await Employee.add(form));
    // `add` itself fills in the empty short name and position; the other values come from the
    // table.
    const defaults = {
      shortName: "",
      position: "",
      isGuest: true,
      state: 0,
      inGroup: false,
      personalRate: 0,
    };
    expect(added).toMatchObject({ ...defaults, birthday: 5, accessTypeSource: "entity" });
    const { id } = added;
    expect(id).not.toBe(777);

    // `changeData` picks the fields it accepts, and `state` isn't among them, so the 2 is dropped
    // and the state stays 0. A null birthday clears the stored one, while the photo, which isn't
    // mentioned, stays.
    const change = {
      fullName: "Anna Holm",
      birthdayUnixTime: null,
      state: 2,
      personalSettings: { accessType: "allow" },
    };
    expect(await Employee.changeData(change, id)).toMatchObject({ status: "OK", data: [1] });
    expect(await Employee.pullProps(id)).toMatchObject({
      data: { fullName: "Anna Holm", birthday: null, imgDist: "a.png", state: 0, accessTypeSource: "allow" },
    });
    // No row has this id, so 0 rows change. The answer is an error, yet it is still raised as an
    // UPDATE event.
    expect(await Employee.changeData(change, 777)).toMatchObject({ status: "ERROR", data: [0] });
    // Without `personalSettings` the kind of access is undefined in the update, and the stored
    // "allow" must survive.
    await Employee.changeData({ fullName: "Anna" }, id);
    expect(await Employee.pullProps(id)).toMatchObject({ data: { accessTypeSource: "allow" } });
    expect(await Employee.delete(id)).toMatchObject({ status: "OK", data: [1] });
    // Unlike a failed change, this returns before the event is raised, so no DELETE ERROR is
    // expected below.
    expect(await Employee.delete(777)).toEqual({ status: "ERROR", message: "No found employee." });
    // There is neither `accessTypeSource` nor `personalSettings`, and a person can't be stored
    // without a kind of access. The insert throws, and the failure handler raises the event.
    expect(await Employee.add({ fullName: "Nobody" })).toMatchObject({ status: "ERROR_INVALID_DATA" });
    const failed = ["CREATE ERROR_INVALID_DATA"];
    const changes = ["UPDATE OK", "UPDATE ERROR", "UPDATE OK", "DELETE OK"];
    expect(heard.take()).toEqual(["CREATE OK", ...changes, ...failed]);

    // Restoring always sets state 1, even for this person, who had state 0 before the removal.
    expect(await Employee.restore(id)).toMatchObject({ status: "OK", data: id });
    expect(await Employee.restore(777)).toMatchObject({ status: "ERROR" });
    // The answer is the row as read before the update, so it still names the photo that the next
    // read shows as null.
    expect(await Employee.deleteAvatar(id)).toMatchObject({ status: "OK", data: { imgDist: "a.png" } });
    expect(await Employee.pullProps(id)).toMatchObject({ data: { imgDist: null, state: 1 } });
    // Neither restoring nor clearing the photo raises an event.
    expect(heard.take()).toEqual([]);
  });

  test("a person's records hold cards, rules and departments with theirs", async () => {
    const { Entity, Identifier, Parameter } = models;
    const zone = await Entity.table.insert({ name: "Office", state: 1 });
    const removed = await Entity.table.insert({ name: "Old yard", state: 2 });
    // The awaits run in turn, so Lab gets the lower id. The person joins Office first, which shows
    // that the departments below aren't listed by ascending id.
    const [lab = 0, office = 0] = [await addDepartment("Lab"), await addDepartment("Office")];
    const id = await add("Anna Berg", {}, office, lab);
    const other = await add("Boris Zorn", { state: 2 }, lab);
    const card = await Identifier.table.insert({ number: "000000C2448A", pinCode: 1234, employeeId: id });
    // One rule of the person's own, then three of Lab: for an entity in use, for a removed one and
    // for none. The two reads below sort them differently.
    const rules = [
      { employeeId: id, accessTypeSource: "ever" },
      { departmentId: lab, entityId: zone.id },
      { departmentId: lab, entityId: removed.id },
      { departmentId: lab },
    ];
    await Parameter.table.insertAll(rules);

    // Here the three rules of Lab all come under `entities`, even those with a removed entity or
    // none.
    const detailed = dataOf(await Employee.readData(id));
    expect(detailed).toMatchObject({
      fullName: "Anna Berg",
      identifiers: [{ id: card.id }],
      parameters: [rules[0]],
      selectedDepartments: [{ departmentsId: office }, { departmentsId: lab }],
      departmentsInfo: [
        { name: "Office", entities: [] },
        { name: "Lab", entities: rules.slice(1) },
      ],
    });
    // The text of the whole answer is searched, so a PIN code at any depth would be noticed.
    expect(JSON.stringify(detailed)).not.toContain("pinCode");
    // Without an id everybody comes, including Boris in state 2, and the person added later is
    // first.
    expect(dataOf(await Employee.readData())).toMatchObject([{ id: other }, detailed]);

    // The full records do carry the PIN code. They leave out the rule of the removed entity and
    // put the rule without an entity under `parameters`.
    const full = dataOf(await Employee.pullAllFullInfo(id));
    expect(full).toMatchObject({
      identifiers: [{ pinCode: 1234 }],
      departmentsInfo: [
        { props: { id: office }, entities: [], parameters: [] },
        { props: { id: lab }, entities: [{ parameters: rules[1], props: zone }], parameters: [rules[3]] },
      ],
    });
    expect(full).not.toHaveProperty("selectedDepartments");
    // Boris, being removed, is missing when nobody is asked for by id, but comes when his id is
    // listed.
    expect(dataOf(await Employee.pullAllFullInfo())).toEqual([full]);
    expect(dataOf(await Employee.pullAllFullInfo(null, [id, other]))).toMatchObject([{ id: other }, full]);
    const nobody = { status: "ERROR_NOT_FOUND", message: "Empty employees list", data: [] };
    // An empty list of ids means nobody, not everybody. An id that is no number gets the same
    // answer.
    expect(await Employee.pullAllFullInfo(null, [])).toEqual(nobody);
    expect(await Employee.readData("x")).toEqual(nobody);

    // The card's id may come as text. A card that isn't the person's is refused, but the answer
    // still holds the person's record.
    expect(await Employee.checkInCode(id, String(card.id))).toMatchObject({ status: "OK", data: detailed });
    expect(await Employee.checkInCode(id, 777)).toMatchObject({
      status: "ERROR_INVALID_ACCESS",
      data: detailed,
    });
    expect(await Employee.checkInCode(other, card.id)).toEqual({
      status: "ERROR_NOT_FOUND",
      message: "Employee  havn't any identifiers.",
    });
    expect(await Employee.checkInCode(777, card.id)).toMatchObject({ data: [777, card.id] });
  });

  // Each case is spread over this page, so it states only what differs.
  const page = { limit: 10, offset: 0, order: [], whereLike: "" };
  // Without a usable order, people come as they were added; a column or direction that isn't
  // accepted falls back to that instead of failing. In the last case no state is both 2 and below
  // 0, yet Boris is expected, so the second condition must not narrow the list.
  test.each<[string, object, string[]]>([
    ["all, the oldest first", {}, ["Cleo", "Anna", "Boris", "Gast"]],
    ["sorted", { order: [["fullName", "DESC"]] }, ["Gast", "Cleo", "Boris", "Anna"]],
    ["a page", { order: [["fullName", "asc"]], limit: 2, offset: 1 }, ["Boris", "Cleo"]],
    ["not by what can't be sorted by", { order: [["imgDist", "asc"]] }, ["Cleo", "Anna", "Boris", "Gast"]],
    ["nor in an unknown direction", { order: [["fullName", "up"]] }, ["Cleo", "Anna", "Boris", "Gast"]],
    ["found by any text", { whereLike: "PARTmen" }, ["Boris"]],
    [
      "guests",
      {
        where: [
          ["isGuest", "=", true],
          ["state", "!=", 2],
        ],
      },
      ["Gast"],
    ],
    [
      "removed",
      {
        where: [
          ["state", "=", 2],
          ["state", "<", 0],
          ["sex", "=", 1],
        ],
      },
      ["Boris"],
    ],
  ])("the employees screen shows %s", async (_, query, expected) => {
    await add("Cleo");
    await add("Anna", { sex: 0 });
    // His kind of access is the one text that contains "PARTmen" in any letter case.
    await add("Boris", { state: 2, accessTypeSource: "department" });
    await add("Gast", { isGuest: true });
    const { employeesList, ...totals } = dataOf(await Employee.pull({ ...page, ...query }));
    expect(names(employeesList)).toEqual(expected);
    // Just the paged case sets a limit. Its filtered total stays 4 although 2 names are shown;
    // elsewhere the total equals the number of names.
    const isPage = "limit" in query;
    expect(totals).toEqual({ qtyEmployeesInDB: 4, qtyEmployeesFilteredInDB: isPage ? 4 : expected.length });
  });

  test("the employees screen tells when a page is empty, incomplete or can't be read", async () => {
    expect(await Employee.pull(page)).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
    // `order` is missing here, which is refused as a wrong parameter before the empty table
    // matters.
    expect(await Employee.pull({ limit: 1, offset: 0, whereLike: "" })).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
    await add("Anna");
    // Fails a single call, after which the real method works again. The error of a nested read
    // must come out as an answer, not as an exception.
    vi.spyOn(models.Identifier.table, "referring").mockRejectedValueOnce(new Error("gone"));
    expect(await Employee.pull(page)).toEqual({ status: "ERROR", message: "Error gone", data: [] });
  });

  // Lab lies under Office: Cleo is in Lab, Anna and the removed Boris are in Office, and Gast is
  // in neither.
  test("short lists are narrowed by state, department and ids", async () => {
    const office = await addDepartment("Office");
    const lab = await addDepartment("Lab", office);
    const cleo = await add("Cleo", {}, lab);
    const anna = await add("Anna", {}, office);
    const boris = await add("Boris", { state: 2 }, office);
    await add("Gast", { isGuest: true });
    // The reads start while this array is built and are awaited later, which works because none of
    // them writes. The last flag differs by method: in `readShortDataToDepartment` it adds
    // departments below, so Cleo appears; in `readShortDataEmployeesList` it adds removed people,
    // so Boris does. Department 0 and an empty list of ids don't narrow, and the offset "all"
    // overrides the limit of 1.
    const lists = [
      [Employee.readShortData(), ["Anna", "Cleo", "Gast"]],
      [Employee.readShortData(null, { where: { isGuest: true } }), ["Gast"]],
      [Employee.readShortData(boris), ["Boris"]],
      [Employee.readShortDataToDepartment({}, office, true), ["Anna", "Boris", "Cleo"]],
      [Employee.readShortDataToDepartment({ where: [["state", "!=", 2]] }, office), ["Anna"]],
      [Employee.readShortDataToDepartment(null, 0), ["Anna", "Boris", "Cleo", "Gast"]],
      [Employee.readShortDataEmployeesList([], office, true), ["Anna", "Boris"]],
      [Employee.readShortDataEmployeesList([cleo, boris], 0, false), ["Cleo"]],
      [Employee.readDataReport({ departmentId: `${office}` }), ["Anna"]],
      [
        Employee.readDataReport({ includeDeletedPersons: true, offset: "all", limit: 1 }),
        ["Anna", "Boris", "Cleo", "Gast"],
      ],
      [Employee.readDataReport({ employeeIdArr: [anna, cleo], offset: "1", limit: "1" }), ["Cleo"]],
    ] as const;
    for (const [list, expected] of lists) {
      const data: object = dataOf<object>(await list);
      // The reports wrap their people in `employees`, the other lists are plain arrays.
      expect(names("employees" in data ? data.employees : data)).toEqual(expected);
    }
    expect(await Employee.readShortData(777)).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
    // A state that is no number is ignored, so the removed Boris comes too.
    expect(await Employee.readEmployeesIds({ depId: office, state: "x" })).toMatchObject({
      data: [boris, anna],
    });
    expect(await Employee.readEmployeesIds({ depId: office, state: 1 })).toMatchObject({ data: [anna] });
    expect(await Employee.readEmployeesIds({ state: "1" })).toMatchObject({ data: { length: 1 } });
  });

  // Archive is created after Lab but comes first, so the groups follow the names of the
  // departments. Boris is in both and appears once, under Lab, which he joined first.
  test("a timesheet is grouped by each person's first department, and ends with those who have none", async () => {
    const [lab = 0, archive = 0] = [await addDepartment("Lab"), await addDepartment("Archive", 0)];
    await add("Anna");
    await add("Boris", {}, lab, archive);
    await add("Cleo", {}, archive);
    const dora = await add("Dora", { state: 2 }, archive);
    const reason = await models.ReasonsLockMode.table.insert({ fullTitel: "Holiday", abbreviation: "H" });
    const period = {
      dateFrom: 0,
      dateTo: 1,
      status: false,
      substatus: 4,
      employeeId: dora,
      reasonId: reason.id,
    };
    await models.EmployeesLockMode.table.insert(period);
    const sheet = { sDepartmentId: "0", groupByDepartments: true };
    const { generalInfo, recordsTotal } = dataOf(await Employee.readDataReportTest(sheet));
    expect(names(generalInfo)).toEqual(["Cleo", "Dora", "Boris", "Anna"]);
    // The counts follow the order of the names above, so the 1 belongs to Dora.
    expect(generalInfo.map(({ lockModes }) => lockModes.length)).toEqual([0, 1, 0, 0]);
    expect(recordsTotal).toBe(4);
    // Without removed people Archive has Boris and Cleo. Offset 1 leaves Cleo, while the total of
    // 2 ignores the page; offset 2 is past the end and answers a failure.
    const some = { sDepartmentId: archive, deleteEmployeeFlag: false, offset: 1, limit: 5 };
    const second = dataOf(await Employee.readDataReportTest(some));
    expect([names(second.generalInfo), second.recordsTotal]).toEqual([["Cleo"], 2]);
    expect(await Employee.readDataReportTest({ ...some, offset: 2 })).toEqual({
      status: "ERROR_NOT_FOUND",
      message: "Empty employees list",
    });
  });

  // All four have the same number, so the name alone decides. The two spellings of one name count
  // as shared, Anna shares hers with nobody, and the guest gets no number despite his name.
  test("short lists have the numbers of employees who share a name, and no others", async () => {
    const personalNumber = "17";
    await add("Anna", { personalNumber });
    const namesakes = [await add("Пётр", { personalNumber }), await add("ПЕТР", { personalNumber })];
    await add("Пётр", { personalNumber, isGuest: true });
    const numbered = dataOf(await Employee.readShortData()).filter((person) => person.personalNumber);
    // Compared as sets, since the order of people with equal names isn't part of the rule.
    expect(new Set(numbered.map(({ id }) => id))).toEqual(new Set(namesakes));
  });

  test("the department editor finds people in whatever letter case, and counts them once", async () => {
    const [office = 0, lab = 0] = [await addDepartment("Office"), await addDepartment("Lab")];
    // Each person covers one case: two departments, no department, a match by position only, and a
    // removed person.
    const ids = [
      await add("Żaneta", {}, office, lab),
      await add("Жанна Ли", { personalNumber: "7" }),
      await add("Anna", { position: "ЖАННА" }, lab),
      await add("Жанна", { state: 2 }),
    ];
    const query = { selectedEmployees: ids, whereLike: "", limit: 10, offset: 0 };
    const chosen = dataOf(await Employee.readShortDataEmployees(query));
    // Four records but three people: Żaneta has a record for each of her departments, and the
    // removed Жанна isn't counted.
    expect(chosen.recordsQty).toBe(3);
    expect(chosen.records.map((record) => [record.fullName, record.departmentName])).toEqual([
      ["Anna", "Lab"],
      ["Żaneta", "Office"],
      ["Żaneta", "Lab"],
      ["Жанна Ли", null],
    ]);
    // The text is found in Anna's position and in Жанна Ли's name, hence 2. Offset 1 skips Anna.
    expect(
      await Employee.readShortDataEmployees({ ...query, whereLike: "жАн", offset: 1, limit: 1 }),
    ).toMatchObject({
      data: { recordsQty: 2, records: [{ fullName: "Жанна Ли", personalNumber: "7", departmentId: null }] },
    });
    expect(await Employee.readShortDataEmployees({} as never)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
    // The casts let incomplete queries past the type check. Having the ids but not the other
    // fields gets a different status from having nothing.
    const incomplete = { selectedEmployees: ids } as never;
    expect(await Employee.readShortDataEmployees(incomplete)).toMatchObject({ status: "UNEXPTED_ERROR" });

    // Żaneta comes with Lab alone here, although she is also in Office.
    const members = { depId: lab, whereLike: "", limit: 10, offset: 0 };
    expect(await Employee.readAssigneeAndUnassigneeEmps(members)).toMatchObject({
      data: { recordsQty: 2, records: [{ fullName: "Anna" }, { fullName: "Żaneta", departmentName: "Lab" }] },
    });
    // With `isIncludeDep` false the list turns to people outside the department. Two are counted,
    // and offset 1 leaves Жанна Ли, who has no department.
    const others = { ...members, isIncludeDep: false };
    expect(await Employee.readAssigneeAndUnassigneeEmps({ ...others, offset: 1 })).toMatchObject({
      data: { recordsQty: 2, records: [{ fullName: "Жанна Ли" }] },
    });
    // Letter case must be ignored beyond the basic Latin letters too: "ż" has to match "Ż".
    const zaneta = await Employee.readAssigneeAndUnassigneeEmps({ ...members, whereLike: "żANE" });
    expect(zaneta).toMatchObject({ data: { records: [{ fullName: "Żaneta" }] } });
  });
});
