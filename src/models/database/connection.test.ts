/*
 * Drives `Connection` against real SQLite and PostgreSQL databases and checks what happens when
 * work overlaps or a database stops cooperating. The two tests shared by both engines take their
 * models from the harness; the others open a database themselves and must close the connection
 * before they drop it. Overlap is staged by hand: a promise holds a transaction or a replacement
 * open while another write is started, and the order of the results shows who waited.
 */
import { readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { emptyDatabase, onBothEngines } from "../../../test/support/database.ts";
import { DatabaseLine } from "../../../test/support/databaseLine.ts";
import { sqlite3 } from "../../utils/sqlite3.ts";
import { Connection } from "./connection.ts";
import { openModels } from "./open.ts";

onBothEngines((database) => {
  test("others read while a plain write waits for a long transaction", async () => {
    const { Version, connection } = database.models;
    const steps: string[] = [];
    // The executor below assigns the real function in the same run that calls `begun`, so it is in
    // place once `hasBegun` has been awaited.
    let end = () => {};
    const hasBegun = new Promise<void>((begun) => {
      void connection.transaction(async () => {
        await Version.table.update({ version: "first" }, {});
        begun();
        await new Promise<void>((resolve) => (end = resolve));
        steps.push("transaction");
      });
    });
    await hasBegun;
    const write = Version.table.update({ version: "second" }, {}).then(() => steps.push("write"));
    for (let reads = 0; reads < 20; reads++) await Version.table.findOne();
    steps.push("reads");
    end();
    await write;
    expect(steps).toEqual(["reads", "transaction", "write"]);
    expect(await Version.table.findOne()).toMatchObject({ version: "second" });
  });

  test("a write that has waited for new tables was meant for other rows, unless the old ones stay", async () => {
    const { Version, connection } = database.models;
    const write = (version: string) => Version.table.update({ version }, {});
    const stored = async () => (await Version.table.findOne())?.version;

    const replaced = vi.fn();
    const replacing = connection.replace(() => write("new"), replaced);
    // It notes the count of replacements, 0, before it waits. When its turn comes the count is 1,
    // so it is refused instead of overwriting "new".
    const waiting = write("waiting");
    await expect(waiting).rejects.toThrow("replaced");
    expect([await replacing, await stored()]).toEqual([1, "new"]);
    expect(replaced).toHaveBeenCalledOnce();

    const failing = connection.replace(async () => {
      await write("newer");
      throw new Error("A row is refused");
    }, replaced);
    // The rollback leaves the count at 1, as it was when this write started, so it may run.
    const later = write("later");
    await expect(failing).rejects.toThrow("refused");
    expect([await later, await stored()]).toEqual([1, "later"]);
    expect(replaced).toHaveBeenCalledOnce();
  });
});

test("a file that could only be read at first can be written once that is mended", async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  const { Version, connection } = await openModels(engine);
  await connection.sequelize.query("PRAGMA query_only = ON");
  const write = () => Version.table.update({ version: "new" }, {});
  await expect(write()).rejects.toThrow("SQLITE_READONLY");
  expect(await write()).toBe(1);
  await connection.close();
  await drop();
});

/** Milliseconds until the system asks the other end of a line whether it is there; none if it never does. */
function nextProbe(port: number): number | undefined {
  const [ESTABLISHED, KEEP_ALIVE] = ["01", "02"];
  // The table lists ports in hexadecimal: 5432 is sought as ":1538".
  const place = `:${port.toString(16).toUpperCase().padStart(4, "0")}`;
  const sockets = readFileSync("/proc/net/tcp", "utf8")
    .split("\n")
    .map((line) => line.trim().split(/\s+/));
  const [, , , , , timer = ""] =
    sockets.find(([, , remote, state]) => remote?.endsWith(place) && state === ESTABLISHED) ?? [];
  const [kind, ticks = ""] = timer.split(":");
  // Ticks are hundredths of a second, in hexadecimal: 3E8 is 1000 ticks, thus 10000 ms.
  return kind === KEEP_ALIVE ? Number.parseInt(ticks, 16) * 10 : undefined;
}

test("a PostgreSQL that vanishes or hangs isn't waited for without end", async ({ onTestFinished }) => {
  const { engine, drop } = await emptyDatabase("postgres");
  if (engine.dialect !== "postgres") throw new Error("This needs PostgreSQL.");
  const line = await DatabaseLine.to(engine.port);
  const connection = new Connection({ ...engine, port: line.port });
  onTestFinished(async () => {
    vi.useRealTimers();
    await connection.close();
    line.close();
    await drop();
  });
  const read = () => connection.sequelize.query("SELECT 1");
  line.set("hanging");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // The expectation is attached before the clock moves, so the rejection never goes unhandled.
  const failed = expect(read()).rejects.toThrow("timeout");
  await vi.advanceTimersByTimeAsync(30_000);
  await failed;
  vi.useRealTimers();
  line.set("open");
  await read();
  if (process.platform === "linux") expect(nextProbe(line.port)).toBeLessThanOrEqual(10_000);
});

test("reading rows takes SQLite one statement", async () => {
  const { engine, drop } = await emptyDatabase("sqlite");
  const { Version, connection } = await openModels(engine);
  // Spied on only after opening, whose own statements would count, too.
  const statements = vi.spyOn(sqlite3.Database.prototype, "all");
  await Version.table.findOne();
  expect(statements).toHaveBeenCalledOnce();
  statements.mockRestore();
  await connection.close();
  await drop();
});
