/*
 * Checks that changes of cards, owners, rules, departments and zones end as the right tasks for
 * the right doors. A test fills the tables, with the cards that doors already hold as rows of
 * ControllerMemory, and then makes a change through a model or starts the handler anew. The
 * handler works off WaitingAccessChange on a faked clock; `settled` waits until that table is
 * empty, and `tasks` reads the outcome from ControllerAction. Some tests call `bringCardsToDoors`
 * themselves, and one group asks for the whole card list of a door.
 */
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { idleConverter, listController } from "../../test/support/devices.ts";
import { dataOf } from "../../test/support/results.ts";
import { useSettings } from "../../test/support/settings.ts";
import type { CardRule } from "../models/controllerMemory.ts";
import type { Models } from "../models/registry.ts";
import { failure } from "../utils/response.ts";
import { AccessGateWayClass } from "./accessGatewayClass.ts";
import type { MakeCardList } from "./controllerClass.ts";
import { VantelDeviceMangager } from "./deviceManager.ts";
import { EmployeesClass } from "./employeesClass.ts";
import { RewriteIdentifierClass } from "./rewriteCardClass.ts";
import { bringCardsToDoors } from "./workersManagment/changedCards.ts";
import { WorkersMangementHandlerClass } from "./workersManagment.ts";

/* Three doors of the zones 1, 2 and 3, and a fourth one outside. None is connected: what they have to do is stored. */

