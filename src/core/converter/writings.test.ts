/*
 * Runs a real converter against a simulated site over TCP and checks which cards end up in the
 * memory of its doors, with the tables beside them. drive fills the tables, starts the site and
 * calls start, which builds the converter, its pool and the card requests, and waits for the
 * doors. A test then hands in changes through push, change or clear; the polling writes them in
 * the background, while the test looks at the simulated memory, the journal and the waiting rows
 * until they are as expected. The converter has to be disposed of before the site stops.
 */
import { setTimeout as delay, setImmediate as nextRound } from "node:timers/promises";
import { ConnectionError } from "sequelize";
import { afterEach, expect, test, vi } from "vitest";
import { type ControllerOptions, type Site, startSite } from "../../../simulator/index.ts";
import { onBothEngines } from "../../../test/support/database.ts";
import { dataOf } from "../../../test/support/results.ts";
import { useSettings } from "../../../test/support/settings.ts";
import type { ConverterRow } from "../../models/converter.ts";
import { BasicResponseFromError, failure, ok } from "../../utils/response.ts";
import { AccessGateWayClass } from "../accessGatewayClass.ts";
import { type Card, type Controller, type ControllerServices, removalOf } from "../controllerClass.ts";
import { ConvertorClass } from "../converterClass.ts";
import { CardRequests } from "../deviceManager/cardRequests.ts";
import { ConverterPool } from "../deviceManager/pool.ts";
import { __ResponseAction } from "../global.ts";
import { type AccessRule, IdentifierClass } from "../identifierClass.ts";
import { ModuleLog } from "../moduleLog.ts";
import type { SMess } from "../responseAction.ts";
import { RewriteIdentifierClass } from "../rewriteCardClass.ts";
import { ControllerTypeNum } from "../vantelTypes.ts";

// The driver reads them when it is loaded.
vi.hoisted(() => {
  // Imports are evaluated before the body of a module, so only a hoisted block comes in time. The
  // values are texts because process.env holds nothing else.
  process.env.CONVERTER_POLLING_INERVAL = "10";
  process.env.TCP_CLIENT_WRITE_TIME_OUT = "300";
  process.env.REPAIR_TIME_MS = "300";
});

const EVER: AccessRule = { accessTypeSource: "ever", activePeriodMask: null };
/**
 * Both ends are milliseconds of a day: 28,800,000 is 08:00, 64,800,000 is 18:00 and 86,340,000 is
 * 23:59. The test of new hours finds the days again as the first byte of a period in the door: 31
 * as 1f and 127 as 7f.
 */
const periods = [
  { number: 1, days: 31, from: 28_800_000, to: 64_800_000, active: true },
  { number: 2, days: 127, from: 0, to: 86_340_000, active: true },
];

