/*
 * Runs the picker list of a department against a served API, first with no employees and then with
 * three.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../../test/support/api.ts";
import { models } from "../../models/index.ts";

let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi();
  // Vitest calls a function returned from `beforeAll` once the tests are done, which closes the
  // API.
  return api.close;
});

test("the people of the pickers are everybody by name, guests and removed ones too", async () => {
  api.journal.length = 0;
  const path = "/employees/all/short/department/all";
  expect(await api.root.get(path)).toMatchObject({ status: 204, body: "" });
  expect(api.journal).toEqual([]);

  const person = { accessTypeSource: "department", isGuest: false, state: 1 };
  // The ids follow the order of insertion, Carl 1, Anna 2 and Bert 3, so the expected 2, 3, 1
  // proves the sorting by name.
  await models.Employee.table.insertAll([
    { ...person, fullName: "Carl", imgDist: "/uploads/employees-avatar/1.png" },
    { ...person, fullName: "Anna", state: 2 },
    { ...person, fullName: "Bert", isGuest: true },
  ]);
  expect(await api.send("GET", path)).toMatchObject({
    status: 200,
    messageCode: "EMPLOYEE_GET_OK",
    data: [
      { id: 2, fullName: "Anna", state: 2, isGuest: false },
      { id: 3, fullName: "Bert", state: 1, isGuest: true },
      { id: 1, fullName: "Carl", imgDist: "/uploads/employees-avatar/1.png" },
    ],
  });
});
