/*
 * Checks the life of cards against a real table: how they are created, handed out, switched,
 * edited, removed, searched and listed. A listener collects the events of the model as "NAME
 * STATUS", and most tests compare these as well as the answers, because other parts of the program
 * can learn of a change only from them. The site stays for the whole run, while cards, settings
 * and collected events are cleared before each test. The helper add creates a card and swallows
 * its events.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import { listenTo } from "../../test/support/events.ts";
import { dataOf } from "../../test/support/results.ts";
import { useSettings } from "../../test/support/settings.ts";
import { insertSite } from "../../test/support/site.ts";
import { IdentifierModeFlags } from "../core/vantelTypes.ts";
import type { Models } from "./registry.ts";

const { FUNCTIONAL, BLOCKING, SHORT } = IdentifierModeFlags;

onBothEngines((database) => {
  let models: Models;
  let Identifier: Models["Identifier"];
  // What take() hands out isn't handed out again, but results keeps everything, so the data of an
  // event can still be looked up after a take.
  let heard: ReturnType<typeof listenTo>;

  beforeAll(async () => {
    ({ models } = database);
    Identifier = models.Identifier;
    heard = listenTo(Identifier);
    await insertSite(models);
  });
  // The events are taken last, so that whatever emptying has raised doesn't count for the test.
  beforeEach(async () => {
    await Identifier.empty();
    useSettings({});
    heard.take();
  });

  // Cards are switched on unless props say otherwise. The events of the creation are dropped, so a
  // test sees only those of its own steps.
  async function add(number: string, props: object = {}): Promise<number> {
    const { id } = dataOf(await Identifier.createIdentifier({ number, active: true, ...props }));
    heard.take();
    return id;
  }

  // One card goes through all its stages, and each step needs the state that the one before has
  // left: stored, removed, held by a controller, then gone for good.
  test("the life of a card", async () => {
    const { id, number } = dataOf(await Identifier.createIdentifier({ number: "C2448A", active: true }));
    expect(number).toBe("000000C2448A");
    expect(await Identifier.checkinCode(number)).toMatchObject({ data: { id, active: 1 } });
    expect(await Identifier.findIdsByDisplayedNumber("194,175")).toEqual([id]);

    // Before deleteIdentifier has marked the card as removed, it can't be deleted for good.
    expect(await Identifier.fullDeleteIdentifire(id)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(await Identifier.deleteIdentifier(id)).toMatchObject({ status: "OK", data: id });
    // The removed card still occupies its number, also when that is written in small letters, and
    // the answer carries the old row.
    expect(await Identifier.createIdentifier({ number: "c2448a" })).toMatchObject({
      status: "ERROR_ALREADY_EXIST",
      message: "Identifiers already 000000C2448A exists",
      data: { id, active: 2, employeeId: null },
    });

    // A row in either of two tables is enough to keep the card. They are filled one after the
    // other, so each is seen to refuse by itself.
    const inController = { identifierId: id, controllerId: 1 };
    await models.ControllerMemory.table.insert({
      ...inController,
      memoryFrom: 0,
      memoryTo: 7,
      updateTime: 0,
      configIdentifier: "",
    });
    const refusal = "Delete identifire done with errors. Still in a controller";
    expect(await Identifier.fullDeleteIdentifire(id)).toMatchObject({
      status: "ERROR_ALREADY_ASSIGNED",
      message: refusal,
    });
    await models.ControllerMemory.table.delete();
    await models.ControllerAction.table.insert({ ...inController, accessType: "{}", statusFlags: "{}" });
    expect(await Identifier.fullDeleteIdentifire(id)).toMatchObject({ message: refusal });
    await models.ControllerAction.table.delete();
    expect(await Identifier.fullDeleteIdentifire(id)).toMatchObject({ status: "OK" });
    expect(await Identifier.checkinCode(number)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  // Numbers are filled up with zeros to 12 digits. A short number or a given length leads to the
  // length 6, even if 3 was given. Only a number that comes with all 12 digits and no length is
  // stored with null.
  test.each([
    [{ number: "C2448A" }, "000000C2448A", 6],
    [{ number: "C2448A", length: 3 }, "000000C2448A", 6],
    [{ number: "2c2448a", length: 6 }, "000002C2448A", 6],
    [{ number: "000000C2448A" }, "000000C2448A", null],
  ])("%j is stored as %s", async (card, number, length) => {
    expect(await Identifier.createIdentifier(card)).toMatchObject({
      data: { number, length, modeType: null },
    });
    expect(heard.take()).toEqual(["CREATE OK", "IDENTIFIER_UPDATE OK"]);
    // One more zero in front, cut to 12 digits, is still the same number: 0C2448A meets the stored
    // 000000C2448A.
    const { data } = await Identifier.createByProps({ ...card, number: `0${card.number}`.slice(-12) });
    expect(data).toMatchObject({ number });
    expect(heard.take()).toEqual(["CREATE ERROR_ALREADY_EXIST"]);
  });

  // Empty, 13 digits long, with a letter beyond F, with a space or missing. Zero alone is refused
  // below, too, and no refusal raises an event.
  test.each(["", "0123456789ABC", "C2448G", " C2448A", undefined])("%j is no number", async (number) => {
    const refusal = { status: "ERROR_INVALID_PARAMETER", message: "Wrong incoming number code" };
    expect(await Identifier.createIdentifier({ number } as never)).toEqual(refusal);
    expect(await Identifier.createByProps({ number } as never)).toEqual(refusal);
    expect(await Identifier.createByProps({ number: "0" })).toEqual(refusal);
    expect(heard.take()).toEqual([]);
  });

  // Looking a number up and inserting it are two steps, so calls that overlap could each find it
  // missing. Exactly one of the eight may succeed.
  test("a number is stored once, however many doors report it at once", async () => {
    const results = await Promise.all(
      Array.from({ length: 8 }, () => Identifier.createByProps({ number: "C2448A" })),
    );
    expect(results.filter(({ status }) => status === "OK")).toHaveLength(1);
    expect(await Identifier.table.count()).toBe(1);

    // Both lists want A1 and B2, in opposite order, and C2448A is stored already. That makes four
    // different numbers in the table, while each call still answers all three of its own.
    const lists = [
      ["C2448A", "A1", "B2"],
      ["B2", "A1", "C3"],
    ];
    const created = lists.map((list) => Identifier.createAllByProps(list.map((number) => ({ number }))));
    for (const { data } of await Promise.all(created)) expect(data).toHaveLength(3);
    expect(await Identifier.table.count()).toBe(4);
  });

  // Three times the month of 2,629,743,000 milliseconds that the model reckons with.
  const threeMonths = 7_889_229_000;
  // An end that is missing or not later than the start gives way to three months: 1000 to 1000
  // becomes 1000 + 7,889,229,000, but 1000 to 1001 stays. Functional wins over blocking, and a
  // card without a state is switched off.
  test.each([
    [
      { active: true, validFrom: 1000 },
      { active: 1, validTo: 1000 + threeMonths, modeType: SHORT },
    ],
    [
      { active: 2, validFrom: 1000, validTo: 1000 },
      { active: 2, validTo: 1000 + threeMonths },
    ],
    [
      { validFrom: 1000, validTo: 1001, isBlocking: true },
      { active: 0, validTo: 1001, modeType: BLOCKING },
    ],
    [
      { isFunctional: true, isBlocking: true },
      { modeType: FUNCTIONAL, identifierTypeId: 1, length: 6 },
    ],
  ])("a door's card with %j becomes %j", async (props, stored) => {
    expect(await Identifier.createByProps({ number: "A1", ...props })).toMatchObject({ data: stored });
  });

  test("cards are handed out, taken back and switched, and the listeners hear of each", async () => {
    const [first = 0, second = 0] = [await add("1"), await add("2", { active: false })];
    // The steps build on each other, so their order matters. Id 777 belongs to no card: some
    // methods then stay silent, others raise a failure. In between the first card is removed, and
    // until it is restored it can be neither activated nor handed out.
    const steps: [() => Promise<unknown>, string[]][] = [
      [() => Identifier.connectWorker(first, 1), ["IDENTIFIER_ASSIGN OK", "UPDATE OK"]],
      [() => Identifier.connectWorker(777, 1), []],
      [() => Identifier.deleteWorkerToIdentifier(first), ["IDENTIFIER_UNASSIGN OK", "UPDATE OK"]],
      [() => Identifier.deleteWorkerToIdentifier(777), ["UPDATE ERROR_INVALID_DATA"]],
      [() => Identifier.activate(first), []],
      [() => Identifier.activate(second), ["IDENTIFIER_UPDATE OK", "UPDATE OK"]],
      [() => Identifier.disactive(first), ["IDENTIFIER_UPDATE OK", "UPDATE OK"]],
      [() => Identifier.disactive(777), []],
      [() => Identifier.deleteIdentifier(first), ["IDENTIFIER_DELETE OK", "DELETE OK"]],
      [() => Identifier.activate(first), []],
      [() => Identifier.connectWorker(first, 1), []],
      [() => Identifier.deleteIdentifier(777), ["DELETE ERROR"]],
      [() => Identifier.restore(first), ["IDENTIFIER_UPDATE OK", "UPDATE OK"]],
      [() => Identifier.deleteWorker(1), ["UPDATE OK"]],
    ];
    for (const [step, events] of steps) {
      await step();
      // The source of the step is compared along with its events, so that a failure shows which
      // step it was.
      expect([String(step), heard.take()]).toEqual([String(step), events]);
    }
    expect(await Identifier.read()).toMatchObject({ data: [{ active: 0 }, { active: 1 }] });
  });

  test("whoever leaves loses all cards at once", async () => {
    const ids = [await add("1", { employeeId: 1 }), await add("2", { employeeId: 1, active: 2 })];
    const other = await add("3");
    expect(await Identifier.deleteWorker(1)).toMatchObject({ status: "OK", data: 2 });
    // Each card is told of by itself, and one UPDATE closes the whole.
    expect(heard.take()).toEqual(["IDENTIFIER_UNASSIGN OK", "IDENTIFIER_UNASSIGN OK", "UPDATE OK"]);
    // The last result is that UPDATE. The two before it belong to the cards, in the order of their
    // ids.
    expect(heard.results.slice(-3, -1).map(({ data }) => data)).toEqual(
      ids.map((identifierId) => ({ identifierId })),
    );
    expect(await Identifier.getAllInfo([...ids, other])).toMatchObject({
      data: [{ employeeId: null, active: 0 }, { employeeId: null, active: 0 }, { active: 1 }],
    });
  });

  // Owners 0 and -1 both leave the card without one, but only 0 is told as taken back. A missing
  // state or mode becomes 0, whereas the other fields stay unless they are given, and null clears
  // validTo.
  test.each([
    [{ employeeId: 0, active: true }, { employeeId: null, active: 1, modeType: 0 }, "IDENTIFIER_UNASSIGN OK"],
    [{ employeeId: -1 }, { employeeId: null, active: 0 }, "IDENTIFIER_UPDATE OK"],
    [{ active: 1, modeType: 3 }, { employeeId: 1, active: 1, modeType: 3 }, "IDENTIFIER_UPDATE OK"],
    [{ isGuest: false }, { isGuest: false, validTo: 5, isActiveInTheZone: true }, "IDENTIFIER_UPDATE OK"],
    [{ validTo: null }, { isGuest: true, validTo: null }, "IDENTIFIER_UPDATE OK"],
  ])("the edit %j leaves %j", async (info, stored, event) => {
    const id = await add("1", { employeeId: 1, isGuest: true, validTo: 5, isActiveInTheZone: true });
    expect(await Identifier.updateIdentifierInfo(id, info)).toMatchObject({ status: "OK", data: 1 });
    expect(heard.take()).toEqual(["UPDATE OK", event]);
    expect(await Identifier.read(id)).toMatchObject({ data: stored });
  });

  // The controller's way in works on a removed card, too, writes only what it was given and raises
  // nothing. An unknown id is no failure there: it changes 0 rows.
  test("a removed card can't be edited, and a controller's memory changes two columns alone", async () => {
    const id = await add("1", { active: 2, validTo: 5 });
    expect(await Identifier.updateIdentifierInfo(id, { active: 1 })).toMatchObject({ status: "ERROR" });
    expect(await Identifier.updateImportedInfo(id, {})).toMatchObject({ message: "Nothing to update." });
    expect(await Identifier.updateImportedInfo(id, { active: 0 })).toMatchObject({ data: 1 });
    expect(await Identifier.updateImportedInfo(777, { active: 0 })).toMatchObject({ status: "OK", data: 0 });
    expect(await Identifier.read(id)).toMatchObject({ data: { active: 0, validTo: 5, modeType: null } });
    expect(heard.take()).toEqual([]);
  });

  // C2448A is shown as 194,17546, since C2 is 194 and 448A is 17546. As one decimal number it is
  // 12731530. The settings decide which of these forms a text is compared with, and a text without
  // digits finds nothing.
  test.each([
    ["194,175", {}, 1],
    [" 17 546 ", {}, 1],
    ["C2448A", {}, 0],
    ["c2:44:8a", { display_dallas_format: true }, 1],
    [":", { display_dallas_format: true }, 0],
    ["0012731530", { display_decimal_format: true, display_em_marine_format: true }, 1],
    ["194,175", { display_decimal_format: "true", display_code_format: true }, 0],
    ["c24480", { display_code_format: true }, 1],
    ["  ", {}, 0],
  ])("the number search for %j with %j finds %i", async (text, settings, quantity) => {
    useSettings(settings);
    await add("C2448A");
    // This second card must never be found, so a search that matches too much would answer 2.
    await add("0000000012A3");
    expect(await Identifier.findIdsByDisplayedNumber(text)).toHaveLength(quantity);
  });

  test("the list is searched by number, owner and type, and PINs stay out of it", async () => {
    await add("C2448A", { employeeId: 1, pinCode: 1234, modeType: SHORT, identifierTypeId: 1 });
    await add("12A3", { isGuest: true });
    const page = { limit: 10, offset: 0, order: [["Employee", "fullName", "desc"]] };
    const listed = {
      employeeFullName: "Anna Berg",
      avatar: "",
      number: "000000C2448A",
      modeType: "SHORT",
      type: "EM_MARINE",
    };
    const all = await Identifier.readOnParameter(page);
    expect(all).toMatchObject({
      data: {
        qtyIdentifiersInDB: 2,
        qtyIdentifiersFilteredInDB: 2,
        identifiersList: [listed, { employeeFullName: "", modeType: null, type: "DALLAS" }],
      },
    });
    // One text each for the number, the owner and the type. Parts of a word are enough, and
    // capitals don't matter.
    for (const whereLike of ["194,17", "A bER", "em_M"])
      expect(await Identifier.readOnParameter({ ...page, whereLike })).toMatchObject({
        data: { qtyIdentifiersInDB: 2, qtyIdentifiersFilteredInDB: 1, identifiersList: [listed] },
      });
    // The card's PIN is 1234 and its state is 1, so the last two conditions would exclude it if
    // they were applied. It is found all the same: only the one on the owner counts. Unlike a
    // search text, a condition lowers the total as well.
    const owned = [
      ["employeeId", "!=", null],
      ["pinCode", "=", 1],
      ["active", "<", 1],
    ] as const;
    expect(await Identifier.readOnParameter({ ...page, where: owned })).toMatchObject({
      data: { qtyIdentifiersInDB: 1, identifiersList: [listed] },
    });
    expect(await Identifier.readOnParameter({ ...page, offset: 2 })).toMatchObject({
      status: "ERROR_NOT_FOUND",
      data: [],
    });
    expect(await Identifier.readOnParameter({ limit: 1, offset: 0 })).toMatchObject({
      status: "ERROR_INVALID_PARAMETER",
    });
    const reads = [
      await Identifier.read(),
      await Identifier.getByEmployee(1),
      await Identifier.readEmployee(1),
    ];
    // Looks through the text of all answers, so a PIN would be noticed under any key and at any
    // depth.
    expect(JSON.stringify([all, reads])).not.toContain("1234");
  });

  // One has an owner, one is removed and one has no state at all. Only the fourth, switched off
  // and without an owner, is free.
  test("free cards are those that nobody has and that aren't removed", async () => {
    expect(await Identifier.readWithout()).toMatchObject({ status: "SUCCESS_NO_CONTENT", data: [] });
    await add("1", { employeeId: 1 });
    await add("2", { active: 2 });
    await add("3", { active: undefined });
    const id = await add("4", { active: 0 });
    expect(await Identifier.readWithout()).toMatchObject({ data: [{ id }] });
    expect(dataOf(await Identifier.readWithout())).toHaveLength(1);
    // An id that isn't a number reads the whole list, whereas an unknown number is a failure.
    expect(await Identifier.read("x")).toMatchObject({ data: { length: 4 } });
    expect(await Identifier.read(777)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  test("finds many numbers at once", async () => {
    // These have 12 digits already, from 100000000000 on, so they can go into the table directly
    // and be found as they are.
    const numbers = Array.from({ length: 301 }, (_, i) => `${1e11 + i}`);
    await Identifier.table.insertAll(numbers.map((number) => ({ number })));
    // 603 numbers are asked for, each known one twice and one unknown. The answer has one entry
    // for each known number and none for 777.
    const known = dataOf(await Identifier.findByNumbers([...numbers, ...numbers, "777"]));
    expect(known.size).toBe(301);
    expect(known.get(`${1e11 + 300}`)).toMatchObject({ modeType: null, active: null });
    expect(await Identifier.findByNumbers([])).toMatchObject({
      message: "Empty numbers list",
      data: new Map(),
    });
  });
});
