/*
 * Runs the zone routes against a served API: hours and who inherits them, doors, the tree and what
 * a removal does to it. A listener collects the zones whose hours were announced as changed, and
 * the tests compare that list with the zones a save should touch. The database is shared and zones
 * pile up from test to test, so tests look for their own ids instead of counting rows.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { serveApi } from "../../../test/support/api.ts";
import { insertSite } from "../../../test/support/site.ts";
import { models } from "../../models/index.ts";
import type { BasicResponse } from "../../utils/response.ts";
import type { EditedZone, ZonesByParent } from "./objectsController.ts";

let api: Awaited<ReturnType<typeof serveApi>>;
/** The zones whose doors have been told of new hours. */
const told: number[] = [];

beforeAll(async () => {
  api = await serveApi();
  // The tree has to be asked for before the site is inserted, as 204 is the answer for an empty
  // table.
  expect(await api.send("GET", "/objects")).toMatchObject({ status: 204 });
  await insertSite(models);
  models.Period.events.on("PERIOD_UPDATE", (_name, { data }: BasicResponse) => {
    // The event may bring one period or a list of them; wrapping and flattening gives a list in
    // both cases.
    for (const { entityId } of [data].flat() as { entityId: number }[]) told.push(entityId);
  });
  return api.close;
});

beforeEach(() => {
  // Emptied in place, since the listener keeps pushing into this same array.
  told.length = 0;
  api.journal.length = 0;
});

const hour = 3_600_000;
/**
 * Seven periods from 08:00 to 17:00, numbered 1 to 7, with just the first one active. Times are
 * sent in milliseconds, 8 * 3600000 being 28800000, and come back as text such as "08:00".
 */
const week = Array.from({ length: 7 }, (_, index) => ({
  number: index + 1,
  days: 127,
  from: 8 * hour,
  to: 17 * hour,
  active: index === 0,
}));

/** The office lies in the yard, and the door belongs to the office. */
const [OFFICE, YARD, DOOR] = [1, 2, 1];

/**
 * A valid form that tests bend to their needs. The parent "0" means none, and `more` comes last so
 * that it can replace the empty list of doors.
 */
const zone = (info: object, more: object = {}) => ({
  info: { name: "Zone", rate: "", parentId: "0", isPeriodInheritance: false, ...info },
  controllers: [],
  ...more,
});

const add = async (info: object, more?: object) => {
  expect(await api.send("POST", "/object", zone(info, more))).toMatchObject({ messageCode: "ENTITY_ADD_OK" });
  // The new zone's id is taken from the row with the highest id, which holds as long as zones are
  // added one after another.
  return (await models.Entity.table.findOne({}, [["id", "DESC"]]))?.id ?? 0;
};
const save = (id: number, info: object, more?: object) => api.send("PUT", `/object/${id}`, zone(info, more));
const read = async (id: number) => (await api.send<EditedZone>("GET", `/object/${id}/params`)).data;

