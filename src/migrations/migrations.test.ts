/*
 * Runs the migration steps against databases in an older state and checks what they leave behind.
 * Two tests build a SQLite database from a stored script and stamp it v_2_6; the others repeat for
 * each dialect on what `oldDatabase` gives. There `start` opens and closes the models, which runs
 * the steps, and `expectEveryRow` compares the result with the rows read beforehand. To repeat
 * steps, a test rewrites the stamp in "Versions" and starts again. Optional steps swallow their
 * failures, so a spy on their log is what shows them.
 */
import { readFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, type MockInstance, onTestFinished, test, vi } from "vitest";
import { dialects, emptyDatabase } from "../../test/support/database.ts";
import { oldDatabase } from "../../test/support/oldDatabase.ts";
import { EventType } from "../core/vantel_event_info.ts";
import { Connection } from "../models/database/connection.ts";
import { openModels } from "../models/database/open.ts";
import { Schema } from "../models/database/schema.ts";
import { type Models, modelClasses } from "../models/registry.ts";
import { log } from "./changes.ts";
import { migrations } from "./index.ts";

/**
 * Keys that aren't integers keep the order in which they are written, so the last one is the
 * newest as long as new steps are put at the end.
 */
const newest = Object.keys(migrations).at(-1);

/** As each site has it that runs the released version. */
async function releasedDatabase(rows = "") {
  const { engine, drop } = await emptyDatabase("sqlite");
  const connection = new Connection(engine);
  // The connection closes before the database is dropped, also when the test fails.
  onTestFinished(() => connection.close().then(drop));
  const script = readFileSync(new URL("../../test/support/v_2_6.sql", import.meta.url), "utf8");
  // With this stamp a start takes the steps after v_2_6 only, from v_2_7 on.
  const version = `INSERT INTO "Versions" ("version") VALUES ('v_2_6')`;
  // Only a semicolon at the end of a line ends a statement. The script has to end with one, or the
  // stamp would be glued to its last statement. Without extra rows the last piece is empty and is
  // skipped.
  for (const statement of `${script}${version};\n${rows}`.split(";\n"))
    if (statement) await connection.sequelize.query(statement);
  // The schema is read at the call, not here, so that a test sees the columns as they are after
  // its start.
  return { engine, tables: () => new Schema(connection).tables() };
}

test("every column that a model has reaches a released database", async () => {
  const { engine, tables } = await releasedDatabase();
  await openModels(engine).then((models) => models.connection.close());
  const standing = await tables();
  // A table that is missing counts as one without columns, so the check fails with the names that
  // were expected.
  for (const { definition } of Object.values(modelClasses))
    expect([...(standing.get(definition.name)?.columns ?? [])]).toEqual(
      expect.arrayContaining(Object.keys(definition.columns)),
    );
});

test("doors that an older version has evacuated and forgotten don't open at the update", async () => {
  const { engine } = await releasedDatabase(
    `INSERT INTO "Evacuations" ("door", "isOver") VALUES ('serial 5001', 0)`,
  );
  const models = await openModels(engine);
  await models.Evacuation.load();
  const { Evacuation } = models;
  // The row was stored with isOver 0; v_2_7 sets it in every row, so the door counts as over and
  // no longer as on.
  expect([Evacuation.isOn("serial 5001"), Evacuation.isOver("serial 5001")]).toEqual([false, true]);
  await models.connection.close();
});

