/*
 * Checks how the histories of employees and cards are written, kept free of PINs and read page by
 * page. The site is inserted once, but both logs are emptied before each test, so the entries
 * counted are the test's own. They go in through add, straight through the table or through the
 * logging front, and come out through read.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { insertSite } from "../../test/support/site.ts";
import { ResponseActionClass } from "../core/responseAction.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let EmployeeLog: Models["EmployeeLog"];
  let IdentifierLog: Models["IdentifierLog"];
  // Users come in descending order, whenever their entries were written: cleo, then boris, then
  // anna.
  const page = { limit: 10, offset: 0, order: [["user", "desc"]] };

  beforeAll(async () => {
    await insertSite(database.models);
    ({ EmployeeLog, IdentifierLog } = database.models);
  });
  beforeEach(async () => {
    await EmployeeLog.empty();
    await IdentifierLog.empty();
  });

  test("keeps long data, but no PIN at any depth", async () => {
    // One PIN lies at the top and one inside a list. The 300 letters show that the text isn't cut.
    const data = { id: 1, pinCode: 1234, cards: [{ pinCode: 1234, text: "x".repeat(300) }] };
    const patternAssets = JSON.stringify({ id: 1, cards: [{ text: "x".repeat(300) }] });
    expect(await EmployeeLog.add("EMPLOYEE_ADD_OK", data, "root", 1)).toMatchObject({
      data: { patternAssets },
    });
    expect(await IdentifierLog.add("IDENTIFIER_ADD_OK", data, 1, "root", null)).toMatchObject({
      data: { patternAssets },
    });
    // Goes past add, which would have dropped the PINs, so here it is read that has to take them
    // out.
    await IdentifierLog.table.insert({ identifierId: 1, patternAssets: JSON.stringify(data) });
    expect(await IdentifierLog.read(1, page)).toMatchObject({
      data: { data: [{ patternAssets }, { patternAssets }] },
    });
  });

  test("shows one page of what somebody did, searched by event and user", async () => {
    for (const user of ["anna", "boris", "cleo"])
      await EmployeeLog.add("EMPLOYEE_ADD_OK", { user: "anna" }, user, 1);
    const entry = { user: "anna", codeEvent: "EMPLOYEE_ADD_OK", time: expect.any(Number) };
    // All three entries have anna in their data, but only one was written by her: the search
    // doesn't look into the data. It lowers recordsFiltered to 1 and leaves recordsTotal at 3.
    expect(await EmployeeLog.read(1, { ...page, whereLike: "nn" })).toEqual({
      status: "OK",
      message: "Pull employees data",
      data: { recordsTotal: 3, recordsFiltered: 1, data: [entry] },
    });
    expect(await EmployeeLog.read(1, { ...page, offset: 1, limit: 1 })).toMatchObject({
      data: { recordsFiltered: 3, data: [{ user: "boris" }] },
    });
    // Three entries take the offsets 0 to 2, so a page from 3 on has nothing to show.
    expect(await EmployeeLog.read(1, { ...page, offset: 3 })).toMatchObject({
      status: "ERROR_NOT_FOUND",
      data: [],
    });
    expect(await EmployeeLog.read(1, { limit: 1 })).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
  });

  test("the logging front writes into both", async () => {
    const front = new ResponseActionClass({ push: () => {}, pushToDb: () => {} }, database.models);
    // Neither call is awaited, so the entries are polled for below. The employee 0 of the second
    // one comes back as null.
    front.employeeLog("EMPLOYEE_ADD_OK", {}, "anna", 1);
    front.identifierLog("IDENTIFIER_ADD_OK", {}, 1, "boris", 0);
    await vi.waitFor(async () => {
      expect(await EmployeeLog.read(1, page)).toMatchObject({ data: { data: [{ user: "anna" }] } });
      expect(await IdentifierLog.read(1, page)).toMatchObject({
        data: { data: [{ user: "boris", employee: { id: null } }] },
      });
    });
  });

  // What counts is the owner given with each entry, not a later one. As users descend, boris's
  // entry without an owner comes first.
  test("names the person whose card it was then", async () => {
    await IdentifierLog.add("IDENTIFIER_ADD_OK", {}, 1, "anna", 1);
    await IdentifierLog.add("IDENTIFIER_ADD_OK", {}, 1, "boris", null);
    expect(await IdentifierLog.read(1, page)).toMatchObject({
      data: {
        data: [
          { employee: { id: null, fullName: "", avatar: "" } },
          { employee: { id: 1, fullName: "Anna Berg", avatar: "" } },
        ],
      },
    });
  });

  // Employee 0, missing data and a missing card are each refused with a status of their own.
  test("needs a person or a card", async () => {
    expect(await EmployeeLog.add("EMPLOYEE_ADD_OK", {}, "root", 0)).toMatchObject({
      status: "ERROR_NOT_READY",
    });
    expect(await EmployeeLog.add("EMPLOYEE_ADD_OK", null, "root", 1)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
    expect(await IdentifierLog.add("IDENTIFIER_ADD_OK", {}, null, "root", 1)).toMatchObject({
      status: "ERROR_INVALID_DATA",
    });
  });
});