test("a zone is added with its hours and doors, and a save without changes writes nothing", async () => {
  // Sent as a user might type it: the name loses its outer blanks, a comment of blanks becomes
  // empty, the comma in the rate is dropped and 1234.567 is rounded to 1234.57.
  const id = await add(
    { name: " Lab ", comment: "  ", rate: "1,234.567", parentId: String(YARD) },
    { controllers: [{ id: String(DOOR) }], timeZones: week },
  );
  expect(await read(id)).toMatchObject({
    name: "Lab",
    comment: "",
    rate: 1234.57,
    parentId: YARD,
    state: 1,
    controllers: [{ id: DOOR, converter: { name: "Gate" } }],
    periods: week.map(({ number }) => ({ number, from: "08:00", to: "17:00", active: number === 1 })),
  });
  await models.PassPoint.changeState(DOOR, true);
  // Adding the zone has announced its hours already, and the check below is about the next save
  // alone.
  told.length = 0;
  // All seven periods carry the id 1 and still count as unchanged, so it isn't this id that they
  // are matched by.
  const same = { controllers: [{ id: String(DOOR) }], timeZones: week.map((one) => ({ ...one, id: 1 })) };
  // Name and rate do differ from what was added. Hours and doors are what stays the same, and so
  // no zone is announced and the door keeps its passage point.
  expect(await save(id, { parentId: YARD }, same)).toMatchObject({
    status: 200,
    messageCode: "ENTITY_UPDATE_OK",
    data: {},
  });
  expect(told).toEqual([]);
  expect(await models.PassPoint.getByControllerId(DOOR)).toMatchObject({ status: "OK" });

  // A form without `timeZones` keeps the hours, but an empty `controllers` takes the doors away.
  // The door is then free for another zone.
  await save(id, { parentId: YARD });
  expect(await read(id)).toMatchObject({ controllers: [], periods: { length: 7 } });
  expect(await models.PassPoint.getByControllerId(DOOR)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  expect(await api.send("GET", "/object/controllers/free")).toMatchObject({ data: [{ id: DOOR }] });
});

test("the doors hear of every zone whose hours a save changes", async () => {
  // The zones form a chain: `heir` takes its hours from `top` and `below` takes them from `heir`,
  // while `own`, also below `heir`, has hours of its own.
  const top = await add({}, { timeZones: week.slice(0, 1) });
  const heir = await add({ parentId: top, isPeriodInheritance: true });
  const below = await add({ parentId: heir, isPeriodInheritance: true });
  const own = await add({ parentId: heir }, { timeZones: week });
  expect(told).toEqual([top, heir, below, own]);

  const effect = async (id: number, info: object, more?: object) => {
    told.length = 0;
    expect(await save(id, info, more)).toMatchObject({ messageCode: "ENTITY_UPDATE_OK" });
    // Sorted because the order of the announcements within one save is not what is tested.
    return told.toSorted((a, b) => a - b);
  };
  const shorter = { timeZones: [{ number: 1, to: 12 * hour }] };
  // The change runs down through both heirs and stops at `own`, which doesn't inherit.
  expect(await effect(top, {}, shorter)).toEqual([top, heir, below]);
  // What isn't sent of a new period covers the whole day.
  expect(await effect(top, {}, { timeZones: [{ number: 2, active: "0" }] })).toEqual([top, heir, below]);
  const second = { number: 2, days: 127, from: "00:00", to: "23:59", active: false };
  // The save before sent period 2 alone, and period 1 is still there: periods that aren't sent are
  // kept. The "0" was read as inactive.
  expect((await read(top)).periods).toMatchObject([{ number: 1, days: 127, to: "12:00" }, second]);
  // Without a parent there is nothing to inherit, so the hours in effect change for `heir` and for
  // `below`. Moving back changes them again.
  expect(await effect(heir, { parentId: 0, isPeriodInheritance: true })).toEqual([heir, below]);
  expect(await effect(heir, { parentId: top, isPeriodInheritance: true })).toEqual([heir, below]);
  // A zone with hours of its own can move without any door hearing of it.
  expect(await effect(own, { parentId: top })).toEqual([]);
});

test("the tree shows zones by name below their parents, with the hours in effect", async () => {
  // The names are chosen for the order: ignoring case and reading digits as numbers it is "a",
  // "ZONE 2", "zone 10". Plain text order would put the 10 before the 2.
  const root = await add({ name: "zone 10" }, { timeZones: week.slice(0, 1) });
  const heir = await add({ name: "B", parentId: root, isPeriodInheritance: true });
  const second = await add({ name: "ZONE 2" });
  const [orphan, removed] = [await add({ name: "a", isPeriodInheritance: true }), await add({})];
  await api.send("DELETE", `/object/${removed}`);
  const { data } = await api.send<ZonesByParent>("GET", "/objects");
  const top = Object.values(data[0] ?? {});
  const places = [orphan, second, root].map((id) => top.findIndex((one) => one.id === id));
  expect(places).toEqual(places.toSorted((a, b) => a - b));
  // `findIndex` gives -1 for a zone that is missing, and three of those would pass as sorted.
  expect(places).not.toContain(-1);
  expect(top.map(({ id }) => id)).not.toContain(removed);
  // This zone inherits but has no parent, so no hours are in effect and the property is left out.
  expect(top.find(({ id }) => id === orphan)).not.toHaveProperty("periods");
  expect(data[root]).toMatchObject({ 0: { id: heir, parentId: root, periods: [{ from: "08:00" }] } });
  expect(data[YARD]).toMatchObject({ 0: { id: OFFICE } });
  // A zone at the top is listed under 0 in the tree, yet its own form shows the parent as null.
  expect((await read(root)).parentId).toBeNull();
});

test("neither the zone itself nor a removed one is its parent, and the tree stays as it was", async () => {
  const [top, removed] = [await add({}), await add({})];
  const child = await add({ parentId: top });
  await api.send("DELETE", `/object/${removed}`);
  const before = await api.send("GET", "/objects");
  // In turn: the zone itself, its own child sent as a string, a removed zone, an id that doesn't
  // exist, a text that is no number and no parent at all. The child would close a circle and cut
  // both off from the tree.
  for (const parentId of [top, String(child), removed, 777, "x", undefined])
    expect(await save(top, { parentId })).toMatchObject({
      status: 500,
      messageCode: "ENTITY_UPDATE_ERROR_INVALID_PARENT",
    });
  // Adding below a removed zone is refused too, but with the general key for invalid data.
  expect(await api.send("POST", "/object", zone({ parentId: removed }))).toMatchObject({
    status: 500,
    messageCode: "ENTITY_ADD_ERROR_INVALID_DATA",
  });
  expect(await api.send("GET", "/objects")).toEqual(before);
});

test("a removed zone frees its doors and leaves its children to its parent", async () => {
  const top = await add({});
  const middle = await add({ parentId: top }, { controllers: [{ id: DOOR }], timeZones: week });
  const heir = await add({ parentId: middle, isPeriodInheritance: true });
  const removal = () => api.send("DELETE", `/object/${middle}`);
  expect(await removal()).toMatchObject({ status: 200, messageCode: "ENTITY_DELETE_OK" });
  // One removal writes these rows in this order: the doors are freed, the children get their new
  // parent, and the zone itself is marked last.
  expect(api.journal.slice(-3).map(({ messageKey }) => messageKey)).toEqual([
    "ENTITY_CONTROLLERS_DELETE_OK",
    "ENTITY_CHANGE_PARENT_OK",
    "ENTITY_DELETE_OK",
  ]);
  // The top zone was sent no hours, so the seven periods are those the heir had from the removed
  // zone: it keeps them although it moves up.
  expect(await read(heir)).toMatchObject({ parentId: top, periods: { length: 7 } });
  // Removal leaves the row in place with state 2, where a zone in use has 1, so it can still be
  // read.
  expect(await read(middle)).toMatchObject({ state: 2, controllers: [] });
  // Removing it again does no harm and answers 200, but with the key for the moved children. A
  // removed zone can't be saved, though.
  expect(await removal()).toMatchObject({ status: 200, messageCode: "ENTITY_CHANGE_PARENT_OK" });
  expect(await save(middle, {})).toMatchObject({ status: 500, messageCode: "DEFAULT_MESSAGE" });
  expect(await api.send("DELETE", "/object/controller/777")).toMatchObject({ status: 200 });
});

test("a door into a removed zone leads into its parent, and nowhere once it would lead from there", async () => {
  const yard = await add({});
  const hall = await add({ parentId: yard });
  const room = await add({ parentId: hall });
  // The door leads from the hall into the room, and these lie one within the other: yard, hall,
  // room.
  const sides = { insideEntityId: room, outsideEntitysId: hall };
  const { id } = await models.PassPoint.table.insert({ controllerId: DOOR, state: true, ...sides });
  await api.send("DELETE", `/object/${hall}`);
  // The yard takes the hall's place on the outside. The sides still differ, so the door stays in
  // use.
  expect(await models.PassPoint.table.findById(id)).toMatchObject({ state: true, outsideEntitysId: yard });
  await api.send("DELETE", `/object/${room}`);
  // A page that was opened before still offers the zone.
  const older = { controllerId: DOOR, entityId: room };
  expect(await api.send("PUT", "/passagePoints/point/inside", older)).toMatchObject({
    messageCode: "PASSAGE_POINTS_UPDATE_ERROR",
  });
  // The room had moved up to the yard when the hall went, so the inside is now the yard as well.
  // With the same zone on both sides the door leads nowhere and is switched off. The refused
  // request hasn't put the room back.
  expect(await models.PassPoint.table.findById(id)).toMatchObject({ state: false, insideEntityId: yard });
});

/**
 * Rates must be plain numbers: these are negative, in exponent form, a cent above a thousand
 * million, without digits after the point, or no number at all. 1e-7 belongs here because it is
 * written with an exponent when turned into text.
 */
const refused = [
  [{}, "EMPTY_DATA"],
  [zone({ name: "  " }), "INVALID_DATA"],
  ...[-1, "1e3", 1e-7, "1000000000.01", "5.", {}].map((rate) => [zone({ rate }), "INVALID_DATA"] as const),
  [{ ...zone({}), controllers: [{ id: "door" }] }, "INVALID_DATA"],
  [{ ...zone({}), timeZones: "always" }, "INVALID_DATA"],
] as const;

test.each(refused)("%j is refused before anything is written", async (body, reason) => {
  const before = await models.Entity.table.find();
  expect(await api.send("POST", "/object", body)).toMatchObject({
    status: 500,
    messageCode: `ENTITY_ADD_ERROR_${reason}`,
  });
  // Adding and editing refuse the same bodies for the same reason, with just the prefix of the key
  // differing.
  expect(await api.send("PUT", `/object/${OFFICE}`, body)).toMatchObject({
    messageCode: `ENTITY_UPDATE_ERROR_${reason}`,
  });
  expect(await models.Entity.table.find()).toEqual(before);
  // One row for each of the two requests, under the name of the user who sent them.
  expect(api.journal.map(({ user }) => user)).toEqual(["root", "root"]);
});
