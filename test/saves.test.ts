/*
 * Saves through the API on each database dialect and checks three promises: all or nothing, no
 * overwriting of newer data, and a fair idea of what counts as newer. For the first, a hook before
 * each query makes one chosen write fail, and `save` moves that point forward until the request
 * succeeds. For the others, a record is read, changed from another side and then saved with the
 * `updatedAt` of the first reading. The tests of a dialect share one API, and `failing` is the
 * switch between `save` and the hook.
 */
import type { QueryOptions } from "sequelize";
import { describe, expect, test } from "vitest";
import { models } from "../src/models/index.ts";
import { serveApi } from "./support/api.ts";
import { dialects } from "./support/database.ts";
import { noHours } from "./support/hours.ts";
import { dataOf } from "./support/results.ts";
import { setUp } from "./support/setUp.ts";
import { insertSite } from "./support/site.ts";

/* What operators save: as a whole, with the notice for the doors, and never over what they haven't seen. */

const HOUR = 3_600_000;
const OUTDATED = "RECORD_UPDATE_ERROR_OUTDATED";
const ever = { accessType: "allow", workZone: "yes", access: "ever" };
const person = { shortName: "", personalRate: "", sex: "", isGuest: false, personalSettings: ever };
const lock = { status: true, isIncludeReport: 0, dateFrom: 0, dateTo: HOUR };
const week = { timeZones: [{ number: 1, days: 127, from: 0, to: HOUR, active: true }] };

/** What decides who may pass, and the notice. */
const tables = [
  ...(["Controller", "Department", "DepartmentsHasEmployee", "Employee", "EmployeesLockMode"] as const),
  ...(["Entity", "Identifier", "Parameter", "PassPoint", "Period", "Schedule"] as const),
  "WaitingAccessChange",
] as const;

