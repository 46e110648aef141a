/*
 * Serves the API around a mocked device manager and checks the steps that surround a route: login,
 * origin of the request, size and parsing of the body, the fire lock, error replies, and what
 * reaches the log and the journal. Failures are let in through getMode, which a test changes for
 * one call only, or through spies that are put back before the test ends. The journal is emptied
 * before each test, so a test can compare it as a whole.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import type { VantelDeviceMangager } from "../src/core/deviceManager.ts";
import { models } from "../src/models/index.ts";
import { ok } from "../src/utils/response.ts";
import { serveApi } from "./support/api.ts";
import { setUp } from "./support/setUp.ts";

/* What happens to a request before and after its route. */

const MEGABYTE = 1024 * 1024;

// The limits are read when the modules load.
vi.hoisted(() => Object.assign(process.env, { JSON_BODY_LIMIT_MB: "1" }));

const door = "/converter/1/controller/2/door";
const getMode = vi.fn(() => "NORMAL");
const DeviceManager = {
  getMode,
  // Asks getMode too, so one mocked answer or throw reaches a caller of either method.
  getFireState: () => ({ mode: getMode() }),
  setMode: () => ok("The mode is set"),
  storeEvacuations: async () => {},
} as unknown as VantelDeviceMangager;
let api: Awaited<ReturnType<typeof serveApi>>;

setUp(async () => {
  api = await serveApi({ DeviceManager });
  return api.close;
});
// Emptied in place: a new array would not be the one that the served API writes to.
beforeEach(() => {
  api.journal.length = 0;
});

/**
 * Meant for toMatchObject, so a reply may hold more keys than these.
 */
const refused = (status: number, messageCode: string) => ({ status, body: { code: status, messageCode } });

describe("without a login", () => {
  test.each(["/version", "/version/", "/langs"])("%s answers, and leaves no session behind", async (path) => {
    const { status, headers } = await api.browser().get(path);
    expect(status).toBe(200);
    expect(headers.getSetCookie()).toEqual([]);
  });

  // Near misses of the open paths are here too: another case, a longer word, one segment too many.
  // An open path has to match as a whole, not by its beginning.
  test.each([
    "/user",
    "/user/login",
    "/login/a/b",
    "/Version",
    "/versions",
    "/langs/en/x",
    "/status",
    "/uploads/a.png",
    "/no/such/path",
  ])("%s is refused", async (path) => {
    expect(await api.browser().get(path)).toMatchObject(refused(401, "UNAUTH_USER"));
  });

  test("a browser may ask from every page what it may send", async () => {
    const { status, headers } = await api.browser().send("OPTIONS", "/user");
    expect([status, headers.get("access-control-allow-origin")]).toEqual([204, "*"]);
  });

  test("a route that isn't there is told by its path", async () => {
    const { status, body } = await api.browser().send("POST", "/register", {});
    expect(status).toBe(404);
    // Unlike toMatchObject, toEqual allows no further keys in the reply.
    expect(body).toEqual({
      status: "ERORR",
      code: 404,
      time: expect.any(Number),
      message: "Route doesn't found.  /register",
      meassgeCode: "SYSTEM_ROUTE_NOT_FOUND",
      method: "POST",
    });
  });
});

test("a login opens a session that no script and no other site gets", async () => {
  const { headers } = await api.browser().logIn("root", "root password");
  expect(headers.getSetCookie()).toEqual([
    expect.stringMatching(/^tessaro-session=[^;]+; Path=\/; HttpOnly; SameSite=Lax$/),
  ]);
});

describe("a body", () => {
  // 200,000 characters lie between the two limits: above the 102,400 bytes allowed before the
  // login, below the 1,048,576 allowed after it.
  const body = { text: "x".repeat(200_000) };

  test("of more than 100 kB is read only after the login", async () => {
    expect(await api.browser().send("POST", "/login", body)).toMatchObject({
      status: 413,
      body: { messageCode: "REQUEST_BODY_ERROR", data: { type: "entity.too.large", limit: 102_400 } },
    });
    // Only the size is judged here; the route may still refuse the content.
    expect(await api.root.send("PUT", "/change-language", body)).not.toMatchObject({ status: 413 });
    const long = { text: "x".repeat(MEGABYTE) };
    expect(await api.root.send("PUT", "/change-language", long)).toMatchObject(
      refused(413, "REQUEST_BODY_ERROR"),
    );
  });

  test("that is no JSON is refused, and its password stays out of the log", async () => {
    const printed = vi.spyOn(console, "log").mockImplementation(() => {});
    const reply = await api.browser().send("POST", "/login", "root secret");
    // The calls are read before mockRestore, which clears them.
    const log = printed.mock.calls.join("\n");
    printed.mockRestore();
    expect(reply).toMatchObject(refused(400, "REQUEST_BODY_ERROR"));
    expect(log).toContain("entity.parse.failed");
    expect(log).not.toContain("secret");
  });
});

test("the log tells no address with what follows its path", async () => {
  const printed = vi.spyOn(console, "log").mockImplementation(() => {});
  for (const path of ["/login.html", "/login", "/register"])
    for (const method of ["GET", "POST"] as const)
      await api
        .browser()
        .send(method, `${path}?login=root&password=secret`, method === "POST" ? {} : undefined);
  const log = printed.mock.calls.join("\n");
  printed.mockRestore();
  // Shows that requests were logged at all; on an empty log the next check would pass for nothing.
  expect(log).toContain("/register");
  expect(log).not.toContain("secret");
});

