/*
 * Tests lock periods and the reasons they name against a real database, once for each engine. The
 * tests share one employee and run in order: the second relies on the reason and the two periods
 * that the first leaves behind.
 */
import { beforeAll, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { dataOf } from "../../test/support/results.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let Period: Models["EmployeesLockMode"];
  let Reason: Models["ReasonsLockMode"];
  let employeeId: number;

  beforeAll(async () => {
    const { Employee, EmployeesLockMode, ReasonsLockMode } = database.models;
    [Period, Reason] = [EmployeesLockMode, ReasonsLockMode];
    employeeId = (await Employee.table.insert({ fullName: "Anna", accessTypeSource: "allow" })).id;
  });

  test("a lock period is added, put into force and deleted, but never lost", async () => {
    const reasonId = dataOf(await Reason.addReason({ fullTitel: "Holiday", abbreviation: "H" })).id;
    const period = { employeeId, reasonId, dateFrom: 5, dateTo: 6, status: true, substatus: 2 };
    const added = dataOf(await Period.addPeriod(period));
    // The state and both delete fields weren't passed in, so these values show the column
    // defaults.
    expect(added).toMatchObject({ reasonName: "Holiday", state: 2, deleteStatus: 1, deleteDescription: "-" });
    const earlier = dataOf(await Period.addPeriod({ ...period, dateFrom: 1 })).id;
    // The period added second starts at 1 and the other at 5, so this order shows sorting by
    // dateFrom and not by id.
    expect(await Period.getAllByEmployee(employeeId)).toMatchObject({ data: [{ id: earlier }, added] });

    // Both periods still have state 2, and getAll looks only for state 1.
    expect(await Period.getAll()).toEqual({ status: "ERROR_NOT_FOUND", message: "PEriods not found" });
    expect(await Period.updatePeriod({ id: earlier, state: 1 })).toMatchObject({ data: [1] });
    expect(await Period.getAll()).toMatchObject({ data: [{ id: earlier, dateFrom: 1 }] });

    expect(await Period.deletePeriod({ id: earlier })).toMatchObject({ status: "OK", data: [1] });
    // Deleting an unknown id is no error; only the count of changed rows tells.
    expect(await Period.deletePeriod({ id: 777 })).toMatchObject({ status: "OK", data: [0] });
    expect(await Period.getQty(employeeId)).toMatchObject({ data: { qty: 1 } });
    // The deleted period still has state 1, so it is missing here only because of its
    // deleteStatus.
    expect(await Period.getAll()).toMatchObject({ status: "ERROR_NOT_FOUND" });
    // A deleted period can still be read by its id, and leaving out the description keeps the
    // stored one.
    expect(await Period.getById(earlier)).toMatchObject({
      data: { deleteStatus: 2, deleteDescription: "-" },
    });
    expect(await Period.getAllByEmployeesForCheck([employeeId])).toMatchObject({ data: { length: 2 } });
    // An empty list passes as a valid parameter and simply finds nothing.
    expect(await Period.getAllByEmployeesForCheck([])).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(await Period.addPeriod({ ...period, reasonId: 777 })).toMatchObject({ status: "UNEXPTED_ERROR" });
  });

  test("a reason that a period names can't be deleted, also when the period is", async () => {
    const [used] = dataOf(await Reason.getAll());
    const free = dataOf(await Reason.addReason({ fullTitel: "", abbreviation: "" })).id;
    const refusal = " Check reason lock successfully. Reason lock already in use  ";
    // The empty condition marks all periods as deleted, so the refusals below can come only from
    // deleted ones.
    await Period.table.update({ deleteStatus: 2 }, {});
    expect(await Reason.readAllData()).toMatchObject({
      data: [
        { fullTitel: "Holiday", employeesLockModeQty: 2, isDelete: false },
        { id: free, employeesLockModeQty: 0, isDelete: true },
      ],
    });
    // The order matters: usageCheck must see the free reason before delete removes it.
    for (const operation of ["usageCheck", "delete"] as const) {
      expect(await Reason[operation](used?.id)).toEqual({
        status: "ERROR_ALREADY_ASSIGNED",
        message: refusal,
      });
      expect(await Reason[operation](777)).toMatchObject({ status: "ERROR_NOT_FOUND" });
      expect(await Reason[operation](free)).toMatchObject({ status: "OK" });
    }
    // The loop has deleted the free reason, so both reading and updating it must now fail.
    expect(await Reason.getById(free)).toEqual({
      status: "ERROR_NOT_FOUND",
      message: "Reason lock not found",
    });
    expect(await Reason.updateData(free, { fullTitel: "", abbreviation: "" })).toEqual({
      status: "ERROR_NOT_FOUND",
      message: "Not found reason lock. Delete reason lock error.",
    });
    // The missing abbreviation would not compile, hence the cast. Empty texts were accepted above,
    // so only absence is refused.
    expect(await Reason.addReason({ fullTitel: "Leave" } as never)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
  });
});