onBothEngines((database) => {
  let models: Models;
  let devices: VantelDeviceMangager;
  let access: WorkersMangementHandlerClass;
  // Isn't set back between tests, so that no two cards get the same number.
  let cards = 0;

  // Stands for a start of the server: both objects are new and only the tables carry over. The
  // handler shares `devices.cards`, so a spy on it sees the handler's calls, but has to be set
  // again after another start.
  const start = () => {
    devices = new VantelDeviceMangager({ models, accessGate: new AccessGateWayClass(models) });
    access = new WorkersMangementHandlerClass(models, devices.cards);
  };

  /** Somebody with one card, and with a rule for all zones, one for each, or those of departments. */
  const addPerson = async (rules: Record<number, string> | number[], card: object = {}) => {
    // The form of the rules decides the source: [1, 2] are departments, { 0: "ever" } is one rule
    // for all zones ("allow"), and { 1: "ever" } or {} means rules by zone ("entity").
    const follows = Array.isArray(rules);
    const source = follows ? "department" : 0 in rules ? "allow" : "entity";
    const { id } = await models.Employee.table.insert({
      fullName: "Anna",
      accessTypeSource: source,
      state: 1,
    });
    if (follows)
      await models.DepartmentsHasEmployee.table.insertAll(
        rules.map((departmentsId) => ({ departmentsId, employeeId: id })),
      );
    else await giveRules({ employeeId: id }, rules);
    const number = (++cards).toString(16).padStart(12, "0");
    // The overrides come last, so that a test can switch the card off or leave it without an
    // owner.
    const row = await models.Identifier.table.insert({ number, active: 1, employeeId: id, ...card });
    return { id, card: row.id };
  };

  const giveRules = async (
    owner: { employeeId: number } | { departmentId: number },
    rules: Record<number, string>,
  ) => {
    // The new rules replace the old ones as a whole: a zone that isn't named again has no rule
    // afterwards.
    await models.Parameter.table.delete(owner);
    // Key 0 turns into a null zone, which is how a rule for all zones is stored.
    const rows = Object.entries(rules).map(([zone, accessTypeSource]) => ({
      ...owner,
      entityId: Number(zone) || null,
      accessTypeSource,
    }));
    await models.Parameter.table.insertAll(rows);
  };

  // Puts a card into the memory of doors without noting the rule it was written with. Where a test
  // depends on a door already having the right rule, it uses `writeWith`.
  const write = (card: number, ...controllers: number[]) => writeWith("", card, ...controllers);

  // Each card takes eight cells of its own, so card 3 lies in 24 to 31 and never overlaps another
  // one.
  const writeWith = (configIdentifier: CardRule | "", card: number, ...controllers: number[]) =>
    models.ControllerMemory.table.insertAll(
      controllers.map((controllerId) => ({
        controllerId,
        identifierId: card,
        memoryFrom: 8 * card,
        memoryTo: 8 * card + 7,
        updateTime: Date.now(),
        configIdentifier,
      })),
    );

  /** What each controller has to do with a card. */
  const tasks = async (card: number) => {
    const actions = await models.ControllerAction.table.find({ where: { identifierId: card } });
    // A door without a stored action is missing from the result, so {} means that nothing is to be
    // done anywhere. A delete flag wins over the access type stored beside it.
    return Object.fromEntries(
      actions.map(({ controllerId, accessType, statusFlags }) => [
        controllerId,
        JSON.parse(statusFlags).delete ? "delete" : JSON.parse(accessType).accessTypeSource,
      ]),
    );
  };

  /** Waits until all that has changed is with the controllers. */
  const settled = async () => {
    // The handler's timers run on the faked clock and need this push. After it, vi.waitFor moves
    // faked timers on by its interval with each check, so retries come due as well.
    vi.advanceTimersByTime(1000);
    await vi.waitFor(
      async () => {
        expect(await models.WaitingAccessChange.table.count()).toBe(0);
      },
      { timeout: 30_000, interval: 10 },
    );
  };

  beforeEach(async () => {
    models = database.models;
    // These rows are inserted once and stay for the tests that follow, which name them by their
    // ids. A test that moves door 4 into a zone therefore has to take it out again.
    if (!(await models.Entity.table.findOne())) {
      await models.Converter.table.insert({ state: "ACTIVE", address: "10.0.0.5", port: 1, connType: "TCP" });
      await models.Entity.table.insertAll(["A", "B", "C"].map((name) => ({ name, state: 1 })));
      // Ids count from 1 but the index from 0: door 4 has number 3 on the bus, and its zone is
      // null.
      await models.Controller.table.insertAll(
        [1, 2, 3, null].map((entityId, index) => ({
          idOnBus: index,
          type: "G1",
          serial: String(index),
          inverseDirection: false,
          converterId: 1,
          entityId,
        })),
      );
      const department = { accessTypeSource: "entity" };
      await models.Department.table.insertAll([
        { name: "Lab", ...department },
        { name: "Store", ...department },
      ]);
    }
    for (const table of [
      models.Employee,
      models.ControllerMemory,
      models.Identifier,
      models.WaitingAccessChange,
    ])
      await table.table.delete();
    // The departments outlive the clearing above, and some tests replace their rules, so both get
    // their one zone back here.
    await giveRules({ departmentId: 1 }, { 1: "ever" });
    await giveRules({ departmentId: 2 }, { 2: "ever" });
    useSettings({ auto_sync_identifiers: true, auto_sync_time_zone: true, auto_build_access_rule: true });
    // Only timeouts and the date are faked. Other ways of scheduling stay real, so that awaited
    // work on the database isn't held up by a clock that stands still.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
    // Comes after the clock is faked, so that timers set from here on belong to the faked clock.
    start();
  });

  afterEach(() => {
    access.stop();
    vi.useRealTimers();
  });

  test("a card goes to the doors of its owner's zones, and is cleared where it may no longer be", async () => {
    const { id, card } = await addPerson({ 1: "ever", 2: "never" });
    await models.Identifier.connectWorker(card, id);
    await settled();
    // Door 2 is forbidden but doesn't hold the card, so there is nothing to clear and no task for
    // it.
    expect(await tasks(card)).toEqual({ 1: "ever" });

    // Now all four doors hold the card. With zone 2 as the only rule, door 1 loses it, door 2 gets
    // it, and door 3 is cleared though no rule ever named its zone. Door 4 is left alone until the
    // card has no owner.
    await write(card, 1, 2, 3, 4);
    await giveRules({ employeeId: id }, { 2: "ever" });
    await models.Parameter.eventUpdate({ employeeId: id });
    await settled();
    expect(await tasks(card)).toEqual({ 1: "never", 2: "ever", 3: "never" });

    await models.Identifier.deleteWorkerToIdentifier(card);
    await settled();
    expect(await tasks(card)).toEqual({ 1: "delete", 2: "delete", 3: "delete", 4: "delete" });
  });

  test("what waits for a door that doesn't hold the card is taken back with the card", async () => {
    const { id, card } = await addPerson({ 0: "ever" });
    await models.Identifier.connectWorker(card, id);
    await settled();
    expect(await tasks(card)).toEqual({ 1: "ever", 2: "ever", 3: "ever" });
    await write(card, 3);
    const { deleteActionOnQueue } = devices.cards;
    vi.spyOn(devices.cards, "deleteActionOnQueue").mockImplementationOnce(async (actions) => {
      // One door has been quicker.
      await write(card, 2);
      return deleteActionOnQueue.call(devices.cards, actions);
    });
    await models.Identifier.deleteIdentifier(card);
    await settled();
    // Door 1 never got the card, so its waiting task simply goes. Door 3 held it from the start
    // and door 2 took it just before the queue was cleared, so both need a deletion.
    expect(await tasks(card)).toEqual({ 2: "delete", 3: "delete" });
  });

  test("a door that comes to another zone holds nobody's card against the rules there, and gets no new ones", async () => {
    const former = await addPerson({ 1: "ever" });
    const both = await addPerson({ 1: "ever", 2: "schedule" });
    const newcomer = await addPerson({ 2: "ever" });
    const found = await addPerson({}, { employeeId: null });
    // The handler's first look through the tables has to be over before cards are written to
    // doors. What is queued later then comes from the change of zone alone.
    vi.advanceTimersByTime(1000);
    // That look finds such cards, too.
    await vi.waitFor(() => expect(access).toMatchObject({ lastLook: expect.any(Number) }), 10_000);
    for (const { card } of [former, both, found]) await write(card, 1, 4);
    const waiting = await addPerson({ 1: "ever" });
    // This card is only on its way to door 4: it has a task, but no row in the door's memory.
    await models.ControllerAction.table.insert({
      controllerId: 4,
      identifierId: waiting.card,
      accessType: '{"accessTypeSource":"ever"}',
      statusFlags: "{}",
    });
    const pushAgain = vi.spyOn(devices.cards, "pushAgain");
    await models.Controller.connectObject(4, 2);
    await settled();
    // Puts the shared door outside all zones again for the tests that follow.
    await models.Controller.deleteObject(4);
    const all = [former, both, newcomer, found, waiting];
    // Zone 2 gives `former` nothing, so it is shut out, and `both` changes to its schedule.
    // `newcomer` isn't handed out, `found` has no owner to judge it by and stays, and the task of
    // `waiting` is withdrawn.
    expect(await Promise.all(all.map(({ card }) => tasks(card)))).toEqual([
      { 4: "never" },
      { 4: "schedule" },
      {},
      {},
      {},
    ]);
    // A write of all cards that goes on would bring those of the old zone.
    expect(pushAgain).toHaveBeenCalledWith(4);
  });

  test("a person who is saved without a change leaves the doors alone, unless something is under way there", async () => {
    const { id, card } = await addPerson({ 0: "ever" });
    const doors = [1, 2, 3];
    // The memory notes exactly the rule that the form below asks for, so that saving has nothing
    // to bring to the doors.
    await writeWith({ accessTypeSource: "ever", activePeriodMask: null }, card, ...doors);
    const save = async () => {
      const personalSettings = { accessType: "allow", workZone: "no", access: "ever" } as const;
      const identifiers = { exist: [{ id: card }] };
      const form = { personalRate: 0, personalSettings, identifiers };
      expect(await new EmployeesClass(models).updateEmployee(form, id)).toMatchObject({
        key: "EMPLOYEE_UPDATE_OK",
      });
      await settled();
      return tasks(card);
    };
    expect(await save()).toEqual({});

    // A change waits, the card is about to be taken out for a leave, and all cards are about to be written.
    await models.ControllerAction.table.insert({
      controllerId: 1,
      identifierId: card,
      accessType: '{"accessTypeSource":"never"}',
      statusFlags: "{}",
    });
    // Tasks that are under way live in the controller objects, so the doors have to be listed on a
    // converter for this part.
    const converter = idleConverter(models, { id: 1 });
    devices.converter.workList.set(1, converter);
    for (const door of doors) listController(converter, { id: door });
    devices.cards.takeOut(2, [card]);
    // If door 3 weren't listed, the flag would land on a throwaway object and the expectation
    // below would fail for that door.
    Object.assign(converter.controllersManager.listMap.get(3) ?? {}, { invokeIdentifiersFlag: true });
    // All three memories still match the rule. Each door gets the card again because something
    // pending there would otherwise undo it: the stored "never", the removal, or the write of all
    // cards.
    expect(await save()).toEqual({ 1: "ever", 2: "ever", 3: "ever" });
  });

  test("a card that was read from a door stays there until it gets an owner or is switched off", async () => {
    const { id } = await addPerson({ 1: "ever" });
    const { card } = await addPerson({}, { employeeId: null });
    await write(card, 1, 4);
    await models.Identifier.updateIdentifierInfo(card, { active: 1 });
    await settled();
    expect(await tasks(card)).toEqual({});
    await models.Identifier.connectWorker(card, id);
    await settled();
    // With an owner the rules count again: door 1 gets the card, and door 4, outside all zones,
    // may keep it.
    expect(await tasks(card)).toEqual({ 1: "ever" });
    await models.Identifier.table.update({ employeeId: null }, { id: card });
    await models.Identifier.disactive(card);
    await settled();
    // Switched off and without an owner, the card is deleted wherever it is, door 4 included.
    expect(await tasks(card)).toEqual({ 1: "delete", 4: "delete" });
  });

  test("a card that is taken away while its access is being worked out isn't handed out in the end", async () => {
    const { id, card } = await addPerson({ 1: "ever" });
    await write(card, 1);
    const { findHolders } = devices.cards;
    let goOn = () => {};
    const pause = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    // Only the first call is held, and only until `goOn` runs. The second change can then try to
    // overtake the first one in the middle of its work.
    const slow = vi
      .spyOn(devices.cards, "findHolders")
      .mockImplementationOnce((ids) => pause.then(() => findHolders.call(devices.cards, ids)));
    const bring = (event: string, data: object) =>
      bringCardsToDoors(models, devices.cards, [{ event, data }]);
    const back = bring("LOCK_MODE_END", { employeeId: id });
    // Makes sure that the first run has got as far as looking for the holders before the card
    // loses its owner.
    await vi.waitFor(() => expect(slow).toHaveBeenCalled(), 10_000);
    await models.Identifier.deleteWorkerToIdentifier(card);
    const away = bring("IDENTIFIER_UNASSIGN", { identifierId: card });
    // Gives the second run time to get as far as it can while the first one is still held. If both
    // worked side by side, the first could store "ever" last, over the deletion.
    for (let reads = 0; reads < 50; reads++) await tasks(card);
    goOn();
    await Promise.all([back, away]);
    expect(await tasks(card)).toEqual({ 1: "delete" });
  });

  // None of these cards is anywhere but at door 4, which no zone rule covers. A "never" for one
  // zone, or no rule at all, leaves the card there; a "never" for all zones or a card that is
  // switched off takes it out.
  test("a door outside all zones keeps its cards, but those of people who are shut out", async () => {
    const everywhere = await addPerson({ 0: "ever" });
    const somewhere = await addPerson({ 1: "never", 2: "ever" });
    const nowhere = await addPerson({ 0: "never" });
    const switchedOff = await addPerson({ 0: "ever" }, { active: 0 });
    const unknown = await addPerson({});
    const all = [everywhere, somewhere, unknown, nowhere, switchedOff];
    for (const { id, card } of all) {
      await write(card, 4);
      await models.Parameter.eventUpdate({ employeeId: id });
    }
    await settled();
    const there = await Promise.all(all.map(async ({ card }) => (await tasks(card))[4]));
    expect(there).toEqual([undefined, undefined, undefined, "never", "never"]);
  });

  test("a new rule of a department reaches its members, and takes nothing that another department gives", async () => {
    const both = await addPerson([1, 2]);
    const one = await addPerson([1]);
    await write(both.card, 1, 2);
    await write(one.card, 1);
    // Department 1 moves from zone 1 to zone 3. Its members lose door 1 and gain door 3, and
    // `both` keeps door 2 through the other department.
    await giveRules({ departmentId: 1 }, { 3: "ever" });
    await models.Parameter.eventUpdate({ departmentId: 1 });
    await settled();
    expect(await tasks(one.card)).toEqual({ 1: "never", 3: "ever" });
    expect(await tasks(both.card)).toEqual({ 1: "never", 2: "ever", 3: "ever" });
  });

  test("fewer hours reach a door that holds the card by more of them", async () => {
    const { id, card } = await addPerson({ 1: "schedule" });
    await writeWith({ accessTypeSource: "schedule", activePeriodMask: 3 }, card, 1);
    // The source stays "schedule" and only the mask shrinks, from 3 to 1. A comparison by source
    // alone would see no change and leave the longer hours in the door.
    await models.Parameter.table.update({ activePeriodMask: 1 }, { employeeId: id });
    await models.Parameter.eventUpdate({ employeeId: id });
    await settled();
    expect(await tasks(card)).toEqual({ 1: "schedule" });
  });

  test("after a leave a card is back at the doors that only a second department gives", async () => {
    const { card, id } = await addPerson([1, 2]);
    // The call is awaited itself and doesn't pass through the waiting table, so there is nothing
    // to settle. Door 2 shows that the rules of all departments are read, not just those of the
    // first.
    await bringCardsToDoors(models, devices.cards, [{ event: "LOCK_MODE_END", data: { employeeId: id } }]);
    expect(await tasks(card)).toEqual({ 1: "ever", 2: "ever" });
  });

  test("what one department forbids, the others can't give", async () => {
    // Both departments now speak about zone 1, one with "ever" and the other with "never", and the
    // "never" has to win.
    await giveRules({ departmentId: 2 }, { 1: "never", 2: "ever" });
    const both = await addPerson([1, 2]);
    await write(both.card, 1);
    await models.Parameter.eventUpdate({ employeeId: both.id });
    await settled();
    expect(await tasks(both.card)).toEqual({ 1: "never", 2: "ever" });
  });

  test("a card that is taken away doesn't wait until the new rule of a large department is with the doors", async () => {
    const { card } = await addPerson({ 1: "ever" });
    await write(card, 1);
    const person = { fullName: "Member", accessTypeSource: "department", state: 1 };
    const members = await models.Employee.table.insertAll(Array(4000).fill(person));
    await models.DepartmentsHasEmployee.table.insertAll(
      members.map(({ id }) => ({ employeeId: id, departmentsId: 1 })),
    );
    const number = () => (++cards).toString(16).padStart(12, "0");
    await models.Identifier.table.insertAll(
      members.map(({ id }) => ({ number: number(), active: 1, employeeId: id })),
    );
    const { cards: doors } = devices;
    const handOut = doors.invokeSmartSyncIdentifiers.bind(doors);
    // Takes the card away while the first part of the department's cards is being handed out, and
    // lets the handler's timer come due before that part goes on.
    vi.spyOn(doors, "invokeSmartSyncIdentifiers").mockImplementationOnce(async (actions) => {
      await models.Identifier.deleteWorkerToIdentifier(card);
      vi.advanceTimersByTime(1000);
      return handOut(actions);
    });
    await models.Parameter.eventUpdate({ departmentId: 1 });
    await settled();
    const queued = await models.ControllerAction.table.findAll();
    // 4000 members with one door each, and the one deletion. The count also proves that the
    // deletion is there, since findIndex would give -1 for a missing row, and that is below 3000,
    // too.
    expect(queued).toHaveLength(4001);
    // The deletion has to stand before the last quarter of the rows, so it was stored between
    // parts of the large change and not after it.
    expect(queued.findIndex(({ identifierId }) => identifierId === card)).toBeLessThan(3000);
  });

  test("the card of somebody who was removed and is restored opens the doors again", async () => {
    const { id, card } = await addPerson({ 1: "ever" });
    await models.Employee.delete(id);
    await models.Identifier.connectWorker(card, id);
    await settled();
    // The owner is still removed, so the card that is connected to him opens nothing yet.
    expect(await tasks(card)).toEqual({});
    await new EmployeesClass(models).restoreEmployee(id, "Back again");
    await settled();
    expect(await tasks(card)).toEqual({ 1: "ever" });
  });

  test("changes outlive the end of the server, and a failure of the database", async () => {
    const { card } = await addPerson({ 1: "ever" });
    await write(card, 1);
    await models.Identifier.deleteWorkerToIdentifier(card);
    // Whoever has read that the card is taken back relies on it.
    expect(await models.WaitingAccessChange.table.count()).toBe(1);
    // The old handler ends before it has worked on the change. The new one knows of it only from
    // the table.
    access.stop();
    start();
    const failing = vi
      .spyOn(models.ControllerAction, "storeAll")
      .mockRejectedValueOnce(new Error("disk full"));
    await settled();
    // The first attempt fails and the second one stores the tasks. The waiting row has to outlive
    // the failure, or there would be nothing to repeat.
    expect(failing).toHaveBeenCalledTimes(2);
    expect(await tasks(card)).toEqual({ 1: "delete" });
  });

  test("a change that can't be worked out holds up nobody else", async () => {
    const [odd, sound] = [await addPerson({ 1: "ever" }), await addPerson({ 1: "ever" })];
    const { findHolders } = devices.cards;
    // Fails for every request that contains the odd card, so a joint request for both cards fails
    // as well. The sound card gets through only if it is tried without the odd one.
    vi.spyOn(devices.cards, "findHolders").mockImplementation(async (ids) =>
      ids.includes(odd.card) ? failure("ERROR", "odd") : findHolders.call(devices.cards, ids),
    );
    for (const { id, card } of [odd, sound]) await models.Identifier.connectWorker(card, id);
    // `settled` can't be used here, because the odd change keeps waiting and the table doesn't
    // become empty.
    await vi.waitFor(async () => expect(await tasks(sound.card)).toEqual({ 1: "ever" }), 10_000);
    expect(await tasks(odd.card)).toEqual({});
    // With the real method back, the change that was kept goes through without being reported
    // again.
    vi.restoreAllMocks();
    await settled();
    expect(await tasks(odd.card)).toEqual({ 1: "ever" });
  });

  test("what the end of the server has kept from being told is found after the next start", async () => {
    // Nothing listens from here on, so the changes below have to be found in the tables by the
    // next handler.
    access.stop();
    const before = Date.now() - 1000;
    const kept = await addPerson({ 1: "ever" });
    const withdrawn = await addPerson({ 1: "never" });
    // Becomes valid one millisecond after the time that its memory is given below, so what the
    // door holds was written too early.
    const begun = await addPerson({ 1: "ever" }, { validFrom: before + 1 });
    const switchedOff = await addPerson({ 1: "ever" });
    const [taken, found] = [await addPerson({}), await addPerson({}, { employeeId: null })];
    const removed = await addPerson({ 1: "ever" });
    const limited = await addPerson({ 1: "schedule" });
    // The order of this list is the order of the expected results at the end.
    const all = [kept, withdrawn, begun, switchedOff, taken, found, removed, limited].map(({ card }) => card);
    for (const card of all) await write(card, 1, 4);
    const rule = { accessTypeSource: "ever", activePeriodMask: null } as const;
    // Both memories note "ever". That is right for `kept`, which is left alone, and wrong for
    // `limited`, whose rule is a schedule.
    const written = { identifierId: [kept.card, limited.card] };
    await models.ControllerMemory.table.update({ configIdentifier: rule }, written);
    // Sets these writes back to before the changes. `taken` and `found` both end without an owner,
    // but only the cells of `taken` are that old, and only they are cleared.
    await models.ControllerMemory.table.update(
      { updateTime: before },
      { identifierId: [begun.card, switchedOff.card, taken.card] },
    );
    await models.Identifier.table.update({ active: 0 }, { id: switchedOff.card });
    await models.Identifier.table.update({ employeeId: null }, { id: taken.card });
    await models.Employee.table.update({ state: 2 }, { id: removed.id });
    start();
    // Nothing was reported, so the waiting table is empty from the start and `settled` alone could
    // return before the look has begun. The two deletions of `taken` show that it has found
    // something.
    await vi.waitFor(async () => expect(Object.keys(await tasks(taken.card))).toHaveLength(2), 10_000);
    await settled();
    // `withdrawn` and `removed` have no zone left and lose door 4, too. `begun` and `limited` are
    // only written anew at door 1, because somebody who may enter one zone keeps the door outside.
    expect(await Promise.all(all.map(tasks))).toEqual([
      {},
      { 1: "never", 4: "never" },
      { 1: "ever" },
      { 1: "ever", 4: "never" },
      { 1: "delete", 4: "delete" },
      {},
      { 1: "never", 4: "never" },
      { 1: "schedule" },
    ]);
  });

  test("a lock period that is prolonged after its end gives the cards back when it ends again", async () => {
    const { ControllerAction, EmployeesLockMode, ReasonsLockMode } = models;
    const { id: employeeId, card } = await addPerson({ 1: "ever" });
    const { id: reasonId } = await ReasonsLockMode.table.insert({ fullTitel: "Leave", abbreviation: "L" });
    const [dateFrom, dateTo] = [Date.now() - 5000, Date.now() - 1];
    const period = { dateFrom, dateTo, status: true, state: 1, substatus: 1 };
    const { id } = await EmployeesLockMode.table.insert({ ...period, employeeId, reasonId });
    const job = new RewriteIdentifierClass(models, devices.cards);
    // Ends the job's own schedule, so that it runs only where the test calls it.
    job.stop();
    await job.bringBack();
    expect(await tasks(card)).toEqual({ 1: "ever" });

    // The period has already been dealt with as ended. This run happens while it is open again,
    // before its second end.
    await EmployeesLockMode.table.update({ dateTo: Date.now() + 5000 }, { id });
    await job.bringBack();
    // Clears the outcome of the first end, so that the task found below can only come from the
    // second one.
    await ControllerAction.table.delete({ identifierId: card });
    vi.advanceTimersByTime(5001);
    await job.bringBack();
    expect(await tasks(card)).toEqual({ 1: "ever" });
  });

  test("a card that becomes valid is written anew within seconds", async () => {
    const { card } = await addPerson({ 1: "ever" }, { validFrom: Date.now() + 30_000 });
    await vi.waitFor(() => expect(access).toMatchObject({ lastLook: expect.any(Number) }), 10_000);
    // After these 29 seconds and the one of `settled` nothing is queued yet. With 11 more the
    // start has passed, and the card is queued though nobody has touched its row.
    vi.advanceTimersByTime(29_000);
    await settled();
    expect(await tasks(card)).toEqual({});
    vi.advanceTimersByTime(11_000);
    await vi.waitFor(async () => expect(await tasks(card)).toEqual({ 1: "ever" }), 10_000);
  });

  test("a card that had expired comes back when the clock is set back", async () => {
    const { card } = await addPerson({ 1: "ever" }, { validTo: Date.now() + 3_600_000 });
    const start = Date.now();
    // The look happens two hours ahead, when the card, valid for one hour, has expired. Back at
    // the start the last look lies in the future, and the card is valid again.
    vi.setSystemTime(start + 7_200_000);
    await vi.waitFor(() => expect(access).toMatchObject({ lastLook: expect.any(Number) }), 10_000);
    vi.setSystemTime(start);
    // Setting the time doesn't fire any timers, so the clock has to be moved on as well.
    vi.advanceTimersByTime(1000);
    await vi.waitFor(async () => expect(await tasks(card)).toEqual({ 1: "ever" }), 10_000);
  });

  describe("the list of all cards for a door", () => {
    const listOf = async (controllerId: number) => {
      const cards = dataOf(await (devices as unknown as Lists).services.makeCardList(controllerId));
      return cards.map(({ props, accessRules }) => [props.id, accessRules.accessTypeSource]);
    };

    test("is made from the tables when it is asked for, and by one build while nothing changes", async () => {
      const anna = await addPerson({ 1: "ever", 2: "schedule" }, { pinCode: 1234 });
      const both = await addPerson([1, 2]);
      const removed = await addPerson({ 1: "ever" });
      await models.Identifier.deleteIdentifier(removed.card);
      const reads = vi.spyOn(models.Employee, "pullAllFullInfo");
      expect(await listOf(1)).toEqual([
        [both.card, "ever"],
        [anna.card, "ever"],
      ]);
      expect(await listOf(2)).toEqual([
        [both.card, "ever"],
        [anna.card, "schedule"],
      ]);
      // Calls without arguments read everybody. Both lists above have to come from one such read;
      // reads of single people don't count.
      expect(reads.mock.calls.filter((call) => call.length === 0)).toHaveLength(1);
      // What is kept in memory between lists has to be free of PIN codes, though Anna's card has
      // one.
      expect(JSON.stringify([...access.workersAccessRulesMap.values()])).not.toContain("pinCode");

      // No `settled` here: a list that is asked for right after a change has to show it already.
      await models.Identifier.deleteWorkerToIdentifier(both.card);
      expect(await listOf(1)).toEqual([[anna.card, "ever"]]);
      const card = { number: "ABCDEF", active: 1, employeeId: anna.id };
      const { id } = dataOf(await models.Identifier.createIdentifier(card));
      expect(await listOf(1)).toContainEqual([id, "ever"]);
    });

    test("is made anew when a card was taken away while the last one was made", async () => {
      const { card } = await addPerson({ 1: "ever" });
      const { pullAllFullInfo } = models.Employee;
      // The card is taken away after the people were read but before the build ends, so this build
      // works with old rows.
      vi.spyOn(models.Employee, "pullAllFullInfo").mockImplementationOnce(async (...args) => {
        const people = await pullAllFullInfo.apply(models.Employee, args);
        await models.Identifier.deleteWorkerToIdentifier(card);
        return people;
      });
      expect(await listOf(1)).toEqual([[card, "ever"]]);
      // The first list may still show the card, but what was built from the old rows must not be
      // used a second time.
      expect(await listOf(1)).toEqual([]);
    });

    test("is made outside all zones only for a device that can hold cards of its past", async () => {
      const { services } = devices as unknown as Lists;
      // Door 4 is in no zone and gets an error instead of an empty list, which would mean that it
      // has to hold no cards. With `clearMemory` set, the empty list is just what is wanted.
      expect(await services.makeCardList(4)).toMatchObject({ status: "ERROR_NOT_FOUND" });
      await models.Controller.table.update({ clearMemory: true }, { id: 4 });
      expect(await listOf(4)).toEqual([]);
    });

    test("isn't made while the zones can't be read, and what was known of them stays", async () => {
      const { card } = await addPerson({ 1: "ever" });
      expect(await access.build()).toMatchObject({ status: "OK" });
      // Only the next read of the zones fails. The build has to stop there: with no zones every
      // card would seem to have lost its doors.
      vi.spyOn(models.Entity, "pullAllWithPeriods").mockResolvedValueOnce(failure("ERROR", "away"));
      const push = vi.spyOn(devices.cards, "invokePushIdentifiersToControllers");
      expect(await access.build(true)).toMatchObject({ status: "ERROR" });
      expect(push).not.toHaveBeenCalled();
      expect(access.entitiesMap.size).toBe(3);
      expect(await listOf(1)).toEqual([[card, "ever"]]);
    });
  });

  test("doors that are just being loaded are asked for all their cards afterwards", async () => {
    const push = vi.spyOn(devices.cards, "invokePushIdentifiersToControllers");
    let end = () => {};
    const isLoaded = new Promise<void>((resolve) => {
      end = resolve;
    });
    // Holds the handovers until `end` is called. The count is taken at the very end of the load,
    // so it proves that the request made meanwhile hasn't been stored.
    const load = models.ControllerAction.handovers.alone(async () => {
      await isLoaded;
      expect(await models.RequestedCardWrite.table.count()).toBe(0);
    });
    // Must not be awaited yet: it waits for the load, which ends only with the call of `end`
    // below.
    const asked = access.syncIdentifiers({ mode: "MANUAL", user: "ann" });
    // Gives the request time to get in too early, if it could.
    await delay(50);
    end();
    await load;
    expect(await asked).toMatchObject({ status: "OK" });
    expect(push).toHaveBeenCalledOnce();
  });

  test("the hours of a zone go to its doors, and to one that comes to it", async () => {
    const hand = vi.spyOn(devices.cards, "invokeSmartSyncShcedule");
    const hours = { number: 1, days: 31, from: 0, to: 3_600_000, active: true };
    const period = dataOf(await models.Period.add(hours, 1));
    await models.Period.editData(period);
    await models.Controller.connectObject(4, 2);
    await settled();
    // Takes the door out again; the expectation below also shows that this sends it no further
    // hours.
    await models.Controller.deleteObject(4);
    const shown = { ...hours, from: "00:00", to: "01:00" };
    // Entries of all calls in their order: door 1 gets the edited period, with 3,600,000 ms shown
    // as 01:00, and door 4 gets the empty list of zone 2. No other door may appear.
    expect(hand.mock.calls.flatMap(([map]) => [...map])).toMatchObject([
      [1, { periods: [shown] }],
      [4, { periods: [] }],
    ]);
  });
});

/**
 * The device manager is cast to this type by way of `unknown`, so the compiler doesn't compare the
 * two. If the method is renamed there, these tests fail only when they run.
 */
interface Lists {
  services: { makeCardList: MakeCardList };
}
