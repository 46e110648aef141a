/*
 * Makes the creation of an index fail during a first start and checks that no table stays behind,
 * so that the next start on the same engine builds the database and records the version "v_2_9".
 */
import { expect, test, vi } from "vitest";
import { dialects, emptyDatabase } from "../../../test/support/database.ts";
import { Connection } from "./connection.ts";
import { openModels } from "./open.ts";
import { Schema } from "./schema.ts";

test.each(dialects)("a first start that is cut off among the tables begins anew on %s", async (dialect) => {
  const { engine, drop } = await emptyDatabase(dialect);
  const observer = new Connection(engine);
  // Just one call is rejected; the second start gets the real createIndex again.
  vi.spyOn(Schema.prototype, "createIndex").mockRejectedValueOnce(new Error("cut off"));
  await expect(openModels(engine)).rejects.toThrow("cut off");
  const left = [...(await new Schema(observer).tables()).keys()];
  expect(left).toEqual([]);

  const models = await openModels(engine);
  expect(await models.Version.get()).toMatchObject({ data: { version: "v_2_9" } });
  await models.connection.close();
  await observer.close();
  await drop();
});
