import { ConnectionError } from "sequelize";
import { beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { failure, unwrap } from "../utils/response.ts";
import { SytemSettingsClass } from "./systemSettingsClass.ts";

onBothEngines((database) => {
  let settings: SytemSettingsClass;

  beforeEach(async () => {
    await database.models.SystemSetting.setToDefault();
    settings = await SytemSettingsClass.build(database.models);
  });

  const stored = async (name: string) =>
    (await SytemSettingsClass.build(database.models)).values.get(name)?.v;

  test("holds every default in its own type", () => {
    expect(settings.values.size).toBe(39);
    expect(settings.values.get("idtnf_def_period")?.v).toBe(7_889_229_000);
    expect(settings.values.get("dbmaint_last_run")?.v).toBe("");
    expect(settings.values.get("time_zone_state")?.v).toBe(true);
  });

  test("a database that is away for a moment is waited for", async () => {
    const away = new ConnectionError(new Error("The database system is starting up"));
    vi.spyOn(database.models.SystemSetting.table, "find").mockRejectedValueOnce(away);
    expect(await stored("time_zone_state")).toBe(true);
  });

  test("a change is stored, then in force, then announced", async () => {
    const heard: unknown[] = [];
    settings.on("tcp_server_port", (change) =>
      heard.push(unwrap(change).value, settings.values.get("tcp_server_port")?.v),
    );
    expect(await settings.setBatch({ tcp_server_port: 25002, no_such_setting: 1 })).toMatchObject({
      status: "OK",
      message: "Set new values for tcp_server_port",
    });
    expect(heard).toEqual([25002, 25002]);
    expect(await stored("tcp_server_port")).toBe(25002);
  });

  test("a refused value changes nothing, the others of its batch stay changed", async () => {
    const change = vi.fn();
    settings.on("change", change);
    expect(
      await settings.setBatch({
        tcp_server_state: false,
        tcp_server_port: "25000",
        dbmaint_schedule: "61 * * * *",
        backup_system_schedule: "2026-12-24T16:42:23",
      }),
    ).toMatchObject({
      status: "ERROR",
      message:
        "Set values failed for tcp_server_port: wrong type src type: string -> dst type: number; " +
        "dbmaint_schedule: wrong cron expression [61 * * * *] for dbmaint_schedule; " +
        "backup_system_schedule: wrong cron expression [2026-12-24T16:42:23] for backup_system_schedule",
    });
    expect(change).toHaveBeenCalledOnce();
    expect([
      await stored("tcp_server_state"),
      await stored("tcp_server_port"),
      await stored("dbmaint_schedule"),
    ]).toEqual([false, 25000, "0 0 * * *"]);
  });

  test("a reset brings the defaults back, with the host's time zone", async () => {
    const offset = vi.spyOn(Date.prototype, "getTimezoneOffset").mockReturnValue(-345);
    await settings.setBatch({ tcp_server_port: 1 });
    expect(await settings.setToDefault()).toMatchObject({ status: "OK" });
    expect(settings.values.get("tcp_server_port")?.v).toBe(25000);
    expect(settings.values.get("time_zone_value")?.v).toBe(24);
    offset.mockReturnValue(150);
    expect(await stored("time_zone_value")).toBe(24);
    await settings.setToDefault();
    expect(await stored("time_zone_value")).toBe(666);
    offset.mockRestore();
  });

  test("doors that followed the common time keep it as their own when that ends", async () => {
    const { Controller, Converter } = database.models;
    const line = { address: "10.0.0.5", port: 1000, connType: "TCP", state: "ACTIVE" };
    const { id: converterId } = await Converter.table.insert(line);
    const door = { idOnBus: 2, type: "G1", inverseDirection: false, converterId, utcTimeZoneId: 1 };
    await Controller.table.insertAll([
      { ...door, serial: "1" },
      { ...door, serial: "2", activeGeneralTime: false, utcTimeZoneId: 5 },
    ]);
    await settings.setBatch({ time_zone_value: 18 });
    const zones = async () => (await Controller.table.find()).map(({ utcTimeZoneId }) => utcTimeZoneId);
    const failed = vi.spyOn(database.models.SystemSetting, "set").mockResolvedValueOnce(failure("ERROR", ""));
    expect((await settings.setBatch({ time_zone_state: false })).status).toBe("ERROR");
    expect([await zones(), settings.values.get("time_zone_state")?.v]).toEqual([[1, 5], true]);
    failed.mockRestore();
    expect((await settings.setBatch({ time_zone_state: false })).status).toBe("OK");
    expect([await zones(), await stored("time_zone_state")]).toEqual([[18, 5], false]);
    await Converter.empty();
  });

  test("a start adds the settings that an older version didn't have", async () => {
    const { SystemSetting } = database.models;
    await SystemSetting.table.delete({ name: ["tcp_server_port", "tcp_server_state"] });
    await SystemSetting.table.insert({ name: "own", dataType: "string", value: "kept" });
    await SystemSetting.default();
    expect((await SytemSettingsClass.build(database.models)).values.size).toBe(40);
  });
});
