import { beforeEach, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { useSettings } from "../../test/support/settings.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let SyncLog: Models["ControllerSyncLog"];

  beforeEach(async () => {
    SyncLog = database.models.ControllerSyncLog;
    await SyncLog.table.delete();
  });

  test("keeps what a run reported, newest first", async () => {
    const details = { written: 1 };
    await SyncLog.add({ controllerId: 1, controllerSerial: 100, action: "START", user: "core", details });
    await SyncLog.add({ controllerId: 2, controllerName: "x".repeat(300), action: "BUSY", mode: "MANUAL" });
    const [busy, start] = await SyncLog.table.find({ order: [["id", "DESC"]] });
    await SyncLog.table.update({ details: "{broken" }, { id: busy?.id ?? 0 });
    expect(await SyncLog.getAll()).toMatchObject({
      data: [
        { controllerName: "x".repeat(255), mode: "MANUAL", details: "{broken" },
        { id: start?.id, controllerSerial: "100", mode: "AUTO", details, controllerName: null },
      ],
    });
    expect(await SyncLog.getPage({ limit: "25", offset: 0, controllerId: 2 })).toMatchObject({
      data: { recordsTotal: 1, recordsFiltered: 1, data: [{ controllerId: 2 }] },
    });
    const refused = { status: "ERROR_INVALID_PARAMETER" };
    expect(await SyncLog.getPage({ limit: 0, offset: 0 })).toMatchObject(refused);
    expect(await SyncLog.getPage({ limit: 1, offset: -1 })).toMatchObject(refused);
    expect(await SyncLog.add({ controllerId: 1 } as never)).toMatchObject(refused);
  });

  test("the last successes are read once, and miss neither a new one nor a rotation", async () => {
    const success = (controllerId: number, time: number) =>
      SyncLog.add({ controllerId, time, action: "SUCCESS", user: "root" });
    await success(1, 10);
    await success(1, 20);
    await SyncLog.add({ controllerId: 1, time: 30, action: "ERROR" });
    const last = { mode: "AUTO", user: "root" };
    const [first, second] = await Promise.all([
      SyncLog.getLastSuccessMap(),
      SyncLog.getLastSuccessMap(),
      success(2, 40),
    ]);
    expect(first).toBe(second);
    expect(Object.fromEntries(first)).toEqual({ 1: { time: 20, ...last }, 2: { time: 40, ...last } });
    await success(1, 50);
    expect((await SyncLog.getLastSuccessMap()).get(1)).toMatchObject({ time: 50 });

    await success(3, 60);
    useSettings({ rotation_sync_size: "2" });
    expect(await SyncLog.deleteForRotation()).toMatchObject({ status: "OK", data: 4 });
    expect([...(await SyncLog.getLastSuccessMap()).keys()]).toEqual([1, 3]);
  });

  test.each([
    ["0", 3],
    [3, 3],
    [2, 2],
    [-1, 3],
    ["many", 3],
    [undefined, 3],
  ])("with the size %j three rows are rotated to %i", async (rotation_sync_size, left) => {
    for (const controllerId of [1, 2, 3]) await SyncLog.add({ controllerId, action: "BUSY" });
    useSettings({ rotation_sync_size });
    const refusal = { status: "ERROR_NOT_FOUND" };
    const done = { status: "OK", data: 3 - left };
    expect(await SyncLog.deleteForRotation()).toMatchObject(
      left < 3 || rotation_sync_size === "0" ? done : refusal,
    );
    const rows = await SyncLog.table.find();
    expect(rows.map(({ controllerId }) => controllerId)).toEqual([1, 2, 3].slice(3 - left));
  });
});
