/*
 * Checks the zone tree, its periods and the events that changes raise, by calling the models on
 * the databases that `onBothEngines` supplies. Zones are built with `add`, which writes period
 * rows straight to the table, and their hours are read back through `hoursIn` as the model
 * resolves them. The tests share one set of models and one event recorder, so zones are emptied
 * and the recorder is drained before each test. An expected list of events therefore covers just
 * the calls since the last `take`.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { listenTo } from "../../test/support/events.ts";
import { dataOf } from "../../test/support/results.ts";
import type { ZoneSettings } from "./entity.ts";
import type { Models } from "./registry.ts";

/**
 * Period times are milliseconds since midnight, so 8 * hour is shown as 08:00.
 */
const hour = 3_600_000;

onBothEngines((database) => {
  let models: Models;
  let Entity: Models["Entity"];
  let heard: ReturnType<typeof listenTo>;

  beforeAll(() => {
    ({ models } = database);
    Entity = models.Entity;
    heard = listenTo(Entity);
  });
  beforeEach(async () => {
    await Entity.empty();
    heard.take();
  });

  /** A zone with one period of its own from each of the hours. */
  async function add(zone: Partial<ZoneSettings>, ...hours: number[]): Promise<number> {
    // The argument is spread last, so a test can override the name and the flag. By default a zone
    // doesn't inherit, and without hours it has an empty list of its own.
    const { id } = dataOf(await Entity.createObject({ name: "Zone", isPeriodInheritance: false, ...zone }));
    await models.Period.table.insertAll(
      hours.map((from, i) => ({
        number: i + 1,
        days: 31,
        from: from * hour,
        to: null,
        active: true,
        entityId: id,
      })),
    );
    // Creating the zone raised CREATE OK, which would otherwise turn up in the lists that tests
    // compare.
    heard.take();
    return id;
  }

  // Undefined passes through: it means that the zone inherits and finds no source, unlike an empty
  // list.
  async function hoursIn(id: number): Promise<(string | null)[] | undefined> {
    return dataOf(await Entity.getPeriods(id))?.map(({ from }) => from);
  }

  const inherits = { isPeriodInheritance: true };

  test("the zones below a removed zone keep their hours", async () => {
    const site = await add({}, 6);
    // The 8 comes before the 7 on purpose of the check below: hours must keep the order of their
    // numbers and not be sorted by time.
    const office = await add({ parentId: site }, 8, 7);
    const lab = await add({ parentId: office, ...inherits });
    // Lab, hall and cellar inherit and end up at the office's 8 and 7, cellar by way of lab. Store
    // has its own 9, and shelf has an empty list of its own that must stay empty.
    const zones = {
      site,
      office,
      lab,
      hall: await add({ parentId: office, ...inherits }),
      store: await add({ parentId: office }, 9),
      cellar: await add({ parentId: lab, ...inherits }),
      shelf: await add({ parentId: lab }),
    };
    const hours = async () =>
      Object.fromEntries(
        await Promise.all(Object.entries(zones).map(async ([name, id]) => [name, await hoursIn(id)])),
      );
    const before = await hours();
    expect(before).toMatchObject({ lab: ["08:00", "07:00"], cellar: ["08:00", "07:00"], store: ["09:00"] });

    // The two removals take different paths. Lab inherits, so its children just move up to office
    // and still find 8 and 7 there. Office has its own periods, so hall and cellar must get copies
    // before they move to site, whose hour is 6.
    for (const id of [lab, office]) {
      const zone = dataOf(await Entity.readObjects(id));
      expect(await Entity.changeParent(zone)).toMatchObject({ status: "OK" });
      expect(await hours()).toEqual(before);
      expect(await Entity.deleteObject(id)).toMatchObject({ status: "OK", data: [1] });
      // Zones that are already removed are compared as well, so lab must have kept the inherited
      // hours as its own.
      expect(await hours()).toEqual(before);
    }
    expect(heard.take()).toEqual(["UPDATE OK", "DELETE OK", "UPDATE OK", "DELETE OK"]);
    const { hall, cellar, store, shelf } = zones;
    // Arrays have to match in length, so this also shows that lab and office are no longer listed.
    expect(await Entity.pullAllWithPeriods()).toMatchObject({
      data: [site, hall, store, cellar, shelf].map((id) => ({ id, parentId: id === site ? null : site })),
    });
  });

  test("an unset flag counts as no inheritance", async () => {
    const parent = await add({ isPeriodInheritance: null }, 8);
    const child = await add({ parentId: parent, ...inherits });
    // If null counted as inheriting, the child would only be moved to the top of the tree, where
    // it finds no hours. Instead it gets a copy of the 8.
    await Entity.changeParent(dataOf(await Entity.readObjects(parent)));
    expect(await hoursIn(child)).toEqual(["08:00"]);
  });

  test("zones that are each other's ancestors have no hours, and can be removed", async () => {
    const first = await add(inherits);
    const second = await add({ parentId: first, ...inherits });
    // This closes the circle. The flag isn't named, so the first zone goes on inheriting, and a
    // rate of 0 is accepted where a missing one is not.
    await Entity.updateObject({ name: "Zone", rate: 0, parentId: second }, first);
    // `toEqual` treats a key that holds undefined as absent, so this asserts that there is no
    // list, while the pull below gives an empty one.
    expect(await Entity.getPeriods(first)).toEqual({ status: "OK", message: "Pull periods successfully" });
    expect(await Entity.pullAllWithPeriods(first)).toMatchObject({ data: [{ id: first, periods: [] }] });
    expect(await Entity.deleteObject(first)).toMatchObject({ status: "OK" });
  });

  test("a zone comes with its controllers, but not with the key of a converter", async () => {
    // The parent comes as the text "0" and must be stored as null. The time 23.99 is 23 hours and
    // 59.4 minutes, so 23:59 shows that the rest of a minute is cut off.
    const id = await add({ parentId: "0" as never }, 0, 23.99);
    const line = { state: "ACTIVE", address: "10.0.0.5", port: 1000, connType: "TCP", authKey: "secret" };
    const { id: converterId } = await models.Converter.table.insert(line);
    const controller = { idOnBus: 2, type: "G1", serial: "1", inverseDirection: false };
    await models.Controller.table.insert({ ...controller, converterId, entityId: id });
    const zone = dataOf(await Entity.readObjects(String(id)));
    expect(zone).toMatchObject({
      id,
      state: 1,
      parentId: null,
      controllers: [{ serial: "1", converter: { id: converterId, port: 1000 } }],
      periods: [
        { from: "00:00", to: null },
        { from: "23:59", to: null },
      ],
    });
    // `toMatchObject` ignores extra properties, so the absence of the key needs a check of its
    // own.
    expect(JSON.stringify(zone)).not.toContain("authKey");
  });

  test("a removed zone is refused, but still read", async () => {
    const id = await add({ rate: 2.5, color: "red" });
    await Entity.deleteObject(id);
    heard.take();
    const change = { name: "New", rate: 1 };
    expect(await Entity.updateObject(change, id)).toMatchObject({
      status: "ERROR_ACCESS_DENIED",
      data: change,
    });
    expect(await Entity.updateObject(change, 777)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    // The missing rate is found before the zone is looked up, so the answer isn't
    // ERROR_ACCESS_DENIED although the zone is removed.
    expect(await Entity.updateObject({ name: "New" }, id)).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
    expect(await Entity.deleteObject(id)).toMatchObject({ message: "This entity deleted." });
    // Refusals that are returned raise no event, in contrast to the failed insert in a later test.
    expect(heard.take()).toEqual([]);
    expect(await Entity.readObjects(id)).toMatchObject({ data: { deletedDate: expect.any(Number) } });
    expect(await Entity.pull()).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
    expect(await Entity.pullAllWithPeriods(id)).toMatchObject({ status: "OK", data: [] });
    expect(await Entity.pullForReport()).toMatchObject({ data: [{ id, desc: null, state: 2 }] });
    expect(await Entity.getRates()).toMatchObject({ data: new Map([[id, 2.5]]) });
    expect(await Entity.getEntitysShortInfo([id, 777])).toMatchObject({ data: [{ id, color: "red" }] });
  });

  test("a change of hours is a change in every zone that inherits them", async () => {
    const top = await add({}, 6, 7);
    const [heir, own] = [await add({ parentId: top, ...inherits }), await add({ parentId: top }, 6)];
    // It inherits but has no parent, so its text is empty both times and it must not count as
    // changed.
    await add(inherits);
    const before = await Entity.hoursInEffect();
    await models.Period.table.update({ active: false }, { entityId: top });
    const after = await Entity.hoursInEffect();
    // The zone with its own 6 is missing here: only the source of the changed period and its heir
    // differ.
    expect([...after.keys()].filter((id) => after.get(id) !== before.get(id))).toEqual([top, heir]);
    expect(after.get(heir)).toBe(after.get(top));
    expect(await Entity.getSubtreeIds(top)).toEqual([top, heir, own]);
  });

  test("a change leaves what it doesn't name", async () => {
    const id = await add({ comment: "by the road", ...inherits });
    const top = await add({});
    expect(await Entity.updateObject({ name: "Yard", rate: 1, parentId: top }, id)).toMatchObject({
      data: [1],
    });
    expect(await Entity.readObjects(id)).toMatchObject({
      data: { name: "Yard", comment: "by the road", ...inherits, parentId: top, state: 1 },
    });
    expect(await Entity.createObject({} as never)).toMatchObject({ status: "ERROR_INVALID_DATA" });
    // Without the required name the insert itself fails, and that failure is raised as an event
    // with its status.
    expect(heard.take()).toEqual(["UPDATE OK", "CREATE ERROR_INVALID_DATA"]);
    expect(await Entity.getAllIdArr()).toMatchObject({ data: [top, id] });
  });

  test("periods are added to the zone that is named, and never leave it", async () => {
    const { Period } = models;
    const events = listenTo(Period);
    const [zone = 0, other = 0] = [await add({}), await add({})];
    const period = { number: 1, days: 127, from: 0, to: hour, active: true };
    expect(await Period.readData(zone)).toMatchObject({ status: "ERROR_NOT_FOUND", data: [] });
    // A lone period goes to the zone in the second argument, whatever its own entityId says. In a
    // list, as in the next call, the entityId of each period decides. Both periods thus end up in
    // `zone`, and a list item without an entityId fails.
    const stored = dataOf(await Period.add({ ...period, entityId: other }, zone));
    await Period.add([{ ...period, number: 2, entityId: zone }], other);
    expect(await Period.add([period as never], zone)).toMatchObject({ status: "UNEXPTED_ERROR" });
    expect(events.take()).toEqual([]);

    // The edit must ignore the foreign entityId, leave `to` as it was because it is undefined, and
    // pass over the unknown id 777 without failing.
    const edited = [{ ...stored, active: false, to: undefined, entityId: other }, { id: 777 }] as never;
    expect(await Period.editData(edited)).toMatchObject({ status: "OK", data: edited });
    expect(events.take()).toEqual(["PERIOD_UPDATE OK"]);
    expect(await Period.readData(zone)).toMatchObject({
      data: [
        { number: 1, active: false, to: hour },
        { number: 2, active: true },
      ],
    });
    expect(await Period.deleteObject(zone)).toEqual({ status: "OK", message: "Delete Period successfully" });
    // Nothing is left to delete the second time, and that still counts as success.
    expect(await Period.deleteObject(zone)).toMatchObject({ status: "OK" });
  });
});
