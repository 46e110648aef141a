import { expect, test } from "vitest";
import { onBothEngines } from "../../../test/support/database.ts";

onBothEngines((database) => {
  test("others read while a plain write waits for a long transaction", async () => {
    const { Version, connection } = database.models;
    const steps: string[] = [];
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
});
