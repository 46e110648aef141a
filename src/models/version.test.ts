/*
 * Checks that the version row is inserted once and then updated in place.
 */
import { expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";

onBothEngines((database) => {
  test("keeps one row", async () => {
    const { Version, connection } = database.models;
    await connection.sequelize.query('DELETE FROM "Versions"');
    expect(await Version.get()).toMatchObject({ status: "ERROR_NOT_FOUND" });
    await Version.versionUpdate(null, "v_1_0");
    // Deleting rows doesn't give their ids back, so the insert above took id 2.
    await Version.versionUpdate(2, "v_2_6");
    expect(await Version.get()).toMatchObject({ status: "OK", data: { id: 2, version: "v_2_6" } });
  });
});
