/*
 * Checks that the evacuation state of doors survives a restart and a failed write. One instance
 * takes commands and stores them, and after each round a new instance loads the same table and is
 * asked about three doors.
 */
import { expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { Evacuation } from "./evacuation.ts";

onBothEngines((database) => {
  test("what doors have yet to hear outlives the server, although the database was away at first", async () => {
    const { models } = database;
    const { Evacuation: before } = models;
    const restarted = async () => {
      // The new instance shares only the table, so it knows just what `store` wrote.
      const after = new Evacuation(before.table, models);
      await after.load();
      return ["gate", "lobby", "store"].map((door) => [after.isOn(door), after.isOver(door)]);
    };
    before.begin(["gate", "lobby"]);
    await before.store();
    expect(await restarted()).toEqual([
      [true, false],
      [true, false],
      [false, false],
    ]);

    // One was commanded by a server that couldn't store it.
    before.end(["store"]);
    // Only the first transaction fails, so the second `store` must still write what the first
    // couldn't.
    vi.spyOn(models.connection, "transaction").mockRejectedValueOnce(new Error("away"));
    await expect(before.store()).rejects.toThrow("away");
    // The end holds for gate and lobby too, though only store was named. Gate has answered, so it
    // is no longer over.
    before.acknowledgeEnd("gate");
    await before.store();
    expect(await restarted()).toEqual([
      [false, false],
      [false, true],
      [false, true],
    ]);

    // A late answer is about the last fire.
    before.begin(["lobby"]);
    before.acknowledgeEnd("lobby");
    before.acknowledgeEnd("store");
    await before.store();
    expect(await restarted()).toEqual([
      [false, false],
      [true, false],
      [false, false],
    ]);
  });
});