describe.each(dialects)("%s", (dialect) => {
  let database: Awaited<ReturnType<typeof oldDatabase>>;
  let rows: Awaited<ReturnType<typeof database.rows>>;
  let passedOver: MockInstance;

  beforeEach(async () => {
    database = await oldDatabase(dialect);
    rows = await database.rows();
    // It keeps the output quiet and records each step that `optional` passed over.
    passedOver = vi.spyOn(log, "error").mockImplementation(() => {});
    // Vitest calls a function that beforeEach returns once the test is over, so the database is
    // dropped there.
    return database.drop;
  });
  afterEach(() => vi.restoreAllMocks());

  /** One start of the server, as far as the database is concerned. */
  async function start(direction = "up", version = "last"): Promise<void> {
    const models = await openModels(database.engine, {} as Models, { direction, version });
    await models.connection.close();
  }

  async function expectEveryRow(): Promise<void> {
    const now = await database.rows();
    // Steps add columns, so a row only has to contain its old values. Its place in the table
    // doesn't matter.
    for (const [table, before] of rows)
      for (const row of before) expect(now.get(table)).toContainEqual(expect.objectContaining(row));
  }

  async function columns(table: string): Promise<string[]> {
    return [...((await database.schema.tables()).get(table)?.columns ?? [])];
  }

  const version = () => database.select('SELECT "version" FROM "Versions"');

  test("an old database goes up to the newest version and down again without losing a row", async () => {
    await start();
    expect(passedOver).not.toHaveBeenCalled();
    expect(await version()).toEqual([{ version: newest }]);
    expect(await columns("Converters")).toEqual(expect.arrayContaining(["authKey", "usbSerial"]));
    expect(await columns("Controllers")).toContain("readEventPointer");
    await expectEveryRow();

    // This undoes v_2_9 back to v_2_5. The columns of v_2_5 and v_2_6 go, while activeGeneralTime,
    // from v_1_2, stays.
    await start("down", "v_2_4");
    expect(await version()).toEqual([{ version: "v_2_4" }]);
    expect(await columns("Converters")).not.toContain("usbSerial");
    expect(await columns("Controllers")).not.toContain("readEventPointer");
    expect(await columns("Controllers")).toContain("activeGeneralTime");
    await expectEveryRow();
  });

  test("all the way down and up again every row is still there", async () => {
    await start();
    // SQLite refuses to drop a column that an index uses. The way down has to drop this index
    // before displayFlag, or the failure would show up in `passedOver`.
    await database.execute('CREATE INDEX "shown" ON "AccessGateWayEvents" ("time", "displayFlag")');
    await start("down", "base");
    expect(passedOver).not.toHaveBeenCalled();
    expect(await columns("AccessGateWayEvents")).not.toContain("displayFlag");
    await expectEveryRow();
    await start();
    expect(passedOver).not.toHaveBeenCalled();
    await expectEveryRow();
  });

  test.each(["base", "v_1_4", "v_2_4"])(
    "a start cut off before the stamp left %s: the next one repeats the steps",
    async (left) => {
      await start();
      // The schema is already the newest and only the stamp is old, as after a start that ended
      // before writing it. From "base" all steps run again and must find nothing to do.
      await database.execute(`UPDATE "Versions" SET "version" = '${left}'`);
      await start();
      expect(await version()).toEqual([{ version: newest }]);
      expect(passedOver).not.toHaveBeenCalled();
      await expectEveryRow();
    },
  );

  test("a record that an older version has read late takes nobody back", async () => {
    await start();
    const seconds = (count: number) => Date.now() + count * 1000;
    const { EVENT_KEY_FOUND_DOOR_UNLOCKED: type, EVENT_KEY_NOT_FOUND } = EventType;
    // The expected flags follow from the latest time stored before each record. The one at -150 s
    // is 50 s behind the one at -100 s, more than the 20 s allowed, so it is late; the one at -110
    // s is only 10 s behind. If the unknown key at -10 s counted, the record at -50 s would be 40
    // s late. The last one is 40 s behind, but has an instant and is left out. The first is more
    // than 14 hours ahead; if it counted, all later ones would be late.
    const records = [
      // The clock has been set back since.
      { type, time: seconds(1e7), hasGoneOn: false },
      { type, time: seconds(-100), hasGoneOn: false },
      { type, time: seconds(-150), hasGoneOn: true },
      // The clocks of two doors differ a little.
      { type, time: seconds(-110), hasGoneOn: false },
      { type: EVENT_KEY_NOT_FOUND, time: seconds(-10), hasGoneOn: false },
      { type, time: seconds(-50), hasGoneOn: false },
      { type, time: seconds(-90), instant: seconds(0), hasGoneOn: false },
    ];
    for (const { type, time, instant = null } of records)
      await database.execute(`
        INSERT INTO "AccessGateWayEvents"
          ("number", "direction", "type", "time", "instant", "employeeId", "createdAt", "updatedAt")
        VALUES (1715004, 0, ${type}, ${time}, ${instant}, 1, CURRENT_TIMESTAMP, CURRENT_TIMESTAMP)`);
    await database.execute(`UPDATE "Versions" SET "version" = 'v_2_7'`);
    await start();
    // The old database has an event of its own, stored before these, so the first row is dropped.
    const [, ...stored] = await database.select(
      'SELECT "hasGoneOn" FROM "AccessGateWayEvents" ORDER BY "id"',
    );
    expect(stored.map(({ hasGoneOn }) => Boolean(hasGoneOn))).toEqual(records.map((one) => one.hasGoneOn));
  });

  test("a name with several blanks gets single ones", async () => {
    await start();
    // The no-break space becomes a plain one, which makes a run of two before "Ida". Each run then
    // shrinks to one blank, and the leading blank is trimmed.
    await database.execute(`UPDATE "Employees" SET "fullName" = ' Moss   Tina\u00a0 Ida'`);
    await database.execute(`UPDATE "Versions" SET "version" = 'v_2_8'`);
    await start();
    expect((await database.select('SELECT "fullName" FROM "Employees"'))[0]).toEqual({
      fullName: "Moss Tina Ida",
    });
  });

  test("what belongs to a card, a converter, a person or an account goes with it", async () => {
    await start();
    await database.execute('INSERT INTO "ModePeriods" ("number", "cntrlId") VALUES (1, 1)');
    await database.execute(
      `INSERT INTO "ReasonsLockModes" VALUES (1, 'Holiday', 'H', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP)`,
    );
    await database.execute(`
      INSERT INTO "EmployeesLockModes"
        ("dateFrom", "dateTo", "status", "substatus", "reasonId", "employeeId", "createdAt", "updatedAt")
      VALUES (1791849600000, 1791936000000, true, 2, 1, 1, CURRENT_TIMESTAMP, CURRENT_TIMESTAMP)`);
    await database.execute(`
      INSERT INTO "UsersAuthLinks" ("userId", "urlLink", "createdAt", "updatedAt")
      VALUES (2, 'a1', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP)`);

    // Of the two memories only the one that refers to identifier 1 goes, by the reference that
    // v_1_5 adds.
    await database.execute('DELETE FROM "Identifiers" WHERE "id" = 1');
    expect(await database.select('SELECT "id" FROM "ControllerMemories"')).toEqual([{ id: 2 }]);
    // ModePeriods refers to Controllers, not to Converters, so it ends up empty only if the
    // controllers go with their converter.
    for (const table of ["Converters", "Employees", "Users"])
      await database.execute(`DELETE FROM "${table}"`);
    const now = await database.rows();
    for (const table of [
      "ControllerActions",
      "IdentifierLogs",
      "ModePeriods",
      "EmployeesLockModes",
      "UsersAuthLinks",
    ])
      expect(now.get(table)).toEqual([]);
  });

  test("every column that a model has reaches an old database", async () => {
    await start();
    for (const { definition } of Object.values(modelClasses))
      expect(await columns(definition.name)).toEqual(expect.arrayContaining(Object.keys(definition.columns)));
  });

  test("a version between the known ones ends the start, one beyond them is left as it is", async () => {
    await start();
    const stamp = (name: string) => database.execute(`UPDATE "Versions" SET "version" = '${name}'`);
    // Read as numbers it lies between v_1_9 and v_2_0, but no step has that name.
    await stamp("v_1_11");
    await expect(start()).rejects.toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    await stamp("v_3_0");
    await start();
    expect(await version()).toEqual([{ version: "v_3_0" }]);
  });

  test("rows that refer to nothing stay, and the start goes on without the rule", async () => {
    // No identifier 77 exists, so the reference can't be added. The three references of v_1_5 form
    // one optional step, hence a single printed failure.
    await database.execute('UPDATE "ControllerMemories" SET "identifierId" = 77 WHERE "id" = 2');
    // The rows read before the test still have the old identifierId and would no longer match.
    rows = await database.rows();
    await start();
    expect(passedOver).toHaveBeenCalledOnce();
    expect(await version()).toEqual([{ version: newest }]);
    await expectEveryRow();
  });
});
