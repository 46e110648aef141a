import { expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";

onBothEngines((database) => {
  test("keeps one row", async () => {
    const { Version } = database.models;
    expect(await Version.get()).toMatchObject({ status: "ERROR_NOT_FOUND" });
    await Version.versionUpdate(null, "v_1_0");
    await Version.versionUpdate(1, "v_2_6");
    expect(await Version.get()).toMatchObject({ status: "OK", data: { id: 1, version: "v_2_6" } });
  });
});