onBothEngines((database) => {
  // drive sets the site, and start replaces the converter and the requests, also in the middle of
  // a test. Helpers therefore read these variables at the time of a call; a copy kept across a
  // restart would belong to a converter that is disposed of.
  let site: Site;
  let converter: ConvertorClass;
  let requests: CardRequests;
  /** What the zone of each controller has now, by controller. */
  let zone: Card[];
  let zoneId: number;

  afterEach(async () => {
    // Comes first: a test may end with a Date.now that is hours ahead or with queries that are
    // refused, and the steps below would run under that.
    vi.restoreAllMocks();
    await converter.dispose();
    await site.stop();
    const { Converter, Entity, Identifier, ControllerSyncLog } = database.models;
    for (const { table } of [Converter, Entity, Identifier, ControllerSyncLog]) await table.delete();
    // Stands after the tables are emptied, so that a complaint fails this test without leaving its
    // rows to the next one.
    expect(site.complaints).toEqual([]);
  });

  /** A bus whose doors all belong to one zone. */
  async function drive(...options: Partial<ControllerOptions>[]): Promise<void> {
    const { models } = database;
    // The first door has address 2 and serial 4682, the second 3 and 4683, and so on. An option of
    // the same name is spread last and wins.
    const doors = options.map((option, index) => ({ address: index + 2, serial: 4682 + index, ...option }));
    site = await startSite({ controllers: doors });
    const stored = { address: "127.0.0.1", port: site.port, connType: "TCP", state: "ACTIVE" };
    const row = await models.Converter.table.insert(stored);
    const { id } = await models.Entity.table.insert({ name: "Yard", isPeriodInheritance: false, state: 1 });
    zoneId = id;
    await models.Period.table.insertAll(periods.map((period) => ({ ...period, entityId: zoneId })));
    for (const { address, serial, type } of site.controllers)
      await models.Controller.add(
        { idOnBus: address, serial, type: ControllerTypeNum[type], entityId: zoneId },
        row.id,
      );
    zone = [];
    await start(row);
  }

  async function start(row: ConverterRow): Promise<void> {
    const { models } = database;
    const services: ControllerServices = { models, accessGate: new AccessGateWayClass(models) };
    services.accessGate.isReady = true;
    const line = { type: "TCP", address: "127.0.0.1", port: site.port } as const;
    converter = new ConvertorClass(services, { num: 1, client: "0.0.0.0", ...line });
    const pool = new ConverterPool();
    pool.workList.set(row.id, converter);
    requests = new CardRequests(pool, services);
    converter.initConverter({ ...row, inSystem: true });
    // door throws until the converter has made its controllers, which counts as one more failed
    // try here. Tests rely on doors that are on line when drive or restart returns, unless they
    // wait for something else themselves.
    await waitUntil(() => {
      for (const one of site.controllers) expect(door(one.serial).status).toBe("ONLINE");
    });
  }

  // Stands for the end of the server and its next start. The site goes on with its memory and its
  // faults, the rows are read from the table again, and whatever the old converter and requests
  // held only in variables is gone.
  async function restart(): Promise<void> {
    await converter.dispose();
    const [row] = await database.models.Converter.table.findAll();
    if (row) await start(row);
  }

  /** The next time for each of the two doors that change places. */
  async function loseRequests(): Promise<void> {
    const away = new BasicResponseFromError(new ConnectionError(new Error("Nobody is there")));
    const { RequestedCardWrite } = database.models;
    // Once the two prepared answers are used up, the spy calls the real method again, so a later
    // attempt finds the stored requests.
    vi.spyOn(RequestedCardWrite, "askInZones").mockResolvedValueOnce(away).mockResolvedValueOnce(away);
  }

  function door(serial: number): Controller {
    // Looked up anew on each call, because a restart makes other Controller objects. The serial is
    // a text in props, hence the conversion to a number.
    const controllers = [...converter.controllersManager.listMap.values()];
    const found = controllers.find(({ props }) => Number(props.serial) === serial);
    if (!found) throw new Error(`There is no controller ${serial}`);
    return found;
  }

  async function cards(count: number, rule = EVER, fields: object = {}): Promise<Card[]> {
    // The numbers begin at A00000 on each call: the first is 000000A00000, the eleventh
    // 000000A0000A. A second call within a test would give the same ones, so such calls pass a
    // number of their own in the fields, which are spread last.
    const numbers = Array.from({ length: count }, (_, index) => ({
      number: (0xa00000 + index).toString(16).toUpperCase().padStart(12, "0"),
      active: 1,
      ...fields,
    }));
    const rows = await database.models.Identifier.table.insertAll(numbers);
    return rows.map((row) => new IdentifierClass(row, rule));
  }

  // The function reads zone when the list is asked for, not when push is called. A test can thus
  // replace zone between the two, and a door that has to wait gets the newer list.
  const push = (...serials: number[]) =>
    requests.invokePushIdentifiersToControllers(
      serials.map((serial) => door(serial).props),
      async () => ok("OK", zone),
      { mode: "MANUAL", user: "ann" },
    );
  // Ends whatever keeps the door busy, since a busy door answers ERROR_BUSY. An OK means that the
  // command is queued; the memory is cleared later, and tests wait for that.
  const clear = (serial: number) => {
    const { busy, props } = door(serial);
    door(serial).endBusy(busy);
    expect(converter.commands.queueControllerMaintenance(props.id, "clear")).toMatchObject({ status: "OK" });
  };
  // Its promise says nothing of the door's memory, which the polling writes on its own. A removal
  // goes the same way as a changed card, made by removalOf from the card's id.
  const change = (serial: number, ...changed: Card[]) =>
    requests.invokeSmartSyncIdentifiers(
      new Map([[door(serial).props.id, changed.map((idClass) => ({ idClass }))]]),
    );
  const numbersIn = (address: number) =>
    site
      .controller(address)
      .cards()
      .map(({ number }) => number);
  // The tables keep twelve digits and the simulated door shows six: 000000A00000 becomes A00000.
  const numbersOf = (...list: Card[]) => list.map(({ props }) => props.number.string.slice(-6));
  // A try has failed when the check throws or rejects, so a check has to use expect: one that
  // merely returns false would end the wait at once.
  const waitUntil = (check: () => unknown, timeout = 15_000) => vi.waitFor(check, { timeout, interval: 20 });
  // Each row becomes an action and its user. Pushes in these tests are made by ann, while writes
  // of changed cards appear under core, so the two can be told apart.
  const history = async () => {
    const rows = await database.models.ControllerSyncLog.table.findAll();
    return rows.map(({ action, user }) => `${action} ${user}`);
  };

  test("a door gets exactly the cards of its zone, and its hours", async () => {
    await drive({ twoBanks: true });
    // Nine cards that no table knows. A write of all has to take them out too, or the comparison
    // with the zone fails.
    for (let card = 1; card <= 9; card++) site.controller(2).put(`B0000${card}`);
    zone = await cards(5, { accessTypeSource: "schedule", activePeriodMask: 2 });
    push(4682);
    await waitUntil(async () => expect(await history()).toEqual(["START ann", "SUCCESS ann"]));
    expect(numbersIn(2)).toEqual(numbersOf(...zone));
    // With two banks each card lies in the memory twice, and a look at one bank alone would not
    // notice that the other was left behind.
    expect(site.controller(2).cards(1)).toEqual(site.controller(2).cards());
    expect(site.controller(2).badge("A00000", "out")).toBe("admitted");
    expect(door(4682).process.syncIdentifiers).toMatchObject({
      status: "DONE",
      map: ["schedule", "preparation", "clear", "write"].map((name) => ({ name, status: "DONE" })),
    });
    expect(await database.models.ControllerMemory.table.count()).toBe(5);
    expect(await database.models.RequestedCardWrite.table.count()).toBe(0);
  });

  test("a door that comes to another zone while it gets all cards has those of the new one in the end", async () => {
    await drive({});
    const [next, ...others] = await cards(400);
    if (!next) throw new Error("No cards");
    zone = others;
    // On a quick line the write might be over before the test can step in. The wait for more than
    // 20 cards then shows that it has begun.
    site.slowDown(5);
    push(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(20));
    zone = [next];
    requests.pushAgain(door(4682).props.id);
    site.endFaults();
    let most = 0;
    await waitUntil(() => {
      // Runs on each try, also on those whose expectation fails, so it ends as the largest count
      // that was seen. The former list has 399 cards; had it been written to its end, the count
      // would have come to that.
      most = Math.max(most, numbersIn(2).length);
      expect(numbersIn(2)).toEqual(numbersOf(next));
    });
    // The former write has ended early.
    expect(most).toBeLessThan(others.length);
    await waitUntil(async () => expect(await database.models.RequestedCardWrite.table.count()).toBe(0));
  });

  test("all cards that are asked for while a door gets them come after that", async () => {
    await drive({});
    const [next, ...others] = await cards(60);
    if (!next) throw new Error("No cards");
    zone = others;
    push(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(5));
    // The array with the former 59 cards stays as it is, so a write that already works through it
    // isn't changed by this. Just a list that is asked for from now on holds the single card.
    zone = [next];
    push(4682);
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(next)));
    await waitUntil(async () => expect(await database.models.RequestedCardWrite.table.count()).toBe(0));
  });

  test("what changes while the list of all cards is being made holds in the end", async () => {
    await drive({});
    const [lost, limited] = await cards(2);
    if (!lost || !limited) throw new Error("No cards");
    let end = () => {};
    // The executor runs at once, so end is set before anybody can call it. The list stays open
    // until then, and gives both cards as they were before the changes below, as a slow query
    // would.
    const list = new Promise<Card[]>((resolve) => {
      end = () => resolve([lost, limited]);
    });
    const { id } = door(4682).props;
    const ann = { mode: "MANUAL", user: "ann" } as const;
    requests.invokePushIdentifiersToControllers([{ id }], async () => ok("OK", await list), ann);
    await waitUntil(() => expect(door(4682).fullWrite).toMatchObject({ isListing: true }));
    const ruleOf = async ({ props }: Card) => dataOf(await requests.findHolders([props.id])).get(props.id);
    // While the list is being made, the door counts as a holder of the card by a rule that nobody
    // knows yet: the key is there and its value is undefined. An empty map would mean that no door
    // has it.
    expect(await ruleOf(lost)).toEqual(new Map([[id, undefined]]));

    const rule = { accessTypeSource: "schedule", activePeriodMask: 1 } as const;
    const number = limited.props.number.string;
    // Both changes come before the outdated list is handed over. The list would bring the removed
    // card back and give the other one its old rule, so the newer changes have to win over it.
    await change(4682, removalOf(lost.props.id), new IdentifierClass({ ...limited.props, number }, rule));
    end();
    await waitUntil(async () => expect(await ruleOf(limited)).toEqual(new Map([[id, rule]])));
    expect(site.controller(2).cards()).toMatchObject([{ number: numbersOf(limited)[0], access: "01" }]);
  });

  test("a door that has left its zone before all its cards are written keeps those that it has", async () => {
    await drive({}, {});
    const [card, other] = await cards(2);
    if (!card || !other) throw new Error("No cards");
    await change(4682, card);
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(card)));
    const [left, served] = [door(4682).props, door(4683).props];
    // The list is asked for per door, so one door can fail while the other is served. The failure
    // must not be taken for an empty zone, which would clear the card that the door has.
    requests.invokePushIdentifiersToControllers(
      [left, served],
      async (id) => (id === left.id ? failure("ERROR_NOT_FOUND", "No zone") : ok("OK", [other])),
      { mode: "MANUAL", user: "ann" },
    );
    await waitUntil(() => expect(numbersIn(3)).toEqual(numbersOf(other)));
    await waitUntil(async () => expect(await database.models.RequestedCardWrite.table.count()).toBe(0));
    expect(numbersIn(2)).toEqual(numbersOf(card));
    const whole = async () => (await history()).filter((row) => !row.startsWith("SMART"));
    // One START and one SUCCESS belong to the door that was served. The one that left its zone
    // adds no row, not even an error.
    await waitUntil(async () => expect(await whole()).toEqual(["START ann", "SUCCESS ann"]));
  });

  test("a card that changes just as the queue of its door is read reaches the door all the same", async () => {
    await drive({});
    const [card] = await cards(1);
    if (!card) throw new Error("No cards");
    const { id } = door(4682).props;
    const { table } = database.models.ControllerAction;
    const findAll = table.findAll.bind(table);
    vi.spyOn(table, "findAll").mockImplementationOnce(async (...query) => {
      // The rows are read before the card is stored, so what is returned lacks it. The race ends
      // after 200 ms at the latest: a store that itself waits for this read would otherwise wait
      // for ever, and the read with it.
      const waiting = await findAll(...query);
      // Whoever stores it now has time to do so.
      await Promise.race([
        requests.invokeSmartSyncIdentifiers(new Map([[id, [{ idClass: card }]]])),
        delay(200),
      ]);
      return waiting;
    });
    await restart();
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(card)), 5000);
  });

  test("a changed card is there at once, and gone as soon, also behind a controller that refuses it", async () => {
    await drive({});
    const [card, other] = await cards(2);
    if (!card || !other) throw new Error("No cards");
    await change(4682, card, other);
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(other, card)));
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));

    // Hours that still have to be written would use up some of the fourteen refusals below, and
    // the removal would meet fewer of them than the test counts on.
    await waitUntil(() => expect(door(4682).resources.scheduleSmart.isReady()).toBe(false));
    const journal = vi.spyOn(__ResponseAction, "systemLog");
    site.fault("refused", { times: 14 });
    await change(4682, removalOf(card.props.id));
    await waitUntil(async () => expect(await history()).toEqual(["SMART core", "SMART_ERROR core"]));
    expect(numbersIn(2)).toEqual(numbersOf(other, card));
    // The removal keeps its row as long as the card is in the door. Once the refusals are spent
    // the card goes without another request, and the row goes after it.
    expect(await database.models.ControllerAction.table.count()).toBe(1);
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(other)));
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    expect(await database.models.ControllerMemory.table.count()).toBe(1);
    // However often it is tried.
    const told = journal.mock.calls.map(([message]) => (message as SMess).name);
    expect(told.filter((key) => key === "DELETE_IDENTIFIER_FROM_CONTROLLER_ERROR")).toHaveLength(1);
    journal.mockRestore();
  });

  test("cards that are given back just after they were taken away are in the door, with their rows", async () => {
    await drive({});
    const list = await cards(30);
    await change(4682, ...list);
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(30));
    await change(4682, ...list.map(({ props }) => removalOf(props.id)));
    // Some cells are empty by now, so the cards are given back in the middle of their removal.
    // Both orders meet in the queue, and the later one has to win. Cards may come back into other
    // cells, hence the sort below.
    await waitUntil(() => expect(numbersIn(2).length).toBeLessThan(30));
    await change(4682, ...list);
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    expect(numbersIn(2).sort()).toEqual(numbersOf(...list));
    expect(await database.models.ControllerMemory.table.count()).toBe(30);
  });

  test("a crash between the cells of lost cards and their rows leaves neither a card nor a row", async () => {
    await drive({});
    const list = await cards(5);
    await change(4682, ...list);
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(5));
    const { ControllerAction, ControllerMemory } = database.models;
    // A promise that never settles stops the run just after the cells were cleared and before the
    // rows of the memory table go, which is where a crash would leave it.
    const crash = vi.spyOn(ControllerMemory, "deleteIdentArrByCntr").mockReturnValue(new Promise(() => {}));
    await change(4682, ...list.map(({ props }) => removalOf(props.id)));
    await waitUntil(() => expect(crash).toHaveBeenCalled());
    expect(numbersIn(2)).toEqual([]);
    expect(await ControllerAction.table.count()).toBe(5);
    // Has to come before the restart, or the new converter would get stuck at the same call. The
    // five waiting rows let it finish the removal although the cells are already empty.
    crash.mockRestore();
    await restart();
    await waitUntil(async () => expect(await ControllerAction.table.count()).toBe(0));
    expect(await ControllerMemory.table.count()).toBe(0);
  });

  test("a lost card leaves all doors but the one whose row can't be stored", async () => {
    await drive({}, {});
    const [card] = await cards(1);
    if (!card) throw new Error("No cards");
    for (const serial of [4682, 4683]) await change(serial, card);
    await waitUntil(() => expect([2, 3].map(numbersIn)).toEqual([numbersOf(card), numbersOf(card)]));
    const lost = [{ idClass: removalOf(card.props.id) }];
    // One of them has just been deleted.
    const doors = [4682, 4683].map((serial) => door(serial).props.id);
    const logged = vi.spyOn(ModuleLog.prototype, "console");
    // The id without a controller is the first key of the map, so a loop that stopped at its
    // failure would leave the card in both real doors.
    const handed = await requests.invokeSmartSyncIdentifiers(
      new Map([777, ...doors].map((id) => [id, lost])),
    );
    // The answer as a whole reports the failure, even though the two other doors were served. The
    // log names just those two.
    expect(handed.status).not.toBe("OK");
    const told = logged.mock.calls.flatMap(([, key, details]) =>
      key === "IDENTIFIER_INVOKE_OK" ? details : [],
    );
    expect(told).toEqual(["  SERIAL: [4682]", "  SERIAL: [4683]"]);
    await waitUntil(() => expect([2, 3].map(numbersIn)).toEqual([[], []]));
  });

  test("a door that was off line gets the cards as they are when it is back", async () => {
    await drive({}, {});
    zone = await cards(4);
    site.controller(3).offline("mute");
    await waitUntil(() => expect(door(4683).status).not.toBe("ONLINE"));
    push(4683, 4682);
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(4));
    // splice changes the very array that push hands out, so a list that the absent door asks for
    // on its return has three cards. The other door already has its four and isn't told of this
    // change.
    const [gone] = zone.splice(0, 1);
    if (gone) await change(4683, removalOf(gone.props.id));
    site.controller(3).online();
    await waitUntil(() => expect(numbersIn(3)).toEqual(numbersOf(...zone)));
    const begun = ["DEFERRED ann", "START ann"];
    await waitUntil(async () => expect(await history()).toEqual(expect.arrayContaining(begun)));
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
  });

  test.each<[string, (isOn: boolean) => unknown]>([
    ["off line", (isOn) => (isOn ? site.controller(2).online() : site.controller(2).offline("mute"))],
    ["switched off", (isOn) => door(4682).switchState(isOn ? "ACTIVE" : "DISACTIVE")],
  ])("a card that is taken away while a door is %s is out once that is back", async (_, turn) => {
    await drive({});
    const [card] = await cards(1);
    if (!card) throw new Error("No card");
    await change(4682, card);
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(card)));
    await turn(false);
    // The removal has to be stored while the door can't be reached. Without this wait it might be
    // written at once, and the return of the door would prove nothing.
    await waitUntil(() => expect(door(4682).status).not.toBe("ONLINE"));
    await change(4682, removalOf(card.props.id));
    await turn(true);
    await waitUntil(() => expect(numbersIn(2)).toEqual([]));
  });

  test("doors of one bus are written one after another, and a card taken away meanwhile never stays", async () => {
    // A door with the usual number of cells has room for 488 cards, as the test of cards without
    // room shows, so 1500 need the larger memory.
    await drive({ cells: 2048 }, { cells: 2048 });
    zone = await cards(1500);
    const written = (address: number) => site.controller(address).cards().length;
    site.slowDown(5);
    push(4682);
    await waitUntil(() => expect(written(2)).toBeGreaterThan(50));
    push(4683);
    expect(door(4683).process.syncIdentifiers).toMatchObject({ status: "IDLE", map: Array(4).fill({}) });
    // One card from the beginning of the list and one from its end: the first is likely to be in
    // the door by now, while the other still lies ahead of the write. Neither may be there in the
    // end.
    const gone = [zone[10], zone[1490]].flatMap((card) => card ?? []);
    const removals = gone.map(({ props }) => removalOf(props.id));
    const holders = await requests.findHolders(gone.map(({ props }) => props.id));
    expect(holders.data).toEqual(
      new Map(gone.map(({ props }) => [props.id, new Map([[door(4682).props.id, undefined]])])),
    );
    zone = zone.filter((card) => !gone.includes(card));
    await change(4682, ...removals);
    await waitUntil(() => expect(numbersIn(2)).not.toContain(numbersOf(...gone)[0]));
    // The full write is still under way when the card has gone, so the removal got in between and
    // didn't wait for the last of the 1498 cards. The second door has none until then.
    expect(written(2)).toBeLessThan(1498);
    expect(written(3)).toBe(0);
    site.endFaults();
    await waitUntil(() => expect(written(3)).toBe(1498), 30_000);
    expect(numbersIn(2).sort()).toEqual(numbersOf(...zone));
    // The two pairs don't overlap: the second write begins after the first has ended. The rows of
    // the two removals are left out of the comparison.
    await waitUntil(async () =>
      expect((await history()).filter((row) => !row.startsWith("SMART"))).toEqual([
        "START ann",
        "SUCCESS ann",
        "START ann",
        "SUCCESS ann",
      ]),
    );
  });

  test.each(["all cards", "many changed cards"])(
    "a card that is switched off while %s are being written opens the door no longer",
    async (which) => {
      await drive({ cells: 2048 });
      zone = await cards(1500);
      site.slowDown(5);
      // The same must hold for both ways of writing: one list of all cards, and 1500 single
      // changes in the queue.
      if (which === "all cards") push(4682);
      else await change(4682, ...zone);
      await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(50));
      const [written = ""] = numbersIn(2);
      const card = zone.find(({ props }) => props.number.string.endsWith(written));
      if (!card) throw new Error("No card");
      // A card may stay in its cell with access 00 and then opens nothing. Both that and an empty
      // cell count as shut out.
      const opens = () =>
        site
          .controller(2)
          .cards()
          .some(({ access, number }) => number === written && access !== "00");
      expect(opens()).toBe(true);
      // props holds the number as an object, and a new IdentifierClass is given it as text, as a
      // row has it. accessDenied isn't handed on to the new card.
      const { number, accessDenied, ...fields } = card.props;
      await change(4682, new IdentifierClass({ ...fields, number: number.string, active: 0 }, EVER));
      await waitUntil(() => expect(opens()).toBe(false));
      // Fewer than 1400 of 1500 cards are in, so the change overtook the rest of the write.
      expect(numbersIn(2).length).toBeLessThan(1400);
      site.endFaults();
      await waitUntil(
        async () => expect(await database.models.ControllerAction.table.count()).toBe(0),
        30_000,
      );
      await waitUntil(() => expect(door(4682).fullWrite).toBeUndefined());
      expect(opens()).toBe(false);
      // At least 1499 of the 1500 cards: the test leaves open whether the card that was switched
      // off keeps a cell without access or loses it.
      expect(numbersIn(2).length).toBeGreaterThan(1498);
    },
  );

  test("a write that was cut off by the end of the server is made anew", async () => {
    await drive({});
    zone = await cards(300);
    site.slowDown(5);
    push(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(20));
    await restart();
    expect(numbersIn(2).length).toBeLessThan(300);
    site.endFaults();
    // The function of the first push ended with the server, so the new requests are handed another
    // one that makes the list. Until this call the door stays with the part that it has.
    requests.repeatPushes(async () => ok("OK", zone));
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(...zone)), 30_000);
    // The write that was cut off leaves a START without an end. The repeated one notes its own
    // START, still under the user who asked for it first.
    await waitUntil(async () => expect(await history()).toEqual(["START ann", "START ann", "SUCCESS ann"]));
  });

  test("in x2 mode a card takes four bytes, and what older versions have left behind it goes", async () => {
    await drive({ x2: true });
    const list = await cards(3);
    const { ControllerMemory } = database.models;
    const [old] = list;
    if (!old) throw new Error("No card");
    const slot = { memoryFrom: 8, memoryTo: 15, updateTime: 1, configIdentifier: "" } as const;
    const { id: controllerId } = door(4682).props;
    await ControllerMemory.table.insert({ ...slot, identifierId: old.props.id, controllerId });
    // Puts the first card's number, A00000, into the eight bytes from 0xc0 + 8 = 200 on, which the
    // row above calls 8 to 15. In this mode a card takes half of that, so the rest has to be
    // cleared as well, or the door shows a number too many.
    site
      .controller(2)
      .memory(0xa0, 0)
      .set(Buffer.from("0000A0000000FF12", "hex"), 0xc0 + 8);
    await change(4682, ...list);
    await waitUntil(() => expect(numbersIn(2).sort()).toEqual(numbersOf(...list)));
  });

  test("nobody under a lock period, out of date or without a usable number gets in", async () => {
    await drive({});
    const { Employee, EmployeesLockMode, ReasonsLockMode } = database.models;
    const person = { fullName: "Anna Berg", accessTypeSource: "allow", isGuest: false, state: 1 };
    const { id: employeeId } = await Employee.table.insert(person);
    const { id: reasonId } = await ReasonsLockMode.table.insert({ fullTitel: "Holiday", abbreviation: "H" });
    const now = Date.now();
    const period = { dateFrom: now - 1000, dateTo: now + 3_600_000, status: true, substatus: 2 };
    await EmployeesLockMode.table.insert({ ...period, employeeId, reasonId });
    const [free] = await cards(1);
    // This card and the two after it have a number of their own, because a further call of cards
    // would begin at A00000 again and clash with the free one.
    const [locked] = await cards(1, EVER, { number: "0000000B0001", employeeId });
    const [expired] = await cards(1, EVER, { number: "0000000B0002", validTo: now - 1000 });
    const [broken] = await cards(1, EVER, { number: "none" });
    // The usable card is the last, so a write that gave up at one of the three before it would
    // leave the door empty.
    zone = [locked, expired, broken, free].flatMap((card) => card ?? []);
    push(4682);
    await waitUntil(async () => expect(await history()).toContain("SUCCESS ann"));
    expect(numbersIn(2)).toEqual(["A00000"]);
    // The same four cards by the other way, as single changes. The refused ones must leave no rows
    // behind, or they would be tried over and over.
    await change(4682, ...zone);
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    expect(numbersIn(2)).toEqual(["A00000"]);
    expect(await EmployeesLockMode.table.findOne()).toMatchObject({ state: 1 });
  });

  test("cards that find no room wait for it", async () => {
    await drive({});
    zone = await cards(490);
    push(4682);
    // 490 cards for 488 places: the write ends with an error, yet the door is full and not left
    // empty or half written.
    await waitUntil(async () => expect(await history()).toContain("ERROR ann"), 30_000);
    expect(numbersIn(2)).toHaveLength(488);
    const [late] = zone.slice(488);
    const [first] = zone;
    if (!late || !first) throw new Error("No cards");
    await change(4682, late);
    await waitUntil(async () => expect(await history()).toContain("SMART_ERROR core"));
    // Frees one place, and the card that failed before takes it without being asked for again. It
    // appears first in the door, where the removed card was.
    await change(4682, removalOf(first.props.id));
    await waitUntil(() => expect(numbersIn(2)[0]).toBe(numbersOf(late)[0]));
  });

  test("new hours of a zone are in its doors soon", async () => {
    await drive({ twoBanks: true });
    // From 0x78 to 0x88 are sixteen bytes, two periods of eight. The text 1f08001800000000 reads
    // as days 1f, from 08:00, to 18:00; its last byte is the check sum, shown as 00 here.
    const hours = (bank: number) => site.controller(2).memory(0xa0, bank).toString("hex", 0x78, 0x88);
    const both = "1f08001800000000" + "7f00002359000000";
    // Matches the two digits that are followed by a multiple of sixteen others up to the end,
    // which is the last byte of each period: 7f0000235900009c becomes 7f00002359000000.
    const withoutCrc = (bank: number) => hours(bank).replace(/..(?=(.{16})*$)/g, "00");
    await waitUntil(() => expect(withoutCrc(1)).toBe(both));
    const { props, resources } = door(4682);
    const begin = (from: string) => {
      const periods = [{ number: 1, active: true, days: 127, from, to: "23:59" }];
      requests.invokeSmartSyncShcedule(new Map([[props.id, { periods }]]));
    };
    // Taken before the spy is set, so that the replacement can call the real method, with its
    // store as this.
    const { pull } = resources.scheduleSmart;
    vi.spyOn(resources.scheduleSmart, "pull").mockImplementationOnce(() => {
      // The hours from 06:00 on are taken out of the store first, and then those from 07:00 on
      // come in. When the write of the former ends, it must not mark the latter as written too.
      const taken = pull.call(resources.scheduleSmart);
      // Somebody corrects them just when the door gets them.
      begin("07:00");
      return taken;
    });
    begin("06:00");
    await waitUntil(() => expect(withoutCrc(1)).toBe(`7f07002359000000${both.slice(16)}`));
    expect(hours(0)).toBe(hours(1));
  });

  test("a controller that was added is emptied, and gets the cards of the zone that it serves", async () => {
    useSettings({ controller_auto_clear_after_add: true });
    await drive({}, {});
    const { Controller } = database.models;
    const [first, second] = [door(4682).props, door(4683).props];
    for (const address of [2, 3]) site.controller(address).put("B00001");
    zone = await cards(2);
    // The empty condition meets both rows, and the next line takes the first door out of its zone.
    // The restart below makes the converter read them anew, so one door is just emptied while the
    // other is emptied and filled.
    await Controller.table.update({ clearMemory: true }, {});
    await Controller.table.update({ entityId: null }, { id: first.id });
    await restart();
    requests.repeatPushes(async () => ok("OK", zone));
    await waitUntil(() => expect(numbersIn(2)).toEqual([]));
    await waitUntil(() => expect(numbersIn(3)).toEqual(numbersOf(...zone)));
    // Seven periods of eight bytes are 56, the length from 0x78 to 0xb0. Each covers days 7f from
    // 00:00 to 23:59, so a door without a zone gets hours that are always open.
    const always = "7f0000235900009c".repeat(7);
    await waitUntil(() =>
      expect(site.controller(2).memory(0xa0, 0).toString("hex", 0x78, 0xb0)).toBe(always),
    );
    await waitUntil(async () => expect(await Controller.table.count({ clearMemory: true })).toBe(0));
    expect(second.serial).toBe("4683");
  });

  test("a lost card in a controller that is to be emptied keeps neither that nor another door waiting", async () => {
    useSettings({ controller_auto_clear_after_add: true });
    await drive({}, {});
    const [lost, given] = await cards(2);
    if (!lost || !given) throw new Error("No cards");
    await change(4682, lost);
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(lost)));
    site.controller(2).put("B00001");
    await database.models.Controller.table.update(
      { clearMemory: true, entityId: null },
      { id: door(4682).props.id },
    );
    // The door now loses this card in two ways, by the removal and by the clearing that its row
    // asks for. Neither may wait for the other, and the door beside it has to get its card all the
    // same.
    await change(4682, removalOf(lost.props.id));
    await restart();
    await change(4683, given);
    await waitUntil(() => expect([2, 3].map(numbersIn)).toEqual([[], numbersOf(given)]));
  });

  test("an operator's clear loses no event, waits for a write, and keeps the hours", async () => {
    await drive({});
    zone = await cards(150);
    push(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(5));
    const hours = site.controller(2).memory(0xa0, 0).toString("hex", 0x78, 0xb0);
    const { id } = door(4682).props;
    // With no busy mark the first command is accepted even while the cards are being written. The
    // second is refused because the first is still waiting.
    door(4682).busy = null;
    expect(converter.commands.queueControllerMaintenance(id, "clear")).toMatchObject({ status: "OK" });
    expect(converter.commands.queueControllerMaintenance(id, "clear")).toMatchObject({
      status: "ERROR_BUSY",
    });
    // This event lies in the controller while the clear waits, and would be lost if the memory
    // were cleared before the journal was read. The write pointer goes back to 0 below.
    site.controller(2).badge("B00001", "in");
    await waitUntil(async () => expect(await history()).toContain("SUCCESS ann"));
    await waitUntil(() => expect(site.controller(2).status.eventWritePointer).toBe(0));
    await waitUntil(() => expect(door(4682).maintenance).toBeUndefined());
    expect(numbersIn(2)).toEqual([]);
    const { ControllerEvent, ControllerMemory } = database.models;
    // One badge leaves two events, under the number with twelve digits. The next badge after the
    // clear makes four, which shows that reading goes on from the pointer that was set back.
    expect(await ControllerEvent.table.count({ code: "000000B00001" })).toBe(2);
    expect(await ControllerMemory.table.count()).toBe(0);
    expect(site.controller(2).memory(0xa0, 0).toString("hex", 0x78, 0xb0)).toBe(hours);
    site.controller(2).badge("B00002", "in");
    await waitUntil(async () => expect(await ControllerEvent.table.count()).toBe(4));
  });

  // The third value is the number of cards that are left: after 61 seconds the clear is given up
  // and the 150 written cards stay, after 50 it is still carried out and leaves none.
  test.each([
    ["a minute", 61_000, 150],
    ["less", 50_000, 0],
  ])("an operator's clear that the line keeps from beginning for %s", async (_, pauseMs, left) => {
    await drive({});
    zone = await cards(150);
    push(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(5));
    clear(4682);
    await site.offline();
    await waitUntil(() => expect(door(4682).status).not.toBe("ONLINE"));
    const journal = vi.spyOn(__ResponseAction, "systemLog");
    // Keeps the real function: a replacement that called Date.now would call itself without end.
    // The clock goes on running, just further ahead.
    const { now } = Date;
    vi.spyOn(Date, "now").mockImplementation(() => now() + pauseMs);
    await delay(1100);
    await site.online();
    await waitUntil(async () => expect(await history()).toContain("SUCCESS ann"));
    await waitUntil(() => expect(door(4682).maintenance).toBeUndefined());
    expect(numbersIn(2)).toHaveLength(left);
    const told = journal.mock.calls.map(([message]) => (message as SMess).name);
    // The operator learns once that the clear was given up, and hears nothing of it when it was
    // carried out.
    expect(told.filter((key) => key === "CLEAR_CONTROLLER_WARN_AWAY")).toHaveLength(left ? 1 : 0);
  });

  test.each(["line", "server"])(
    "a clear that has begun doesn't leave a door half empty when its %s is away",
    async (what) => {
      // With it a restart would have the memory cleared anyway.
      useSettings({ controller_auto_clear_after_add: false });
      await drive({ cells: 2048 });
      zone = await cards(20);
      // The numbers from 1000 to 2899 make 1900 cards, enough for the clear to be still under way
      // when the line or the server goes.
      for (let card = 1000; card < 2900; card++) site.controller(2).put(`B0${card}`);
      site.slowDown(5);
      clear(4682);
      await waitUntil(() => expect(numbersIn(2).length).toBeLessThan(1900));
      if (what === "line") {
        await site.offline();
        const { now } = Date;
        // An hour is far more than the minute after which a clear that hasn't begun is given up.
        // One that has begun is finished nevertheless, since a half empty door serves nobody well.
        vi.spyOn(Date, "now").mockImplementation(() => now() + 3_600_000);
        await delay(1100);
        await site.online();
      } else {
        await restart();
        requests.repeatPushes(async () => ok("OK", zone));
      }
      // Makes sure that the interruption came in time: with an empty door the rest of the test
      // would show nothing.
      expect(numbersIn(2).length).toBeGreaterThan(0);
      site.endFaults();
      // After the line has been away the clear goes on to its end and leaves no card. After a
      // restart the door gets the 20 cards of its zone instead, and the 1900 others are gone as
      // well.
      await waitUntil(() => expect(numbersIn(2)).toHaveLength(what === "line" ? 0 : 20));
      const { Controller, RequestedCardWrite } = database.models;
      await waitUntil(async () => {
        expect(await Controller.table.count({ clearMemory: true })).toBe(0);
        expect(await RequestedCardWrite.table.count()).toBe(0);
      });
    },
  );

  test("a clear that one cell refuses leaves no card for which a save of its owner does nothing", async () => {
    await drive({});
    const list = await cards(10);
    await change(4682, ...list);
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    const ids = list.map(({ props }) => props.id);
    // Without a rule the inner map still names the door, with undefined as the value: the door may
    // have the card, but nobody can say by which rule.
    const everywhere = (rule?: object) =>
      new Map(ids.map((id) => [id, new Map([[door(4682).props.id, rule]])]));
    const written = { accessTypeSource: "ever", activePeriodMask: null };
    expect((await requests.findHolders(ids)).data).toEqual(everywhere(written));
    site.controller(2).wornCells.add(3);
    clear(4682);
    await waitUntil(() => expect(door(4682).maintenance).toBeUndefined());
    expect(numbersIn(2)).toHaveLength(1);
    // Holds for all ten cards, the nine that are gone and the one in the worn cell. With the old
    // rule still known, a save that changes nothing would look as if the door had the card
    // already.
    expect((await requests.findHolders(ids)).data).toEqual(everywhere());
  });

  test("cards that are given while a memory is cleared are there in the end, and in the tables", async () => {
    await drive({});
    const [old, lost, given] = await cards(3);
    if (!old || !lost || !given) throw new Error("No cards");
    await change(4682, old, lost);
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(2));
    // 400 further cards, so that the clear of 402 lasts long enough for changes to arrive in the
    // middle of it.
    for (let card = 100; card < 500; card++) site.controller(2).put(`B00${card}`);
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    clear(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeLessThan(390));
    const { number, accessDenied, ...fields } = lost.props;
    const off = new IdentifierClass({ ...fields, number: number.string, active: 0 }, EVER);
    await change(4682, given, off);
    await waitUntil(() => expect(door(4682).maintenance).toBeUndefined());
    await waitUntil(() => expect(numbersIn(2)).toContain(numbersOf(given)[0]));
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    const rows = await database.models.ControllerMemory.table.findAll();
    // Which of the three cards are left is read from the tables, and the door must have exactly
    // those. One of the 400 others still in a cell would break the equality too.
    const held = [old, lost, given].filter(({ props }) => rows.some((row) => row.identifierId === props.id));
    expect(numbersIn(2).sort()).toEqual(numbersOf(...held));
  });

  test("a lock period takes the cards out of every door, and whatever ends it brings them back", async () => {
    await drive({}, {});
    const { Employee, EmployeesLockMode, Parameter, ReasonsLockMode } = database.models;
    const person = { fullName: "Anna Berg", accessTypeSource: "allow", isGuest: false, state: 1 };
    const { id: employeeId } = await Employee.table.insert(person);
    await Parameter.table.insert({ employeeId, accessTypeSource: "ever", isWorkZone: "yes" });
    const [card] = await cards(1, EVER, { employeeId });
    if (!card) throw new Error("No card");
    const job = new RewriteIdentifierClass(database.models, requests);
    // From here on the job's steps are taken when the test calls them, so that each can be checked
    // by itself.
    job.stop();
    await change(4682, card);
    await change(4683, card);
    await waitUntil(() => expect([numbersIn(2), numbersIn(3)]).toEqual([["A00000"], ["A00000"]]));

    const { id: reasonId } = await ReasonsLockMode.table.insert({ fullTitel: "Holiday", abbreviation: "H" });
    const now = Date.now();
    const period = { dateFrom: now - 1000, dateTo: now + 3_600_000, status: true, substatus: 1 };
    const { id } = await EmployeesLockMode.table.insert({ ...period, employeeId, reasonId });
    await job.takeOut();
    await waitUntil(() => expect([numbersIn(2), numbersIn(3)]).toEqual([[], []]));
    // The period still lasts, so nothing is to be brought back and no row may wait for a door.
    await job.bringBack();
    expect(await database.models.ControllerAction.table.count()).toBe(0);

    site.controller(3).offline("mute");
    await waitUntil(() => expect(door(4683).status).not.toBe("ONLINE"));
    await EmployeesLockMode.deletePeriod({ id, deleteDescription: "back early" });
    await job.bringBack();
    await waitUntil(() => expect(numbersIn(2)).toEqual(["A00000"]));
    const state = async () => (await EmployeesLockMode.table.findById(id))?.state;
    // The clock stands still a minute and a second ahead for this one call. The period stays in
    // state 1 all the same, because one of the doors is away and hasn't got its card back.
    const later = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 61_000);
    await job.bringBack();
    later.mockRestore();
    expect(await state()).toBe(1);
    site.controller(3).online();
    await waitUntil(() => expect(numbersIn(3)).toEqual(["A00000"]));
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    // The argument is worked out after the single answer is set, so its own Date.now() takes that
    // answer: the clock then stands at now + 130,000. With both doors served, the period goes to
    // state 2.
    vi.spyOn(Date, "now")
      .mockReturnValueOnce(now)
      .mockReturnValue(Date.now() + 130_000);
    await job.bringBack();
    vi.restoreAllMocks();
    expect(await state()).toBe(2);
  });

  test("a card whose time is over is cleared in the end, unless it has been prolonged since that was found", async () => {
    await drive({});
    const list = await cards(2);
    await change(4682, ...list);
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(2));
    await waitUntil(() => expect(door(4682).resources.scheduleSmart.isReady()).toBe(false));
    await database.models.Identifier.table.update({ validTo: Date.now() - 1 }, {});
    const job = new RewriteIdentifierClass(database.models, requests);
    job.stop();
    const { findEnded } = database.models.ControllerMemory;
    const [kept, ended] = list;
    // The cards are found first, and then one of them is prolonged. The job thus holds a list that
    // is out of date, and has to notice it before that card is cleared.
    vi.spyOn(database.models.ControllerMemory, "findEnded").mockImplementation(async (...args) => {
      const found = await findEnded.apply(database.models.ControllerMemory, args);
      await database.models.Identifier.table.update({ validTo: null }, { id: kept?.props.id ?? 0 });
      return found;
    });
    // The first attempts to clear the cell fail, so the ended card goes only if it is tried again.
    site.fault("refused", { times: 6 });
    await job.takeOut();
    vi.restoreAllMocks();
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(1));
    expect(numbersIn(2)).toEqual(numbersOf(...(kept ? [kept] : [])));
    expect(numbersIn(2)).not.toEqual(numbersOf(...(ended ? [ended] : [])));
  });

  test("a card that is refused ends the write of all, and they all come one by one", async () => {
    await drive({});
    await waitUntil(() => expect(door(4682).resources.scheduleSmart.isReady()).toBe(false));
    zone = await cards(20);
    site.fault("refused", { times: 7 });
    push(4682);
    // The first two rows are compared alone, since the single writes that follow may add rows of
    // their own. The twenty cards arrive without another push.
    await waitUntil(async () => expect((await history()).slice(0, 2)).toEqual(["START ann", "ERROR ann"]));
    await waitUntil(() => expect(numbersIn(2).sort()).toEqual(numbersOf(...zone)));
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
  });

  test.each(["good", "noisy"])(
    "on a %s line nobody who may pass before and after a write of all cards is locked out by it",
    async (line) => {
      await drive({ twoBanks: true });
      const all = await cards(300);
      // 30 cards leave, 240 stay and 30 come, so the door has 270 before and after the write.
      const [leaving, staying, coming] = [all.slice(0, 30), all.slice(30, 270), all.slice(270)];
      zone = [...leaving, ...staying];
      push(4682);
      await waitUntil(() => expect(numbersIn(2)).toHaveLength(270));
      await waitUntil(() => expect(door(4682).fullWrite).toBeUndefined());
      // Of some our tables know nothing, of others something wrong, and some cards are nobody's.
      const { ControllerMemory } = database.models;
      const idsOf = (list: Card[]) => list.map(({ props }) => props.id);
      // Cards 20 to 59 lose their rows: ten that leave and thirty that stay. The ten from 60 to 69
      // all claim bytes 0 to 7 afterwards, a cell that at most one of them can have.
      await ControllerMemory.table.delete({ identifierId: idsOf(all.slice(20, 60)) });
      await ControllerMemory.table.update(
        { memoryFrom: 0, memoryTo: 7 },
        { identifierId: idsOf(all.slice(60, 70)) },
      );
      for (let card = 0; card < 9; card++) site.controller(2).put(`B0000${card}`);

      // The faults have no end, so repeated requests can meet them as well, and the write has to
      // get through without ever putting a staying card at risk.
      if (line === "noisy")
        for (const kind of ["silent", "broken", "split"] as const)
          site.fault(kind, { every: 50, times: Number.POSITIVE_INFINITY });
      zone = [...coming, ...staying];
      const missing = new Set<string>();
      push(4682);
      // Without this wait the loop below might find no write yet and end before it has looked at
      // anything.
      await waitUntil(() => expect(door(4682).fullWrite).toBeDefined());
      while (door(4682).fullWrite) {
        for (const bank of [0, 1]) {
          // Looks at one bank at a time, so that a card missing from just one of them is noticed
          // too. The set keeps a number even if the card is back at the next look.
          const present = new Set(
            site
              .controller(2)
              .cards(bank)
              .map(({ number }) => number),
          );
          for (const number of numbersOf(...staying)) if (!present.has(number)) missing.add(number);
        }
        // The converter and the site run in this same process. Without giving way here the loop
        // would keep them from working, and the write would never end.
        await nextRound();
      }
      expect([...missing]).toEqual([]);
      expect(numbersIn(2).sort()).toEqual(numbersOf(...zone).sort());
      expect(site.controller(2).cards(1)).toEqual(site.controller(2).cards(0));
      expect((await ControllerMemory.findOccupied(door(4682).props.id)).data).toHaveLength(270);
    },
  );

  test.each([
    ["changed places", async () => {}],
    ["changed places before the server died", restart],
    ["changed places while the database is away", loseRequests],
  ])(
    "controllers that have %s have their own cards in the end, whatever went to the other one",
    async (_, next) => {
      await drive({}, {});
      const all = await cards(10);
      const [taken, given] = [all[5], all[9]];
      if (!taken || !given) throw new Error("No cards");
      // The first door begins with cards 0 to 4 and the second with 5 to 8. Card 9 then goes to
      // the first and card 5 leaves the second.
      const zones = new Map([
        [4682, all.slice(0, 5)],
        [4683, all.slice(5, 9)],
      ]);
      const isWritten = async () => {
        const { ControllerAction, RequestedCardWrite } = database.models;
        for (const { table } of [ControllerAction, RequestedCardWrite]) expect(await table.count()).toBe(0);
      };
      for (const [serial, own] of zones) await change(serial, ...own);
      await waitUntil(isWritten);

      // Found by serial, since the addresses are about to change places. From then on an address
      // would name the other door.
      const [one, other] = [site.controller(4682), site.controller(4683)];
      [one.address, other.address] = [other.address, one.address];
      // Both changes come right after the swap, when the converter may still take each door for
      // the other. They can therefore reach the wrong one, which the lists of the zones have to
      // put right.
      await change(4682, given);
      await change(4683, removalOf(taken.props.id));
      await waitUntil(isWritten);
      zones.set(4682, [...all.slice(0, 5), given]);
      zones.set(4683, all.slice(6, 9));
      await next();
      // Whoever asks does so by the id of a controller, so the list belongs to the device with
      // that serial and not to the address at which it is found.
      requests.repeatPushes(async (id) => {
        const [, own] = [...zones].find(([serial]) => door(serial).props.id === id) ?? [];
        return ok("OK", own ?? []);
      });
      const { now } = Date;
      vi.spyOn(Date, "now").mockImplementation(() => now() + 5000);
      await waitUntil(() => {
        // numbersIn is given a serial here and not an address, for the same reason as above.
        for (const [serial, own] of zones) expect(numbersIn(serial).sort()).toEqual(numbersOf(...own));
      });
      await waitUntil(isWritten);
    },
  );

  test("a cell that the converter answers with an error keeps nobody else out", async () => {
    await drive({});
    site.controller(2).wornCells.add(3);
    zone = await cards(10);
    const [worn] = zone.splice(3, 1);
    const all = [...zone, worn].flatMap((card) => card ?? []);
    await change(4682, ...all.toReversed());
    // Ten cards and one cell that refuses: nine get in as single changes, and nine again by the
    // write of all, which ends with an error. The door stays on line meanwhile.
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(9));
    zone = all;
    push(4682);
    await waitUntil(async () => expect(await history()).toContain("ERROR ann"));
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(9));
    expect(door(4682).status).toBe("ONLINE");
  });

  test("a database that is away for a while keeps no card out of a door that gets all of them", async () => {
    await drive({});
    zone = await cards(250);
    push(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(20));
    const away = vi
      .spyOn(database.models.connection.sequelize, "query")
      .mockRejectedValue(new ConnectionError(new Error("Nobody is there")));
    // For this second each query of the models is refused, so the test asks no table either. The
    // door is compared again only after the real method is back.
    await delay(1000);
    away.mockRestore();
    await waitUntil(() => expect(numbersIn(2)).toEqual(numbersOf(...zone)));
    await waitUntil(async () => expect(await database.models.RequestedCardWrite.table.count()).toBe(0));
  });

  test("cards whose cells can't be cleared before all are written go after that, unless they are given back", async () => {
    await drive({});
    const [back, gone, ...others] = await cards(150);
    if (!back || !gone) throw new Error("No cards");
    await change(4682, back, gone);
    await waitUntil(() => expect(numbersIn(2)).toHaveLength(2));
    await waitUntil(() => expect(door(4682).resources.scheduleSmart.isReady()).toBe(false));
    // Neither of the two cards belongs to the zone any more, so the write of all has to take out
    // both. One is given back while it runs, and that later change has to hold.
    zone = others;
    // Both cells at once, and then each of them.
    site.fault("refused", { times: 18 });
    push(4682);
    await waitUntil(() => expect(numbersIn(2).length).toBeGreaterThan(20));
    await change(4682, back);
    await waitUntil(async () => expect(await history()).toContain("ERROR ann"));
    await waitUntil(async () => expect(await database.models.ControllerAction.table.count()).toBe(0));
    expect(numbersIn(2).sort()).toEqual(numbersOf(back, ...others));
  });

  test("what waits with damaged texts is worked out anew", async () => {
    await drive({});
    const [card] = await cards(1);
    const { ControllerAction, Identifier } = database.models;
    // The first text is no valid JSON, so the row can't say what the card is allowed. It still has
    // the ids of the card and of the door.
    const damaged = { accessType: "{", statusFlags: "{}", identifierId: card?.props.id ?? 0 };
    await ControllerAction.table.insert({ ...damaged, controllerId: door(4682).props.id });
    await restart();
    const told = vi.fn();
    Identifier.events.on("IDENTIFIER_UPDATE", (_, { data }) => told(data));
    requests.repeatPushes(async () => ok("OK", zone));
    await waitUntil(async () => expect(await ControllerAction.table.count()).toBe(0));
    // The damaged row isn't written but dropped, and the id of its card is announced once, so that
    // its rules can be worked out from the card itself.
    await waitUntil(() => expect(told).toHaveBeenCalledExactlyOnceWith({ identifierId: card?.props.id }));
    // The model outlives this test, so the listener would otherwise go on hearing of its events.
    Identifier.events.removeAllListeners("IDENTIFIER_UPDATE");
  });
});