describe.each(dialects)("%s", (dialect) => {
  let api: Awaited<ReturnType<typeof serveApi>>;
  // How many writes still pass before one fails. Infinity stays Infinity when counted down, so
  // nothing fails outside `save`.
  let failing = Number.POSITIVE_INFINITY;

  setUp(async () => {
    api = await serveApi({}, dialect);
    await insertSite(models);
    const histories: unknown[] = [models.EmployeeLog.table.model, models.IdentifierLog.table.model];
    models.connection.sequelize.addHook("beforeQuery", ({ type = "", instance }: QueryOptions) => {
      // Histories are written when all is done.
      if (!/INSERT|UPDATE|DELETE/.test(type) || histories.includes(instance?.constructor)) return;
      // With 2, two writes pass and the third throws. The count then goes below 0, so later writes
      // pass again, even those of the same request.
      if (failing-- === 0) throw new Error("The power is gone");
    });
    return api.close;
  });

  const read = async <Data>(path: string) => (await api.send<Data>("GET", path)).data;
  // Raw rows in the order of their ids, so that two readings are equal exactly when their contents
  // are.
  const stored = () =>
    Promise.all(tables.map((name) => models[name].table.model.findAll({ raw: true, order: ["id"] })));
  // The highest id belongs to the record that was just created, as the saves run one after
  // another; 0 means an empty table.
  const newest = async (name: "Department" | "Employee" | "Entity" | "Identifier") =>
    (await models[name].table.findOne({}, [["id", "DESC"]]))?.id ?? 0;

  /** Has each of the statements fail that write, one after another, until the save gets through. */
  async function save(method: string, path: string, body: object = {}): Promise<void> {
    // One snapshot serves all tries, because each failed try has to leave the tables as they were.
    const before = await stored();
    for (let statement = 0; ; statement++) {
      failing = statement;
      const { messageCode } = await api.send(method, path, body);
      failing = Number.POSITIVE_INFINITY;
      if (messageCode.endsWith("_OK")) {
        // Success at 3 means that writes 0, 1 and 2 each failed once and there was no fourth. At
        // least two are asked for, since a save with its notice takes more than one.
        expect([path, statement]).toEqual([path, expect.toSatisfy((quantity) => quantity > 1)]);
        break;
      }
      expect([path, messageCode, await stored()]).toEqual([path, expect.any(String), before]);
      // A request that is refused for some other reason would otherwise be repeated forever.
      if (statement > 60) throw new Error(`${method} ${path} is answered with ${messageCode}`);
    }
    // The waiting changes are the last of `tables`, so `before.at(-1)` holds their rows from
    // before the save.
    expect(await models.WaitingAccessChange.table.count()).toBeGreaterThan(before.at(-1)?.length ?? 0);
  }

  // The order matters: each save builds on the records of those before it, and the deletions come
  // when nothing later needs the records.
  test("a save is stored with the notice for the doors, or not at all", async () => {
    const { id: reasonId } = await models.ReasonsLockMode.table.insert({
      fullTitel: "Leave",
      abbreviation: "L",
    });
    await save("POST", "/identifier", { number: "A1", active: true });
    const card = await newest("Identifier");
    await save("POST", "/department", { ...noHours, name: "Lab", personalSettings: ever });
    const department = await newest("Department");
    await save("POST", "/worker", {
      ...person,
      fullName: "Dora",
      selectedDepartments: [department],
      periodsLockMode: [{ ...lock, reasonId }],
      identifiers: { exist: [{ id: card }] },
    });
    const dora = await newest("Employee");
    expect(await models.EmployeesLockMode.table.count({ employeeId: dora })).toBe(1);
    const zone = { info: { name: "Lab", rate: "", parentId: 0, isPeriodInheritance: false }, ...week };
    await save("POST", "/object", { ...zone, controllers: [{ id: 1 }] });
    const lab = await newest("Entity");
    // Access to a single zone, used for the person and then for the department, so rules by zone
    // are written as well as general ones.
    const single = [{ id: lab, workZone: "no", access: "ever" }];
    const inLab = { accessType: "entity", objectsSettings: single };
    await save("PUT", `/worker/${dora}`, {
      ...person,
      fullName: "Dora",
      personalSettings: inLab,
      selectedDepartments: [1],
      identifiers: { exist: [{ id: 1 }] },
    });
    const staff = { forAssigneeEmp: [1, dora], personalSettings: inLab };
    await save("PUT", `/department/${department}`, {
      ...noHours,
      name: "Labs",
      dayStartTime: HOUR,
      ...staff,
    });
    await save("PUT", `/object/${lab}`, {
      ...zone,
      controllers: [],
      timeZones: [{ number: 1, to: 2 * HOUR }],
    });
    await save("PUT", `/identifier/${card}`, { active: true, employeeId: dora });
    await save("PUT", `/identifier/${card}/active`, { active: "DISABLED" });
    await save("DELETE", `/department/${department}`);
    await save("DELETE", `/worker/${dora}`);
    await save("DELETE", `/identifier/${card}`);

    await save("POST", "/identifier/guest", { number: "A2" });
    const lent = {
      identifier: await newest("Identifier"),
      validFrom: 1,
      validTo: HOUR,
      isActiveInTheZone: 1,
    };
    await save("POST", "/guest", { ...lent, argument: "add-guest", fullName: "Carl", idDepartment: 1 });
    await save("DELETE", `/identifier/guest/${lent.identifier}`);
  });

  test("a save that was begun before somebody else's is refused, and of two at once one is", async () => {
    const zone = { info: { name: "Yard", rate: "", parentId: 0 }, controllers: [] };
    await api.send("POST", "/user", { login: "anna", password: "secret", role: "administrator" });
    // The path to save to, the path to read from and the body. They are kept apart because a zone
    // is read from its params.
    for (const [path, source, body] of [
      ["/worker/1", "/worker/1", { ...person, fullName: "Anna Berg" }],
      ["/identifier/1", "/identifier/1", { active: true, employeeId: 1 }],
      ["/department/1", "/department/1", { name: "Office", personalSettings: ever }],
      ["/object/2", "/object/2/params", zone],
      ["/user/2", "/user/2", { email: "anna@example.com", role: "security" }],
      ["/reason-lock-employee/1", "/reason-lock-employee/1", { ...lock, reasonId: 1 }],
    ] as const) {
      const { updatedAt } = await read<{ updatedAt: string }>(source);
      // Both carry the same `updatedAt`. The set of their keys must hold one refusal and one
      // success, whichever of them came first.
      const saves = [0, 1].map(() => api.send("PUT", path, { ...body, updatedAt }));
      const keys = (await Promise.all(saves)).map(({ messageCode }) => messageCode);
      expect(new Set(keys)).toEqual(new Set([OUTDATED, expect.stringMatching(/_UPDATE_OK$/)]));
      // The stamp is now older than the save that won, hence 409. Without a stamp nothing is
      // compared, and the same body goes through.
      expect(await api.send("PUT", path, { ...body, updatedAt })).toMatchObject({ status: 409 });
      expect(await api.send("PUT", path, body)).toMatchObject({ status: 200 });
    }
  });

  test("what belongs to a record counts, and what its editor has changed itself doesn't", async () => {
    const card = dataOf(
      await models.Identifier.createIdentifier({ number: "B1", employeeId: 1, active: 1 }),
    ).id;
    // Read while the new card still belongs to the person, so both the stamp and the list of cards
    // date from before the changes below.
    const { updatedAt, identifiers } = await read<{ updatedAt: string; identifiers: { id: number }[] }>(
      "/worker/1",
    );
    const held = identifiers.map(({ id }) => id);
    // `held` tells which cards the editor knows the person to have, while `exist` is what the
    // person should have afterwards.
    const edit = (cards: number[]) =>
      api.send("PUT", "/worker/1", {
        ...person,
        fullName: "Anna Berg",
        updatedAt,
        identifiers: { exist: held.map((id) => ({ id })), held: cards },
      });
    await api.send("DELETE", "/employee/avatar/delete/1");
    await api.send("DELETE", `/identifier/${card}`);
    // The editor still counts on the deleted card, so the save is refused, and the card must not
    // return to its holder.
    expect(await edit(held)).toMatchObject({ messageCode: OUTDATED });
    expect(await models.Identifier.table.findById(card)).toMatchObject({ employeeId: null });
    const [kept = 0] = held;
    const { updatedAt: openedCard } = await read<{ updatedAt: string }>(`/identifier/${kept}`);
    // The stamp is the same, but `held` now leaves out the deleted card. That it passes shows that
    // removing the picture didn't make the stamp outdated.
    expect(await edit(held.filter((id) => id !== card))).toMatchObject({ messageCode: "EMPLOYEE_UPDATE_OK" });
    const terms = { active: true, employeeId: 1, updatedAt: openedCard };
    // The card was opened before the person was saved with it, and that save mustn't make the card
    // outdated.
    expect(await api.send("PUT", `/identifier/${kept}`, terms)).toMatchObject({ status: 200 });

    await models.Controller.connectObject(1, 1);
    const { updatedAt: opened } = await read<{ updatedAt: string }>("/object/1/params");
    // Taking the door away counts as a change of the zone, so the older form, which still lists
    // door 1, can't bring it back.
    await api.send("DELETE", "/object/controller/1");
    const older = {
      info: { name: "Office", rate: "", parentId: 2 },
      controllers: [{ id: 1 }],
      updatedAt: opened,
    };
    expect(await api.send("PUT", "/object/1", older)).toMatchObject({ messageCode: OUTDATED });
  });
});
