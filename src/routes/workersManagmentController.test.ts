/*
 * Checks the access rule routes over HTTP, with the real handler working on stored records and a
 * mock in place of the doors. All tests share one server, one set of people and one handler, and
 * they run in order: the first needs a handler that has built nothing yet, and the reading tests
 * after it use the map that its last build leaves. Tests of synchronisation look at both the
 * stored requests and the calls of the mock.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { insertSite } from "../../test/support/site.ts";
import type { MakeCardList } from "../core/controllerClass.ts";
import type { Core } from "../core/registry.ts";
import { WorkersMangementHandlerClass } from "../core/workersManagment.ts";
import { models } from "../models/index.ts";
import { failure, ok } from "../utils/response.ts";
import type { AccessRulesPage } from "./workersManagmentController.ts";

const push = vi.fn((..._request: unknown[]) => ok("Asked for"));
let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  // The server gets this object while it is still empty, and the handler is put into it further
  // down. It has to be filled in place: another object would never reach the routes.
  const core: Core = {};
  api = await serveApi(core);
  await insertSite(models);
  // With the one person of the site, these guests make 31 people, so the default page of 10
  // doesn't hold them all.
  await models.Employee.table.insertAll(
    Array.from({ length: 30 }, () => ({ fullName: "Guest", accessTypeSource: "allow", state: 1 })),
  );
  const doors = { invokePushIdentifiersToControllers: push, repeatPushes: () => {} };
  const access = new WorkersMangementHandlerClass(models, doors as never);
  core.WorkersMangement = access;
  // Vitest runs a function that `beforeAll` returns after the last test of the file.
  return async () => {
    access.stop();
    await api.close();
  };
});

const page = async (query = "") => {
  const { data } = await api.send<AccessRulesPage>("GET", `/workersManagment/workers/rules${query}`);
  return data;
};

test("nobody is listed before the rules are built, and the failure of a build is told", async () => {
  expect(await page()).toEqual({ accessRules: [], entities: {}, recordsFiltered: 0, recordsTotal: 0 });
  expect(await api.send("GET", "/workersManagment/entities/rules")).toMatchObject({ status: 200, data: [] });
  // Only the next read fails, so the second build below reads the real records.
  vi.spyOn(models.Employee, "pullAllFullInfo").mockResolvedValueOnce(failure("ERROR", "disk full"));
  const failed = await api.send("GET", "/workersManagment/workers/build");
  expect(failed).toMatchObject({ status: 500, messageCode: "ACCESS_RULES_BUILD_ERROR", data: {} });
  expect(failed.message).toContain("MESSAGE: [disk full]");
  const built = await api.send("GET", "/workersManagment/workers/build");
  expect(built).toMatchObject({ status: 200, messageCode: "ACCESS_RULES_BUILD_OK", data: { status: "OK" } });
});

test("the rules come by people, a page at a time, and by zones with their cards", async () => {
  // Rows come with the highest id first. Starting at 30 skips all the guests and leaves one row,
  // while the total still counts 31.
  const last = await page("?start=30&length=10");
  const ever = { accessTypeSource: "ever", activePeriodMask: null, departmentId: 1 };
  expect(last).toMatchObject({
    accessRules: [
      {
        props: { fullName: "Anna Berg" },
        accessRules: [
          { id: 1, ...ever },
          { id: 2, ...ever },
        ],
      },
    ],
    entities: { 1: { name: "Office", controllers: [{ id: 1 }] }, 2: { name: "Yard" } },
    recordsTotal: 31,
  });
  // The whole answer is searched as text, so a PIN field would be found at whatever depth it sits.
  expect(JSON.stringify(last)).not.toContain("pinCode");
  const { data } = await api.send("GET", "/workersManagment/entities/rules");
  const card = {
    props: { id: 1, number: { string: "000000C2448A" }, accessDenied: false },
    accessRules: ever,
  };
  // One person may enter both zones, so the same card is listed under each of them.
  expect(data).toMatchObject([
    { id: 1, identifiers: [card] },
    { id: 2, identifiers: [card] },
  ]);
});

// The row at offset n has the id 31 - n: offset 10 begins with 21, and ten rows end with 12. A
// start of 1 gives the same page as none at all. No length, no number, or a start past the end
// gives an empty page, whose first and last ids are undefined.
test.each([
  ["", 31, 22],
  ["?start=1&length=10", 31, 22],
  ["?start=10&length=10", 21, 12],
  ["?start=0&length=0", undefined, undefined],
  ["?start=x", undefined, undefined],
  ["?start=400", undefined, undefined],
])("the page %s goes from %s down to %s", async (query, first, last) => {
  const ids = (await page(query)).accessRules.map(({ props }) => props.id);
  expect([ids[0], ids.at(-1)]).toEqual([first, last]);
});

test("a page that starts before the first is refused", async () => {
  const refused = await api.send("GET", "/workersManagment/workers/rules?start=-3");
  expect(refused).toMatchObject({ status: 500, messageCode: "UNEXPTED_ERROR" });
});

// Without a choice all controllers are meant, here just 1. An empty or unreadable choice means
// none, not all. Of 1 and 2 only 1 is left, the one controller that a request without a choice
// reaches.
test.each([
  ["GET", undefined, [1]],
  ["PUT", { controller_id: "1" }, [1]],
  ["PUT", { "controller_id[]": [1, "2"] }, [1]],
  ["PUT", { controller_id: [] }, []],
  ["PUT", { controller_id: "x" }, []],
])("%s with %j has these controllers write all their cards", async (method, body, chosen) => {
  push.mockReset();
  // Rows of the case before would otherwise be counted among the chosen ones.
  await models.RequestedCardWrite.table.delete();
  const started = await api.send(method, "/workersManagment/workers/sync", body);
  expect(started).toMatchObject({ status: 200, messageCode: "ACCESS_RULES_FORCE_SYNC_OK", data: [] });
  // The server may end before the rules are worked out.
  const stored = await models.RequestedCardWrite.table.findAll();
  // The requests are already stored when the answer arrives, whereas the push may come later and
  // has to be waited for.
  expect(stored.map(({ controllerId }) => controllerId)).toEqual(chosen);
  await vi.waitFor(() => expect(push).toHaveBeenCalled());
  const [controllers, , origin] = push.mock.lastCall ?? [];
  expect((controllers as { id: number }[]).map(({ id }) => id)).toEqual(chosen);
  expect(origin).toEqual({ mode: "MANUAL", user: "root" });
});

test("a request for all cards that can't be stored is refused, and one that is stored waits for no rules", async () => {
  push.mockReset();
  const ask = () => api.send("PUT", "/workersManagment/workers/sync");
  const away = new Error("The database is away");
  // The first attempt fails at storing, so no controller may be asked for anything. The second one
  // stores normally.
  vi.spyOn(models.RequestedCardWrite.table, "insertAll").mockRejectedValueOnce(away);
  const refused = { status: 500, messageCode: "ACCESS_RULES_FORCE_SYNC_ERROR" };
  expect(await ask()).toMatchObject(refused);
  expect(push).not.toHaveBeenCalled();

  // From here on people can't be read at all until the mock is restored, and still the request
  // succeeds: the cards are worked out only when the function given to the push is called.
  const unread = vi.spyOn(models.Employee, "pullAllFullInfo").mockResolvedValue(failure("ERROR", "locked"));
  expect(await ask()).toMatchObject({ messageCode: "ACCESS_RULES_FORCE_SYNC_OK" });
  const [controllers, makeCardList] = push.mock.lastCall as [unknown, MakeCardList];
  expect(controllers).toEqual([{ id: 1 }]);
  // Emptied in place, so that only what the two tries below write is seen. Both fail, but the same
  // failure goes into the journal once.
  api.journal.length = 0;
  for (let tries = 0; tries < 2; tries++) expect(await makeCardList(1)).toMatchObject({ message: "locked" });
  expect(api.journal).toMatchObject([{ subModule: "BUILD", message: expect.stringContaining("locked") }]);
  unread.mockRestore();
  // The same function succeeds once the people can be read, so an earlier failure isn't kept.
  expect(await makeCardList(1)).toMatchObject({ status: "OK", data: [{ props: { id: 1 } }] });
});
