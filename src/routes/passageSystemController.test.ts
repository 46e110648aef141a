/*
 * Checks the table of passage points and the requests that change them, against a served API with
 * three doors. Both tests share that API and its data, and their order matters: the first expects
 * the second door to have no pass point, and the second test makes one for it.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { insertSite } from "../../test/support/site.ts";
import { models } from "../models/index.ts";
import type { PassPoint } from "./passageSystemController.ts";

let api: Awaited<ReturnType<typeof serveApi>>;
/** Of the site's doors, the first leads from the office to the yard. */
const [WITH_POINT, WITHOUT_POINT, WITHOUT_ZONE] = [1, 2, 3];

beforeAll(async () => {
  api = await serveApi();
  await insertSite(models);
  const door = { type: "G1", inverseDirection: false, converterId: 1 };
  // These two get the ids 2 and 3 after the door of the site. The last has no `entityId`, which
  // makes it the door without a zone.
  await models.Controller.table.insertAll([
    { ...door, idOnBus: 3, serial: "200", name: "Back door", entityId: 2 },
    { ...door, idOnBus: 4, serial: "300" },
  ]);
  return api.close;
});

const list = (column: string, search = "", more = "") =>
  api.root.get(
    `/passagePoints?draw=5&start=0&length=10&search[value]=${search}&order[0][column]=0&order[0][dir]=desc&columns[0][name]=${column}${more}`,
  );

test("the table has the doors between zones, sorted and searched by both", async () => {
  const { status, body } = await list("entityName");
  // The order is descending, so Yard comes before the office. The door without a zone is missing
  // from the rows, though the total of 3 counts it.
  const [yard, office] = (body as { data: unknown[] }).data;
  expect({ status, body }).toMatchObject({
    status: 200,
    body: { draw: "5", recordsTotal: 3, recordsFiltered: 2 },
  });
  // `toEqual` compares the whole row, so a `passPoint` with a value would fail here.
  expect(yard).toEqual({
    controller: { id: WITHOUT_POINT, type: "G1", name: "Back door", desc: null, state: null, serial: "200" },
    entity: { name: "Yard", comment: null, color: null },
  });
  expect(office).toMatchObject({
    passPoint: { state: true, inside: { entityId: 1 }, outside: { entityId: 2 } },
  });
  // Sorting by serial doesn't narrow the search: "back" still finds the door by its name, whatever
  // the case.
  expect(await list("serial", "back")).toMatchObject({ body: { recordsFiltered: 1, data: [{}] } });
  expect((await list("serial", "nothing")).body).toEqual({
    draw: "5",
    recordsTotal: 0,
    recordsFiltered: 0,
    data: [],
  });
  expect(await list("inside")).toMatchObject({ status: 500, body: { messageCode: "UNEXPTED_ERROR" } });
  // This request lacks `draw`, `start` and `length`, and is refused with another key than the
  // unknown column above.
  expect(
    await api.root.get("/passagePoints?search[value]=&order[0][column]=0&columns[0][name]=serial"),
  ).toMatchObject({ status: 500, body: { messageCode: "PASSAGE_POINTS_GET_ERROR" } });
});

test("the first change of any kind makes the pass point", async () => {
  const change = (path: string, body: object) => api.send("PUT", `/passagePoints/${path}`, body);
  // The id is sent as text and the state as 1, yet the point is later found by the numeric id with
  // `state: true`.
  const made = await change("state", { controllerId: String(WITHOUT_POINT), state: 1 });
  expect(made).toMatchObject({ status: 200, messageCode: "PASSAGE_POINTS_UPDATE_OK", data: {} });
  const point = async (controllerId: number) => {
    const { data } = await api.send<PassPoint[]>("GET", "/passagePoints/list");
    return data.find((one) => one.controllerId === controllerId);
  };
  expect(made.message).toMatch(new RegExp(` Pass point id: ${(await point(WITHOUT_POINT))?.id}$`));
  const inside = { controllerId: WITHOUT_POINT, entityId: "1", title: "In", isActiveTitle: true };
  await change("point/inside", inside);
  // Undefined values drop out of the JSON, so the outside is set without any title.
  await change("point/outside", { ...inside, entityId: 2, title: undefined, isActiveTitle: undefined });
  await change("name", { controllerId: WITHOUT_POINT, newName: "" });
  // Zone 0 clears the inside to null. The title "In" and its flag aren't sent this time and
  // remain, as the next check shows.
  await change("point/inside", { controllerId: WITHOUT_POINT, entityId: 0 });
  expect(await point(WITHOUT_POINT)).toMatchObject({
    name: "",
    state: true,
    insideEntityId: null,
    insZoneTitle: "In",
    isActiveInsTitle: true,
    outsideEntitysId: 2,
  });

  // Emptied so that the count at the end covers just the refused changes: one for "above" and
  // three from the loop.
  api.journal.length = 0;
  const before = await point(WITH_POINT);
  const side = { controllerId: WITH_POINT, entityId: 1 };
  const wrong = await change("point/above", side);
  expect(wrong).toMatchObject({ status: 500, messageCode: "PASSAGE_POINTS_UPDATE_ERROR" });
  expect(wrong.message).toMatch(/ {3}MESSAGE: \[Type point error\.]$/);
  // In turn these lack the state, lack the controller, and have a controller id that is no number.
  for (const [path, body] of [
    ["state", { controllerId: WITHOUT_ZONE }],
    ["name", { newName: "Door" }],
    ["point/inside", { controllerId: "x", entityId: 1 }],
  ] as const)
    expect(await change(path, body)).toMatchObject({ status: 500, messageCode: "DEFAULT_MESSAGE" });
  // The refused changes left the existing point as it was, and made none for the door without a
  // zone.
  expect(await point(WITH_POINT)).toEqual(before);
  expect(await point(WITHOUT_ZONE)).toBeUndefined();
  expect(api.journal).toHaveLength(4);
});
