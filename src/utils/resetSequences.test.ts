/*
 * Inserts rows with given ids on each engine, resets the sequences inside a transaction and checks
 * which id the next row gets. PostgreSQL has to report the sequence that can't move and still move
 * the other one.
 */
import { expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { resetSequences } from "./resetSequences.ts";

onBothEngines((database, dialect) => {
  test("new rows get ids that no loaded one has, also when a sequence is at its end", async () => {
    const { connection, Department, ReasonsLockMode } = database.models;
    // A reset aims one above the highest id. For 2147483647 that exceeds a 32-bit sequence, while
    // 500 leads to 501.
    const [LAST, loaded] = [2 ** 31 - 1, 500];
    await Department.table.insert({ id: LAST, name: "Last", accessTypeSource: "allow" });
    await ReasonsLockMode.table.insert({ id: loaded, fullTitel: "Loaded", abbreviation: "L" });
    const reset = await connection.transaction(() =>
      resetSequences(connection.sequelize, connection.transactionInForce),
    );
    if (dialect === "sqlite") expect(reset).toMatchObject({ message: "Nothing to reset", data: { qty: 0 } });
    else
      expect(reset).toMatchObject({
        status: "ERROR",
        message: expect.stringMatching(/^TABLE: \["Departments"\] SEQUENCE: /),
      });
    const next = await ReasonsLockMode.table.insert({ fullTitel: "Next", abbreviation: "N" });
    expect(next.id).toBe(loaded + 1);
    expect(await resetSequences(null)).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
  });
});
