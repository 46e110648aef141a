/*
 * Exercises the lock periods of one employee through the service, on the database that
 * `onBothEngines` hands in. The employee and the reason are stored once and shared, while the
 * periods are cleared before each test. `Date` stands still at `now`, so `span` can place periods
 * in minutes around it, and a test moves through time by setting the clock. What is expected of a
 * period thus depends on the clock and on the calls made before.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { dataOf } from "../../test/support/results.ts";
import { EmployeeLockModeClass } from "./employeeLockModeClass.ts";

const MINUTE = 60_000;

onBothEngines((database) => {
  let service: EmployeeLockModeClass;
  // The hooks fill these, and `span` reads them when it is called, so it belongs inside a test.
  let [employeeId, reasonId, now] = [0, 0, 0];

  beforeAll(async () => {
    const { Employee, ReasonsLockMode } = database.models;
    service = new EmployeeLockModeClass(database.models);
    employeeId = (await Employee.table.insert({ fullName: "Anna", accessTypeSource: "allow" })).id;
    reasonId = dataOf(await ReasonsLockMode.addReason({ fullTitel: "Leave", abbreviation: "L" })).id;
  });

  beforeEach(async () => {
    // The employee is the same in every test, so a period left behind could overlap the next
    // test's periods and have them refused.
    await database.models.EmployeesLockMode.table.delete({});
    now = Date.now();
    // Only `Date` is replaced. Real timers keep running, so anything in the database layer that
    // waits on one still goes on.
    vi.useFakeTimers({ toFake: ["Date"], now });
    // Vitest runs a function returned from `beforeEach` after the test, which brings the real
    // clock back.
    return () => vi.useRealTimers();
  });

  // The offsets count from the start of the test, even after the clock has been moved: `span(20,
  // 30)` is the same period at minute 0 and at minute 25.
  const span = (from: number, to: number, status = true) => ({
    dateFrom: now + from * MINUTE,
    dateTo: now + to * MINUTE,
    status,
    reasonId,
    employeeId,
    isIncludeReport: true,
  });

  test("two periods of a person share no instant, whether they are switched on or not", async () => {
    // Being switched off outweighs the time: the period spans the present and still is BLOCKED,
    // not ACTIVE.
    const first = dataOf(await service.addPeriod(span(-5, 5, false)));
    expect(first).toMatchObject({ substatus: "BLOCKED", reasonName: "Leave", state: 2 });
    // Both ends belong to a period. This one begins at minute 5, just when the first ends, and
    // that single shared instant is enough for a refusal.
    expect(await service.addPeriod(span(5, 9))).toMatchObject({
      status: "LOCK_MODE_ADD_ERROR_TIME_ALREADY_EXISTS",
      message: "Time with a given period already exists",
    });
    // One millisecond after the end of the first period is the earliest beginning that is free.
    const next = { ...span(5, 9), dateFrom: now + 5 * MINUTE + 1 };
    const second = dataOf(await service.addPeriod(next));
    expect(second.substatus).toBe("WAITING");
    // An update leaves its own row out of the comparison, so it is the first period, lasting until
    // minute 5, that refuses a beginning at minute 0.
    expect(await service.updatePeriod({ ...next, id: second.id, dateFrom: now })).toMatchObject({
      status: "LOCK_MODE_UPDATE_ERROR_TIME_ALREADY_EXISTS",
    });
    // A period may end at the instant it begins; only an end before the beginning is refused.
    expect(await service.updatePeriod({ ...next, id: second.id, dateTo: next.dateFrom })).toMatchObject({
      data: { dateTo: next.dateFrom },
    });
    expect(await service.addPeriod(span(12, 11))).toMatchObject({
      message: "Incoming time period is incorrect",
    });
    // A deleted period gives its time free and is not counted: the new one and the second make 2.
    await service.deletePeriod({ id: first.id, deleteDescription: "by mistake" });
    expect(await service.addPeriod(span(-5, 5))).toMatchObject({ data: { substatus: "ACTIVE" } });
    expect(await service.getQtyLockModesByEmployee(employeeId)).toMatchObject({ data: { qty: 2 } });
  });

  test("a period changes only as its dialog has seen it, and never once it's deleted", async () => {
    const { id, updatedAt } = dataOf(await service.addPeriod(span(1, 9)));
    const opened = { updatedAt: Number(updatedAt) };
    vi.setSystemTime(now + 2 * MINUTE);
    // That it has begun meanwhile is no change that anybody could undo.
    expect(await service.checkLockModeById([employeeId])).toMatchObject({ status: "OK" });
    // Saving at minute 2 renews `updatedAt`, so the same `opened` is out of date for the two calls
    // that follow.
    expect(await service.updatePeriod({ ...span(1, 20), id }, opened)).toMatchObject({ status: "OK" });
    const refused = { status: "RECORD_UPDATE_ERROR_OUTDATED" };
    expect(await service.updatePeriod({ ...span(1, 9), id }, opened)).toMatchObject(refused);
    expect(await service.deletePeriod({ id }, opened)).toMatchObject(refused);
    // Without `opened` there is nothing to compare, and the deletion goes through.
    expect(await service.deletePeriod({ id, deleteDescription: "back early" })).toMatchObject({
      status: "OK",
    });
    // Deletion alone is reason enough to refuse here, as no `opened` is passed.
    expect(await service.updatePeriod({ ...span(1, 9), id })).toMatchObject(refused);
    expect(await service.deletePeriod({ id, deleteDescription: "once more" })).toMatchObject({
      status: "OK",
    });
    // The end comes from the one accepted update, and the second deletion has not replaced the
    // words of the first. State 1 dates from the check at minute 2 and outlives the deletion.
    expect(await service.getLockModeById(id)).toMatchObject({
      data: { dateTo: now + 20 * MINUTE, deleteDescription: "back early", state: 1 },
    });
  });

  test("of two periods that come at once, and share an instant, one is refused", async () => {
    // Both calls start before either has stored anything. Were the saves not run one after
    // another, each could find the time free and both would be stored.
    const added = await Promise.all([service.addPeriod(span(-5, 5)), service.addPeriod(span(0, 9))]);
    expect(added.map(({ status }) => status)).toEqual(["OK", "LOCK_MODE_ADD_ERROR_TIME_ALREADY_EXISTS"]);
  });

  test("the nearest period is the one in force, then the next to come", async () => {
    expect(await service.getNearestPeriod(employeeId)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(await service.getLockModesByEmployee(employeeId)).toMatchObject({ status: "OK" });
    // Added out of order on purpose: the service takes the first period not yet over, which is the
    // nearest only if the table answers by beginning.
    for (const [from, to] of [
      [20, 30],
      [-9, -8],
      [-5, 5],
    ] as const)
      await service.addPeriod(span(from, to));
    const nearest = async () => dataOf(await service.getNearestPeriod(employeeId))[0]?.dateFrom;
    expect(await nearest()).toBe(now - 5 * MINUTE);
    vi.setSystemTime(now + 6 * MINUTE);
    expect(await nearest()).toBe(now + 20 * MINUTE);
    vi.setSystemTime(now + 25 * MINUTE);
    // Nobody has saved any of them since.
    expect(
      dataOf(await service.getLockModesByEmployee(employeeId))?.map(({ substatus }) => substatus),
    ).toEqual(["COMPLETED", "COMPLETED", "ACTIVE"]);
    // Periods exist but all are over, the last since minute 30, so the failure carries an empty
    // list.
    vi.setSystemTime(now + 31 * MINUTE);
    expect(await service.getNearestPeriod(employeeId)).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
  });

  test("only a period that is switched on and not deleted takes the cards away, until it is committed", async () => {
    const off = dataOf(await service.addPeriod(span(-5, 5, false)));
    expect(await service.checkLockModeById([employeeId])).toMatchObject({ status: "ERROR_NOT_FOUND" });
    // Even a switched-off period would block the same span below, so it has to go first.
    await service.deletePeriod(off);
    const { id } = dataOf(await service.addPeriod(span(-5, 5)));
    // This check also writes state 1, which the next line reads back.
    expect(await service.checkLockModeById([employeeId])).toMatchObject({ data: [{ id, employeeId }] });
    expect(await service.getLockModeById(id)).toMatchObject({ data: { state: 1, substatus: "ACTIVE" } });
    await service.deletePeriod({ id, deleteDescription: "back early" });
    expect(await service.checkLockModeById([employeeId])).toMatchObject({ status: "ERROR_NOT_FOUND" });
    // The deletion keeps state 1, by which `getEnded` still finds the period until `commitRewrite`
    // sets 2.
    expect(await service.getLockModeById(id)).toMatchObject({ data: { state: 1 } });
    vi.setSystemTime(now + 6 * MINUTE);
    expect(await service.commitRewrite(id)).toMatchObject({ data: { state: 2, substatus: "COMPLETED" } });
  });
});
