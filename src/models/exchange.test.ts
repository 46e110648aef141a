/*
 * Checks that tables can be exported, emptied and imported again without loss. One list of names
 * leads through the models: forwards for export and import, backwards for emptying. The second
 * test works on the department that the first one has put back, so their order counts.
 */
import { expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { insertSite, siteTables } from "../../test/support/site.ts";
import { type BasicResponse, isOk } from "../utils/response.ts";

interface AnyModel {
  export(): Promise<BasicResponse<object[]>>;
  empty(): Promise<BasicResponse<number>>;
  import(rows?: object[]): Promise<BasicResponse<object[]>>;
}

onBothEngines((database) => {
  // A table that refers to another has to stand behind it: the import fills them in this order,
  // and emptying goes the other way.
  const tables = ["utcTimeZone", "IdentifierType", ...siteTables] as const;
  const models = () => tables.map((name) => [name, database.models[name] as AnyModel] as const);

  async function dump(): Promise<Record<string, object[]>> {
    const rows: Record<string, object[]> = {};
    for (const [name, model] of models()) {
      const result = await model.export();
      if (!isOk(result)) throw result;
      rows[name] = result.data;
    }
    return rows;
  }

  test("a dumped site comes back as it was", async () => {
    await insertSite(database.models);
    const before = await dump();
    // The parent 2 comes before its child 1, so rows that are inserted in this order find their
    // parent.
    expect(before.Entity).toMatchObject([
      { id: 2, parentId: null },
      { id: 1, parentId: 2 },
    ]);
    expect(before.EmployeesLockMode).toHaveLength(1);

    for (const [, model] of models().reverse()) expect(await model.empty()).toMatchObject({ status: "OK" });
    expect(Object.values(await dump()).flat()).toEqual([]);

    // As text and back, the rows keep only what JSON can hold, and the import has to manage with
    // that.
    const dumped = JSON.parse(JSON.stringify(before));
    for (const [name, model] of models())
      expect(await model.import(dumped[name])).toMatchObject({
        status: "OK",
        data: { length: before[name]?.length },
      });
    expect(await dump()).toEqual(before);
  });

  test("rows whose ids are taken are refused, all of them", async () => {
    const Department = database.models.Department as AnyModel;
    const [stored] = (await dump()).Department ?? [];
    // Id 77 is free, the other one is taken. The single row found afterwards shows that 77 wasn't
    // stored either.
    const rows = [{ ...stored, id: 77 }, { ...stored }];
    expect(await Department.import(rows)).toMatchObject({ status: "ERROR_INVALID_DATA" });
    expect(await Department.export()).toMatchObject({ data: { length: 1 } });
    expect(await Department.import(undefined)).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    expect(await Department.import([])).toMatchObject({ status: "OK", data: [] });
  });
});