// Each row gives the expected status and the headers. Where sec-fetch-site is present it decides
// over origin: same-origin passes with a foreign origin, same-site fails with the right one. With
// neither header a request passes. The word "itself" is replaced in the test, since the API's
// address is known only once it is served.
test.each([
  [200, {}],
  [200, { origin: "itself" }],
  [200, { "sec-fetch-site": "same-origin", origin: "http://behind.a.proxy" }],
  [403, { origin: "http://127.0.0.1:1" }],
  [403, { origin: "null" }],
  [403, { "sec-fetch-site": "same-site", origin: "itself" }],
  [403, { "sec-fetch-site": "cross-site" }],
])("answers %i with the headers %j, whatever is asked, unless it is a login link", async (status, given) => {
  const headers: Record<string, string> = { ...given };
  if (headers.origin === "itself") headers.origin = api.origin;
  expect(await api.root.send("POST", "/mode", { mode: "FIRE" }, headers)).toMatchObject({ status });
  expect(await api.root.send("GET", "/mode", undefined, headers)).toMatchObject({ status });
  const login = { login: "root", password: "root password" };
  expect(await api.browser().send("POST", "/login", login, headers)).toMatchObject({ status });
  // The status is 404 in the refused rows too, so the header check doesn't stop a login link.
  expect(await api.browser().send("GET", "/login/link", undefined, headers)).toMatchObject({ status: 404 });
});

test("without the database a login fails, and uses up no attempt", async () => {
  const read = vi.spyOn(models.User.table, "find").mockRejectedValue(new Error("connect ECONNREFUSED"));
  // If failures of the database counted as wrong passwords, 25 of them could lock out the login
  // that follows.
  for (let attempt = 0; attempt < 25; attempt++)
    expect(await api.browser().logIn("root", "root password")).toMatchObject(refused(500, "LOGIN_ERROR"));
  read.mockRestore();
  expect(await api.browser().logIn("root", "root password")).toMatchObject({ status: 200 });
});

test("the journal names the client that a proxy on this machine serves", async () => {
  // The last address counts, which the nearest proxy adds; what stands before it may be the
  // client's own invention.
  const headers = { "x-forwarded-for": "6.6.6.6, 10.0.0.9" };
  await api.browser().send("POST", "/login", { login: "nobody", password: "x" }, headers);
  expect(api.journal).toMatchObject([{ messageKey: "LOGIN_ERROR_NOT_FOUND_INCORRECT", ip: "10.0.0.9" }]);
});

test("in a fire no door is commanded, and the journal tells who tried", async () => {
  getMode.mockReturnValueOnce("FIRE");
  // The body is no JSON, yet the answer is 423 and not 400: the lock acts before the body is
  // parsed.
  const { status, body } = await api.root.send("POST", `${door}/`, "no JSON, and never read");
  expect(status).toBe(423);
  expect(body).toMatchObject({ messageCode: "FIRE_MODE_CONTROL_LOCKED", data: { fireLock: true } });
  expect(api.journal).toMatchObject([
    {
      module: "APP",
      subModule: "FIRE_MODE_LOCK",
      user: "root",
      facility: "WARN",
      message: `Fire mode is active: equipment control from the application is locked. REQUEST: [POST ${door}/]`,
    },
  ]);
});

describe("a failure", () => {
  // Database errors can carry their statement and parameters as fields like these. Being
  // enumerable, they would show up in a reply that is turned into JSON as it is.
  const failure = Object.assign(new Error("the text"), { sql: "UPDATE", parameters: ["$2a$06$hash"] });
  const circular: Record<string, unknown> = {};
  circular.self = circular;

  test.each([
    [
      "of the system",
      Object.assign(failure, { code: "ENOENT" }),
      500,
      { code: 500, messageCode: "UNEXPTED_ERROR", data: {} },
    ],
    [
      "within a reply",
      { code: 409, data: { results: [{ data: failure }] } },
      409,
      { code: 409, data: { results: [{ data: {} }] } },
    ],
    ["of the reply itself", { code: 200, data: circular }, 500, undefined],
  ])("%s stays inside", async (_name, passed, status, body) => {
    const printed = vi.spyOn(console, "log").mockImplementation(() => {});
    vi.spyOn(console, "error").mockImplementation(() => {});
    getMode.mockImplementationOnce(() => {
      throw passed;
    });
    const reply = await api.root.send("POST", door);
    const log = printed.mock.calls.join("\n");
    vi.restoreAllMocks();
    expect(reply.status).toBe(status);
    if (body) expect(reply.body).toMatchObject(body);
    // The empty data in the rows above matches any object, so this line is what proves that
    // statement, parameters and stack are gone.
    expect(JSON.stringify(reply.body)).not.toMatch(/hash|UPDATE|\.ts/);
    expect(log).not.toContain("hash");
    // The stack names this test file because the error is made here. The log keeps the trace that
    // the reply leaves out.
    if (body) expect(log).toMatch(/Error: the text\n +at .*pipeline\.test\.ts/);
  });
});

test("a code that is no HTTP status gives 500", async () => {
  getMode.mockImplementationOnce(() => {
    // A code thrown by a device can lie outside the range of HTTP. The message still gets through.
    throw { code: 1000, message: "device" };
  });
  expect(await api.root.send("POST", door)).toMatchObject({ status: 500, body: { message: "device" } });
});

test("the status page needs nothing from other hosts", async () => {
  const { status, body } = await api.root.get("/status");
  expect(status).toBe(200);
  expect(body).toContain("Uptime");
  // Each src or href has to begin with a slash and a word character, so /a.css passes and
  // //host/a.css doesn't.
  expect(body).not.toMatch(/https?:|(src|href)="(?!\/\w)/);
});

test("a path that the role doesn't name is forbidden, also when there is no such route", async () => {
  // The role is checked before the route is looked up, hence 403 and not 404.
  expect(await api.root.get("/no/such/path")).toMatchObject(refused(403, "FORBIDDEN"));
});
