/*
 * For each dialect a server runs on a database that starts empty, and the tests use accounts over
 * HTTP as browsers do: logins, personal links, pictures, settings and the lockout. `root` is the
 * administrator's browser, which creates the other accounts through `addUser`, while
 * `server.browser()` gives one that isn't logged in. The `database` connection goes past the
 * server and serves to break a table. Where a result lies on the disk, the tests read the files
 * under `server.dataDir` directly.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { Connection } from "../src/models/database/connection.ts";
import { dialects, emptyDatabase } from "./support/database.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/**
 * The first four bytes of the PNG signature are enough here to be taken for a picture.
 */
const png = btoa("\x89PNG");

describe.each(dialects)("%s", (dialect) => {
  let server: TestServer;
  let database: Connection;
  let root: Browser;

  setUp(async () => {
    const { engine, drop } = await emptyDatabase(dialect);
    server = await TestServer.start({ engine });
    database = new Connection(engine);
    root = await server.asRoot();
    return async () => {
      // The server and the test's own connection both let go of the database before it is dropped.
      await server.remove();
      await database.close();
      await drop();
    };
  });

  /** Answers the new account's id. */
  async function addUser(login: string, role: string): Promise<number> {
    expect(await root.send("POST", "/user", { login, password: "secret", role })).toMatchObject({
      status: 200,
    });
    // The id comes from the list of users, narrowed by the login. The first hit counts, so a login
    // must not turn up in a row before its own.
    const query = `draw=1&start=0&length=10&search[value]=${login}&order[0][column]=0`;
    const { body } = await root.get(`/users?${query}`);
    return (body as { data: { id: number }[] }).data[0]?.id ?? 0;
  }

  test("a guard reaches what the role allows, and nothing once removed", async () => {
    const id = await addUser("guard", "security");
    const guard = server.browser();
    expect(await guard.get("/user")).toMatchObject({ status: 401, body: { messageCode: "UNAUTH_USER" } });
    // The login is typed in capitals here, and the account still goes by its own spelling,
    // "guard".
    expect(await guard.logIn("GUARD", "secret")).toMatchObject({
      status: 200,
      body: { messageCode: "LOGIN_OK" },
    });
    expect(await guard.get("/user")).toMatchObject({ body: { data: { user: "guard", role: "security" } } });
    expect(await guard.send("PUT", "/system-settings", {})).toMatchObject({
      status: 403,
      body: { messageCode: "FORBIDDEN" },
    });
    // Only the role matters here, so any answer but 403 will do.
    expect((await guard.get("/controllers/events")).status).not.toBe(403);

    expect(await root.send("DELETE", `/user/${id}`)).toMatchObject({ status: 200 });
    // The session from before the removal is refused as well, not only a new login.
    expect(await guard.get("/user")).toMatchObject({ status: 401 });
    expect(await server.browser().logIn("guard", "secret")).toMatchObject({
      status: 404,
      body: { messageCode: "LOGIN_ERROR_NOT_FOUND_INCORRECT" },
    });
  });

  test("a personal link logs in the browser that it was made in, and no other", async () => {
    const userId = await addUser("anna", "hrManager");
    const shared = await server.asRoot();
    const generate = () =>
      shared.send("POST", "/user/link/generation", { userId, redirectPage: "/employees.html" });
    const first = await generate();
    // The second link takes the place of the first, which is why the first one fails below even in
    // the right browser.
    const second = await generate();
    const addressOf = ({ body }: typeof first) =>
      `/login/${(body as { data: { urlLink: string } }).data.urlLink}`;
    expect(JSON.stringify(second.body)).not.toContain("cookie");
    // This ends the session of root, but the browser must still be recognised as the one that made
    // the link.
    await shared.get("/logout");
    expect(await shared.get("/user")).toMatchObject({ status: 401 });

    // Two pairs that must fail for different reasons: the newest link in a foreign browser, and
    // the outdated one in the browser that made it.
    for (const [browser, link] of [
      [server.browser(), second],
      [shared, first],
    ] as const)
      expect(await browser.get(addressOf(link))).toMatchObject({
        status: 404,
        body: { messageCode: "LOGIN_BY_LINK_ERROR_NOT_FOUND_INCORRECT" },
      });
    // The link is opened twice, first without a session and then with the one it gave. Both times
    // it leads to the page, so it isn't used up.
    for (const _ of ["logs in", "is logged in"]) {
      const login = await shared.get(addressOf(second));
      expect([login.status, login.headers.get("location")]).toEqual([302, "/employees.html"]);
      // Browsers forget it after 400 days.
      expect(login.headers.getSetCookie()).toContainEqual(
        expect.stringMatching(/^userLogin=\w{200}; Max-Age=34560000;.* HttpOnly; SameSite=Lax$/),
      );
    }
    expect(await shared.get("/user")).toMatchObject({ body: { data: { user: "anna", role: "hrManager" } } });
  });

  test("of one's pictures only the newest is kept, and none is a page", async () => {
    await addUser("ivan", "hrManager");
    const ivan = server.browser();
    await ivan.logIn("ivan", "secret");
    const change = async (type: string) => {
      // The declared type contradicts the bytes. A picture sent as `text/html` still gets the
      // ending `.png`, so what the sender declares doesn't decide under which type it is served.
      const avatar = { type, raw: `data:${type};base64,${png}` };
      // The role and the path of the picture are sent along in vain: the account keeps its role,
      // and the path is one that the server made up.
      const body = { fullName: "Ivan", avatar, role: "administrator", imgDist: "./config.json" };
      expect(await ivan.send("PUT", "/user/info", body)).toMatchObject({ status: 200 });
      const { data } = (await ivan.get("/user")).body as { data: { imgDist: string; role: string } };
      expect(data).toMatchObject({ fullName: "Ivan", role: "hrManager" });
      return data.imgDist;
    };
    const first = await change("text/html");
    expect(first).toMatch(/^\.\/uploads\/user-avatar\/[0-9a-f-]{36}\.png$/);
    const second = await change("image/jpeg");
    // Latin-1 turns each byte into one character, so the byte 0x89 can be compared as it is.
    expect(readFileSync(join(server.dataDir, second), "latin1")).toBe("\x89PNG");
    expect(existsSync(join(server.dataDir, first))).toBe(false);
    // The stored path starts with "./"; without the dot it is the address on the server.
    expect((await ivan.get(second.slice(1))).status).toBe(200);

    // It would stand in the administrator's list of accounts.
    const endless = await ivan.send("PUT", "/user/info", { fullName: "x".repeat(1_000_000) });
    expect(endless.body).toMatchObject({ messageCode: "SYSTEM_USER_UPDATE_ERROR_INVALID_DATA" });
  });

  test("a changed setting is in the journal, and everything is there after a restart", async () => {
    const userId = await addUser("berta", "hrManager");
    expect(await root.send("POST", "/user/link/generation", { userId })).toMatchObject({ status: 200 });
    const { body } = await root.get("/system-settings");
    const settings = (body as { data: Record<string, { value: unknown }> }).data;
    // Any boolean setting will do, as it can be flipped without knowing which values are valid.
    const [name] = Object.entries(settings).find(([, { value }]) => typeof value === "boolean") ?? [""];
    const value = !settings[name]?.value;
    expect(await root.send("PUT", "/system-settings", { [name]: value })).toMatchObject({ status: 200 });
    // What waits for the journal is written at the end.
    await server.stop();
    await server.start();
    // Sessions end with the server, while the setting, the link and the journal entry must
    // survive.
    expect(await root.get("/user")).toMatchObject({ status: 401 });
    root = await server.asRoot();
    const journal = "/syslog?draw=1&start=0&length=5&search[value]=SYSTEM_SETTINGS_UPDATE_OK";
    expect(await root.get(journal)).toMatchObject({
      body: {
        data: {
          recordsFiltered: 1,
          data: [{ user: "root", ip: expect.stringContaining("127.0.0.1"), facility: "INFO" }],
        },
      },
    });
    expect(await root.get("/system-settings")).toMatchObject({ body: { data: { [name]: { value } } } });
    expect(await root.get(`/links/${userId}`)).toMatchObject({ body: { data: { recordsTotal: 1 } } });
  });

  test("the snapshot of the system carries no session", async () => {
    const { body } = await root.get("/sysinfo");
    const dbInfo = { dbtype: dialect, cvtnum: 0, ctrOnline: 0, empnum: 0, converters: [] };
    expect(body).toMatchObject({ data: { dbInfo, osInfo: { platform: process.platform } } });
    const file = readFileSync(join(server.dataDir, "logs/sysinfo.json"), "utf8");
    // The file and the answer must agree, so the search for a session below covers both.
    expect(JSON.parse(file)).toEqual((body as { data: unknown }).data);
    expect(file).not.toContain("session=");
    // The maker's host is set nowhere here.
    expect(await root.get("/sysinfosend")).toMatchObject({ status: 500, body: { messageCode: "ERROR" } });
  });

  test("a failure of the database stays inside", async () => {
    // Without the table the server's query fails, and the text of that query must not reach the
    // browser.
    await database.sequelize.query('ALTER TABLE "utcTimeZones" RENAME TO "lost"');
    const { status, body } = await root.get("/utcTimeZones");
    expect(status).toBe(500);
    expect(body).toMatchObject({ messageCode: "TIME_ZONE_GET_ERROR", data: {} });
    expect(JSON.stringify(body)).not.toContain("SELECT");
  });

  test("behind a proxy 20 wrong passwords and links lock out the address that sent them, and no other", async () => {
    // The first address changes with the length of the password, while the last stays 10.0.0.9. If
    // the attempts add up all the same, they are counted by the last one, which the nearest proxy
    // adds, and not by what a sender can put in front.
    const login = (password: string, address = `10.0.0.${password.length}, 10.0.0.9`) => {
      const headers = { "x-forwarded-for": address };
      return server.browser().send("POST", "/login", { login: "root", password }, headers);
    };
    // Passwords of 0 to 18 characters make 19 wrong attempts. The guessed link below is the 20th,
    // and only then is the address locked out.
    const wrong = Array.from({ length: 19 }, (_, length) => login("x".repeat(length)));
    expect((await Promise.all(wrong)).map(({ status }) => status)).toEqual(Array(19).fill(404));
    // A login that succeeds uses up no attempt.
    for (let time = 0; time < 2; time++) expect((await login("root password")).status).toBe(200);
    // Whoever opens a link is led to the login page, and it counts all the same.
    const link = { "x-forwarded-for": "10.0.0.9", accept: "text/html,*/*;q=0.8" };
    const guessed = await server.browser().send("GET", "/login/guessed", undefined, link);
    expect(guessed.headers.get("location")).toBe(
      "/login.html?refusal=LOGIN_BY_LINK_ERROR_NOT_FOUND_INCORRECT",
    );

    expect((await login("root password", "10.0.0.8")).status).toBe(200);
    // The password is right, so the refusal comes from the lockout alone.
    const { status, body, headers } = await login("root password");
    expect(status).toBe(429);
    expect(body).toEqual({
      code: 429,
      message: "Слишком много попыток входа. Повторите через 15 мин.",
      messageCode: "LOGIN_RATE_LIMIT_EXCEEDED",
    });
    // 15 minutes are 900 seconds, which leaves 100 for the time that the test itself has taken.
    expect(Number(headers.get("retry-after"))).toBeGreaterThan(800);
  });
});
