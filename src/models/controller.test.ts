/*
 * Checks the controller model's answers, and the rows they leave behind, against two database
 * engines. The models are filled once with a site and a second converter, and the tests then share
 * these tables, so rows that one test adds are still there for the next. Expectations therefore
 * lean on ids just created or on counts taken shortly before. The list of passage points also
 * needs the earlier tests to have taken their controllers out of the zones again. Most operations
 * are judged by their answer's `status`, `message` and `data`, the remaining effects by reading
 * tables, events or spied calls.
 */
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { dataOf } from "../../test/support/results.ts";
import { insertSite } from "../../test/support/site.ts";
import type { ControllerRow, NewController } from "./controller.ts";
import type { Models } from "./registry.ts";

onBothEngines((database) => {
  let models: Models;
  let Controller: Models["Controller"];
  // Id of a converter other than converter 1, so that a controller can be stored here and show up
  // there.
  let otherBus: number;

  beforeAll(async () => {
    ({ models } = database);
    ({ Controller } = models);
    // The tests count on this data by fixed ids: controller 1 on converter 1 serves zone 1,
    // "Office", and zone 2 is "Yard".
    await insertSite(models);
    const line = { state: "ACTIVE", address: "10.0.0.6", port: 1, connType: "TCP" };
    ({ id: otherBus } = await models.Converter.table.insert(line));
  });

  afterEach(() => void vi.restoreAllMocks());

  // `props` comes last in the spread and so overrides the type and the bus number. Without a
  // serial the model draws one, so repeated calls make new rows instead of reconnecting a stored
  // controller.
  async function add(props: NewController = {}, converterId = otherBus): Promise<ControllerRow> {
    return dataOf(await Controller.add({ type: "G1", idOnBus: 3, ...props }, converterId));
  }

  test("a new controller is switched on, and gets a zone and a serial when it has none", async () => {
    // Neither value is taken over: the row gets an id of its own, and a state that `stateOf`
    // doesn't know falls back to "ACTIVE".
    const created = await add({ id: 4711, state: "unheard of" });
    expect(created).toMatchObject({ state: "ACTIVE", utcTimeZoneId: 1, inverseDirection: false });
    expect(created.id).not.toBe(4711);
    expect(Number(created.serial)).toBeGreaterThanOrEqual(40_000);
    expect(Number(created.serial)).toBeLessThan(50_000);
    // The number 0 counts as empty for `idOnBus`, so the row is refused although the property is
    // given.
    expect(await Controller.add({ type: "G1", idOnBus: 0 }, 1)).toMatchObject({
      status: "ERROR_INVALID_DATA",
    });
  });

  test("drawn serials are free, also when many controllers come at once", async () => {
    const random = vi.spyOn(Math, "random");
    // Serials are 40000 plus the draw times 10000. The first controller takes 0.5, which is 45000.
    // The second draws 45000 again, finds it stored and goes on to 46000. The third meets both and
    // ends at 47000. This order of draws only comes about if one `add` has stored its row before
    // the next one begins to draw.
    for (const draw of [0.5, 0.5, 0.6, 0.5, 0.6, 0.7]) random.mockReturnValueOnce(draw);
    const serials = await Promise.all([add(), add(), add()]);
    expect(serials.map(({ serial }) => serial)).toEqual(["45000", "46000", "47000"]);
  });

  test("a stored controller that shows up on another bus moves there and keeps its settings", async () => {
    // A numeric serial and a numeric state on purpose: they are stored as "500" and "DISACTIVE",
    // which the reconnect below has to find and keep.
    const stored = await add({ serial: 500, name: "Back door", state: 0 as never });
    const quantity = await Controller.table.count();
    // Converter and bus number come from the incoming data, while name and state stay those of the
    // stored row.
    expect(await add({ serial: "500", idOnBus: 9, name: "New" }, 1)).toMatchObject({
      id: stored.id,
      converterId: 1,
      idOnBus: 9,
      name: "Back door",
      state: "DISACTIVE",
    });
    // The same serial with another type is taken for a different device. The answer carries the
    // stored row, still on converter 1, where the reconnect above has put it.
    const other = await Controller.add({ type: "G2", serial: "500", idOnBus: 3 }, otherBus);
    expect(other).toMatchObject({
      status: "ERROR_INVALID_DATA",
      message: "Controller with serial [500] is already in system as [G1], incoming type is [G2]",
      data: { id: stored.id, converterId: 1 },
    });
    expect(await Controller.table.count()).toBe(quantity);
  });

  test("changes name what they changed", async () => {
    const { id } = await add();
    expect(await Controller.switchState(id, 2)).toMatchObject({ message: "Wrong state: 2" });
    expect(await Controller.switchState(id, "0")).toMatchObject({ status: "OK", data: "DISACTIVE" });
    // No row has the id 0, so the update changes nothing, which `switchState` reports as invalid
    // data and not as "not found".
    expect(await Controller.switchState(0, 1)).toMatchObject({ status: "ERROR_INVALID_DATA" });
    expect(await Controller.switchClearFlag(id, { clearMemory: true })).toMatchObject({
      data: { state: "DISACTIVE", clearMemory: true },
    });
    expect(await Controller.getClearFlag(id)).toMatchObject({ data: { clearMemory: true } });
    // 0 is a valid position in the journal and must not be mistaken for an absent pointer.
    expect(await Controller.setReadEventPointer(id, 0)).toMatchObject({ status: "OK", data: 0 });
    expect(await Controller.setGlobalProps(id, { fireMode: 1 })).toMatchObject({ data: { fireMode: 1 } });
    expect(await Controller.getProps(id)).toMatchObject({ data: { readEventPointer: 0, fireMode: 1 } });
    // An id that no row has is told apart from no id at all: the first is not found, the second an
    // invalid parameter.
    expect(await Controller.getProps(0)).toMatchObject({ status: "ERROR_NOT_FOUND", data: 0 });
    expect(await Controller.getProps(null)).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    expect(await Controller.getSpecific([id, 0])).toMatchObject({ data: { [id]: { id } } });
  });

  test("tells who listens which zone a controller was given, and takes its pass point with the zone", async () => {
    const heard = vi.fn();
    Controller.events.on(Controller.EventsAlias.CONTROLLER_ASSIGN, heard);
    const { id: controllerId } = await add();
    const { id: lonely } = await add();
    // The id 0 changes no row and must not be told to listeners, which is why three calls lead to
    // two events below.
    for (const id of [controllerId, lonely, 0]) await Controller.connectObject(id, 2);
    expect(heard.mock.calls.map(([name, { data }]) => [name, data])).toEqual([
      ["CONTROLLER_ASSIGN", { entityId: 2, controllerId }],
      ["CONTROLLER_ASSIGN", { entityId: 2, controllerId: lonely }],
    ]);
    // `lonely` gets no pass point name, so that clearing the zone below also covers a controller
    // for which nothing was set up.
    await models.PassPoint.changeName(controllerId, "Back door");
    expect(await Controller.getAllConnectEntity(2)).toMatchObject({ data: { length: 2 } });

    // Pass points are deleted before the controllers leave the zone. When that deletion fails, its
    // message becomes the answer and both controllers must still be in zone 2.
    const broken = vi.spyOn(models.PassPoint.table, "delete").mockRejectedValueOnce(new Error("disk full"));
    expect(await Controller.deleteObject(controllerId)).toMatchObject({ message: "disk full" });
    broken.mockRestore();
    expect(await Controller.getAllConnectEntity(2)).toMatchObject({ data: { length: 2 } });
    // With "allDelete" the 2 is the id of a zone, not of a controller.
    expect(await Controller.deleteObject(2, "allDelete")).toMatchObject({ status: "OK" });
    expect(await Controller.getAllConnectEntity(2)).toMatchObject({ status: "OK", data: [] });
    expect(await models.PassPoint.getByControllerId(controllerId)).toMatchObject({
      status: "ERROR_NOT_FOUND",
    });
    // The zone is empty by now. Clearing it once more still succeeds, and the pass point of
    // controller 1, which serves another zone, is left alone.
    expect(await Controller.deleteObject(2, "allDelete")).toMatchObject({ status: "OK" });
    expect(await models.PassPoint.getByControllerId(1)).toMatchObject({ status: "OK" });
  });

  test("keeps the hours of the zone that it serves", async () => {
    const { id } = await add();
    expect(await Controller.getTimePeriods(1)).toMatchObject({ data: [{ from: "08:00", to: "18:00" }] });
    // The new controller exists but serves no zone; below, the id 0 has no controller at all. The
    // two cases differ in their message.
    expect(await Controller.getTimePeriods(id)).toMatchObject({
      message: expect.stringContaining("have entity"),
    });
    expect(await Controller.getTimePeriods(0)).toMatchObject({
      message: expect.stringContaining("doesn't found"),
    });
  });

  test("lists the controllers of zones with their pass points", async () => {
    const { id } = await add({ name: "Zebra" });
    await Controller.connectObject(id, 2);
    // The order names the related record, its column and the direction, which selects the sortable
    // column "PassPoint.name".
    const query = { limit: 10, offset: 0, order: [["PassPoint", "name", "desc"]] };
    await models.PassPoint.changeName(1, "Entrance");
    const all = dataOf(await Controller.getPassagePoints(query));
    // The total also counts controllers without a zone, left over from the earlier tests. The
    // filtered number covers just controller 1 and the new one.
    expect(all.qtyControllerInDB).toBeGreaterThan(2);
    expect(all).toMatchObject({
      qtyControllerFilteredInDB: 2,
      controllerList: [
        {
          controller: { id: 1, serial: "100" },
          entity: { name: "Office" },
          passPoint: {
            name: "Entrance",
            state: true,
            inside: { entityId: 1, title: null, isActiveTitle: false },
            outside: { entityId: 2 },
          },
        },
        { controller: { id }, entity: { name: "Yard" } },
      ],
    });
    // One search text for each place that is looked through: the controller's name "Zebra", the
    // pass point's name "Entrance" and the zones' names "Yard" and "Office". Parts from the middle
    // of a word must match too.
    for (const [whereLike, found] of [
      ["ebr", id],
      ["ntranc", 1],
      ["ar", id],
      ["Office", 1],
    ] as const) {
      const { controllerList } = dataOf(await Controller.getPassagePoints({ ...query, whereLike }));
      expect(controllerList.map(({ controller }) => controller.id)).toEqual([found]);
    }
    // Two controllers match, so an offset of 2 lies just past the end and gives an empty list.
    expect(await Controller.getPassagePoints({ ...query, offset: 2 })).toMatchObject({ data: [] });
    // A query without `order` is incomplete and refused before the table is read.
    expect(await Controller.getPassagePoints({ limit: 1, offset: 0 })).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
  });

  test("has one pending action for a card, however often the card changes", async () => {
    const { id } = await add();
    const { createdAt } = await models.ControllerAction.table.insert({
      identifierId: 1,
      controllerId: id,
      accessType: "{}",
      statusFlags: "{}",
    });
    // Two further rows for the same card and controller, which the next change has to remove.
    await models.ControllerAction.table.insertAll(
      [1, 2].map(() => ({ identifierId: 1, controllerId: id, accessType: "", statusFlags: "" })),
    );
    const warned = vi.spyOn(console, "log").mockImplementation(() => {});
    const rule = { accessTypeSource: "schedule", activePeriodMask: 3 };
    const change = (accessType: object) =>
      Controller.createOrUpdateOneAction(id, { identifierId: 1, accessType, statusFlags: { delete: false } });
    // Both changes have the same controller and card and so run one after the other. The first
    // deletes the two clones, with one warning for each, and the second finds a single row and
    // writes `rule` into it.
    await Promise.all([change({}), change(rule)]);
    expect(warned).toHaveBeenCalledTimes(2);
    const [action] = dataOf(await Controller.getAllActions(id));
    // An unchanged `createdAt` shows that the oldest row was updated, not replaced by a new one.
    expect(action).toMatchObject({
      createdAt,
      accessType: JSON.stringify(rule),
      statusFlags: '{"delete":false}',
    });

    // The action exists but belongs to another controller, so controller 1 can't delete it.
    expect(await Controller.deleteOneActionById(1, action?.id ?? 0)).toMatchObject({
      message: "Action not found",
    });
    expect(await Controller.deleteOneActionById(id, action?.id ?? 0)).toMatchObject({
      data: { id: action?.id },
    });
    // Now no row exists: the first change inserts one, and the second must find it instead of
    // inserting another.
    await Promise.all([change({}), change(rule)]);
    expect(await Controller.getAllActions(id)).toMatchObject({ data: { length: 1 } });
    expect(await Controller.deleteAllActions(null)).toMatchObject({ message: "Controller not found" });
  });

  test("a converter's controllers move together", async () => {
    const { id: from } = await models.Converter.table.insert({
      state: "ACTIVE",
      address: "10.0.0.7",
      port: 1,
      connType: "TCP",
    });
    const { id } = await add({}, from);
    expect(await Controller.getToConverter(from)).toMatchObject({ data: [{ id, type: "G1" }] });
    expect(await Controller.replaceConverter(from, otherBus)).toMatchObject({ data: [1] });
    // The converter has no controllers left, which is a success with nothing to do.
    expect(await Controller.replaceConverter(from, otherBus)).toMatchObject({ status: "OK" });
    expect(await Controller.getConvertertId(id)).toMatchObject({ data: otherBus });
    expect(await Controller.getToConverter(from)).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
  });

  test("everything that is only about a controller goes with it, its passages stay", async () => {
    const { id } = await add();
    const own = { identifierId: 1, controllerId: id };
    await Controller.createOrUpdateOneAction(id, { identifierId: 1, accessType: {}, statusFlags: {} });
    await models.ControllerMemory.createOrUpdateIdentifier({ ...own, memoryFrom: 0, memoryTo: 7 });
    await models.PassPoint.changeName(id, "Back door");
    await models.ControllerSyncLog.add({ controllerId: id, controllerName: "Back door", action: "SUCCESS" });
    await models.AccessGateWayEvent.push({ number: 0, direction: 0, type: 0, cntrlId: id });
    expect(await Controller.delete(id)).toMatchObject({ status: "OK" });
    expect(await Controller.delete(id)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    const { ControllerAction, ControllerMemory, PassPoint, ControllerSyncLog } = models;
    // The cast gives the three differently typed tables one common signature for `count`; all of
    // them have a `controllerId`.
    for (const { table } of [ControllerAction, ControllerMemory, PassPoint])
      expect(await (table as typeof PassPoint.table).count({ controllerId: id })).toBe(0);
    expect(await ControllerSyncLog.getAll({ controllerId: id })).toMatchObject({ data: { length: 1 } });
    // The passage itself is kept but no longer refers to a controller.
    expect(await models.AccessGateWayEvent.table.count({ cntrlId: null })).toBe(1);
  });

  test("a zone that has got or lost a door is another one for whoever has it open", async () => {
    const stamp = async () => Number((await models.Entity.table.findById(2))?.updatedAt);
    const isTouchedBy = async (change: () => Promise<unknown>) => {
      const before = await stamp();
      // Waiting two milliseconds makes a new `updatedAt` differ from the former one, which a quick
      // change could otherwise equal.
      await delay(2);
      await change();
      return (await stamp()) > before;
    };
    const [former, successor] = [await add(), await add()];
    // The order matters, as each change starts from what the former ones left. Zone 2 gains
    // `former`, gains a new controller, loses `former`, gains `successor` and loses it to zone 1.
    // The last change concerns zone 1 alone, hence the final `false`.
    const changes = [
      () => Controller.connectObject(former.id, 2),
      () => add({ entityId: 2 }),
      () => Controller.delete(former.id, successor.id),
      () => Controller.connectObject(successor.id, 2),
      () => Controller.connectObject(successor.id, 1),
      () => Controller.deleteObject(successor.id),
    ];
    const isTouched: boolean[] = [];
    // Run one by one, since changes at the same time would move each other's stamp.
    for (const change of changes) isTouched.push(await isTouchedBy(change));
    expect(isTouched).toEqual([true, true, true, true, true, false]);
  });

  test("a successor takes over a long past in steps, between which others can write", async () => {
    const { AccessGateWayEvent } = models;
    const old = await add();
    const successor = await add();
    const passage = { number: 0, direction: 0, type: 0, cntrlId: old.id };
    await AccessGateWayEvent.table.insertAll(Array(2500).fill(passage));
    const update = vi.spyOn(AccessGateWayEvent.table, "update");
    expect(await Controller.delete(old.id, successor.id)).toMatchObject({ status: "OK" });
    // The spy's results are promises of changed row counts. The 2500 passages go over in a step of
    // 2000 and one of 500, with no further update after them.
    expect(await Promise.all(update.mock.results.map(({ value }) => value))).toEqual([2000, 500]);
    expect(await AccessGateWayEvent.table.count({ cntrlId: successor.id })).toBe(2500);
  });
});
