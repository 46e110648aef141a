import { expect, test, vi } from "vitest";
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

  test("a write that has waited for new tables was meant for other rows, unless the old ones stay", async () => {
    const { Version, connection } = database.models;
    const write = (version: string) => Version.table.update({ version }, {});
    const stored = async () => (await Version.table.findOne())?.version;

    const replaced = vi.fn();
    const replacing = connection.replace(() => write("new"), replaced);
    const waiting = write("waiting");
    await expect(waiting).rejects.toThrow("replaced");
    expect([await replacing, await stored()]).toEqual([1, "new"]);
    expect(replaced).toHaveBeenCalledOnce();

    const failing = connection.replace(async () => {
      await write("newer");
      throw new Error("A row is refused");
    }, replaced);
    const later = write("later");
    await expect(failing).rejects.toThrow("refused");
    expect([await later, await stored()]).toEqual([1, "later"]);
    expect(replaced).toHaveBeenCalledOnce();
  });
});
