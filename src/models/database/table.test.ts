/*
 * Runs the table operations of the real models on both engines and expects the same results from
 * both, from stored values and conditions to sorting, searching and deleting. The tests on one
 * engine share one database, which is filled once with a site before they start. Rows that a test
 * inserts stay there for the later ones, so a test either filters by values of its own, looks rows
 * up by id or empties the table first.
 */
import { Op } from "sequelize";
import { beforeAll, expect, test } from "vitest";
import { onBothEngines } from "../../../test/support/database.ts";
import { insertSite } from "../../../test/support/site.ts";
import type { Models } from "../registry.ts";
import { openModels } from "./open.ts";

onBothEngines((database) => {
  let models: Models;

  beforeAll(async () => {
    ({ models } = database);
    await insertSite(models);
  });

  test("rows look alike on both engines", async () => {
    const { Controller, ControllerAction, ControllerMemory } = models;
    // Columns that the insert leaves out have to come back as null: toMatchObject would not accept
    // a missing key in its place.
    const blank = { name: null, desc: null, entityId: null, readEventPointer: null };
    const props = { idOnBus: 3, type: "G1", serial: "101", inverseDirection: true, converterId: 1 };
    const created = await Controller.table.insert(props);
    expect(created).toMatchObject({
      ...props,
      ...blank,
      activeGeneralTime: true,
      createdAt: expect.any(Date),
    });
    expect(await Controller.table.findById(created.id)).toEqual(created);

    const ids = { identifierId: 1, controllerId: 1 };
    // This is JSON in a text column and must come back as the same text, not parsed. The
    // configIdentifier below is the opposite case: an object returns as an object, and an empty
    // text stays one.
    const rule = '{"accessTypeSource":"ever"}';
    await ControllerAction.table.insert({ ...ids, accessType: rule, statusFlags: "{}" });
    expect(await ControllerAction.table.findOne()).toMatchObject({ accessType: rule, statusFlags: "{}" });
    const slot = { ...ids, memoryFrom: 0, memoryTo: 7, updateTime: Date.now() };
    const configIdentifier = { accessTypeSource: "schedule", activePeriodMask: 3 } as const;
    await ControllerMemory.table.insertAll([
      { ...slot, configIdentifier },
      { ...slot, configIdentifier: "" },
    ]);
    expect(await ControllerMemory.table.find()).toMatchObject([
      { configIdentifier },
      { configIdentifier: "" },
    ]);
  });

  test("a number may come as its text, but nothing else is stored as one", async () => {
    const { table } = models.Controller;
    const props = {
      idOnBus: "4" as never,
      type: "G1",
      serial: "104",
      inverseDirection: true,
      converterId: 1,
    };
    const created = await table.insert(props);
    expect(created.idOnBus).toBe(4);
    // Number("") would give 0, and 1.5 is a number but not a whole one, so neither may slip
    // through a plain conversion. The row is read again at the end to show that no refused change
    // has left a trace.
    for (const change of [
      { lockOpenTime: "" },
      { lockOpenTime: 1.5 },
      { entityId: "x" },
      { clearMemory: "x" },
    ])
      await expect(table.update(change as never, { id: created.id })).rejects.toThrow("Validation error");
    await expect(models.Entity.table.insert({ name: "Hall", rate: "much" as never })).rejects.toThrow(
      "number",
    );
    expect(await table.findById(created.id)).toEqual(created);
  });

  test("a name has 255 characters at most", async () => {
    const { table } = models.Entity;
    // The emoji takes two UTF-16 units, so this name has a length of 510 in JavaScript. It is
    // accepted since the limit counts characters.
    const { id } = await table.insert({ name: "😀".repeat(255) });
    const long = { name: "x".repeat(256) };
    await expect(table.insert(long)).rejects.toThrow("too long");
    await expect(table.update(long, { id })).rejects.toThrow("too long");
  });

  test("a date that the database made itself is read as UTC", async () => {
    const { table } = models.ControllerAction;
    const { id } = await table.insert({ identifierId: 1, controllerId: 1, accessType: "", statusFlags: "" });
    // SQLite writes this as a text without a time zone, which JavaScript would take for local
    // time. Outside UTC the result would then be off by the whole offset, far more than the minute
    // allowed below.
    const update = 'UPDATE "ControllerActions" SET "createdAt" = CURRENT_TIMESTAMP';
    await models.connection.sequelize.query(update);
    const row = await table.findById(id);
    expect(Math.abs(Date.now() - Number(row?.createdAt))).toBeLessThan(60_000);
  });

  // A value that is no valid id finds nothing instead of failing or being dropped: without its
  // condition, undefined would count all rows. "1; DROP TABLE" must not be cut down to 1 as
  // parseInt would do, and 99,999,999,999 exceeds a 32-bit integer. In a list the unusable members
  // are passed over, so [1, "x", undefined, null] still finds row 1.
  test.each([
    [1, 1],
    ["1", 1],
    ["1; DROP TABLE", 0],
    [1.5, 0],
    [Number.NaN, 0],
    [undefined, 0],
    [99_999_999_999, 0],
    [[], 0],
    [[1, "x", undefined, null], 1],
    [{ [Op.ne]: 1 }, 0],
  ])("the id %o finds %i rows", async (id, quantity) => {
    expect(await models.Employee.table.count({ id: id as number })).toBe(quantity);
    // The same id inside an Op.or must be treated alike, so nested conditions count as well.
    expect(await models.Employee.table.count({ [Op.or]: [{ id: id as number }] })).toBe(quantity);
  });

  test("a condition takes a list of any length", async () => {
    // PostgreSQL takes at most 65,535 bound parameters in a statement, so a list of 70,000 can't
    // be sent as one parameter per id.
    const ids = Array.from({ length: 70_000 }, (_, id) => id);
    expect(await models.Employee.table.count({ id: ids })).toBe(1);
  });

  test("both engines sort alike: empty values first, capital letters before small ones", async () => {
    const { table } = models.Department;
    const rule = { accessTypeSource: "allow" };
    // By character codes "B" (66) comes before "a" (97) and "b" (98), while many language
    // collations would put "a" first. PostgreSQL by default also sorts nulls last when ascending.
    const comments = [null, "b", "B", "a"];
    await table.insertAll(comments.map((comment) => ({ ...rule, name: "sorted", comment })));
    for (const [direction, expected] of [
      ["ASC", [null, "B", "a", "b"]],
      ["DESC", ["b", "a", "B", null]],
    ] as const) {
      const rows = await table.find({ where: { name: "sorted" }, order: [["comment", direction]] });
      expect(rows.map(({ comment }) => comment)).toEqual(expected);
    }
  });

  test("a long part of a table comes in order, too", async () => {
    const { table } = models.ControllerEvent;
    const event = { code: "0", addrInBank: 0, type: "X", type_num: 0, controller_id: 1 };
    // 7 and 5000 have no common factor, so the times 0 to 4999 occur once each, but not in the
    // order of the ids.
    await table.insertAll(Array.from({ length: 5000 }, (_, i) => ({ ...event, time: (i * 7) % 5000 })));
    const where = { code: "0" };
    // Descending, the offset skips 4999 to 4500, and the 4001 rows that follow run from 4499 down
    // to 499.
    const rows = await table.find({
      where,
      order: [["time", "DESC"]],
      offset: 500,
      limit: 4001,
      columns: ["time"],
    });
    expect(rows.map(({ time }) => time)).toEqual(Array.from({ length: 4001 }, (_, i) => 4499 - i));
    // Deletion has to follow the given order: by id, the row left over would be the last one
    // inserted, whose time is 4999 * 7 % 5000 = 4993.
    expect(await table.deleteFirst(4999, where, [["time", "ASC"]])).toBe(4999);
    expect(await table.find({ where })).toMatchObject([{ time: 4999 }]);
  });

  test("rows that have been replaced aren't deleted by what was counted before", async () => {
    const { table } = models.SysLogEvent;
    await table.insertAll(Array.from({ length: 5000 }, (_, time) => ({ time, message: "" })));
    // The deletion isn't awaited here, so that the replacement starts while it is under way. The
    // expectation is attached at once, which keeps an early rejection from going unhandled.
    const deleting = expect(table.deleteFirst(5000)).rejects.toThrow("replaced");
    await table.connection.replace(
      async () => {},
      () => {},
    );
    await deleting;
  });

  test("a page is searched, and sorted by what is allowed", async () => {
    const { table } = models.Converter;
    const line = { state: "ACTIVE", address: "10.0.0.6", connType: "TCP" };
    await table.insertAll(["north\\1", "north\\2", "south"].map((name, port) => ({ ...line, name, port })));
    // The search text ends in a single backslash, which a LIKE pattern would take as an escape for
    // the sign after it. Three rows meet the address, two of them the search, and the limit leaves
    // one.
    const query = { limit: 1, offset: 0, order: [["name", "desc"]], whereLike: "north\\" };
    const sortable = { name: "name" } as const;
    expect(await table.page(query, sortable, { address: line.address })).toMatchObject({
      recordsTotal: 3,
      recordsFiltered: 2,
      data: [{ name: "north\\2" }],
    });
    // authKey isn't among the sortable columns, so its term is left out and the name decides. An
    // unknown direction, in contrast, is an error.
    const order = [
      ["authKey", "asc"],
      ["name", "asc"],
    ];
    expect(await table.page({ ...query, order }, sortable)).toMatchObject({ data: [{ name: "north\\1" }] });
    await expect(table.page({ ...query, order: [["name", "up; DROP"]] }, sortable)).rejects.toThrow(
      "direction",
    );
  });

  test("a search takes the text as it stands, but for the case of its letters", async () => {
    const { table } = models.Department;
    // These signs have a meaning in GLOB, LIKE, regular expressions or SQL literals. They are
    // searched for together and one by one, and must stand for themselves.
    const signs = String.raw`a[b]c^*?.+(d){2}|\$%_'"-&:e`;
    const names = ["Иванов ИВАН", signs, "Straße", "İzmir", "ǆ", "Zoe\u0308", "x".repeat(255), "😀"];
    // The expected names are worked out from the list alone, so departments from before would
    // spoil the comparison.
    await table.delete();
    await table.insertAll(names.map((name) => ({ name, accessTypeSource: "allow" })));
    // Some letters change their length with their case: "ß" becomes "SS", and "İ" in small letters
    // is an "i" with a combining dot. The text of 60,000 letters must find nothing without making
    // the statement fail.
    const letters = ["иванов иВ", "STRAß", "İZ", "Ǆ", "OE\u0308", "😀", "X".repeat(255), "x".repeat(60_000)];
    for (const text of [...letters, signs.toUpperCase(), ...signs, "(?i)x", "***=x", "[a-z]"]) {
      const found = await table.find({ where: table.contains(text, ["name"]), order: [["id", "ASC"]] });
      const expected = names.filter((name) => name.toLowerCase().includes(text.toLowerCase()));
      expect([text, found.map(({ name }) => name)]).toEqual([text, expected]);
    }
  });

  test("rows are sorted by a column of a referred row", async () => {
    const { table } = models.AccessGateWayEvent;
    // This event has no pass point, so the path through two references ends in an empty value.
    // That sorts first when ascending and last when descending, where the event at pass point 1
    // leads.
    await table.insert({ number: 0, direction: 0, type: 0 });
    const zone = table.reached("passPointId", "outsideEntitysId", "name");
    const directions = ["ASC", "DESC"] as const;
    const first = directions.map((direction) => table.findOne(undefined, [[zone, direction]]));
    expect(await Promise.all(first)).toMatchObject([{ passPointId: null }, { passPointId: 1 }]);
  });

  test("a database that lacks an index gets it at its next start", async () => {
    const { sequelize, engine } = models.connection;
    const name = "identifiers_number";
    await sequelize.query(`DROP INDEX ${name}`);
    // The second start has a connection and models of its own, which are closed before the check
    // so that a failed expectation doesn't leave them open.
    const next = await openModels(engine);
    const indexes = await sequelize.getQueryInterface().showIndex("Identifiers");
    await next.connection.close();
    expect(indexes).toContainEqual(expect.objectContaining({ name, unique: false }));
  });
});
