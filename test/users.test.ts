/*
 * Tries accounts, their pictures and links, roles, settings, languages and the journal over HTTP
 * against a running server. One server and one session of root are shared by the tests, and are
 * made anew after a failed one. What a test stores is therefore still there for the next: logins
 * are chosen with that in mind, and pictures are cleared away where a later test counts them.
 * Results are read back through the same interface or from the data folder of the server.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { Connection } from "../src/models/database/connection.ts";
import { type Browser, TestServer } from "./support/server.ts";
import { setUp } from "./support/setUp.ts";

/**
 * Holds the six bytes of a GIF signature and no image after them.
 */
const picture = { type: "image/gif", raw: `data:image/gif;base64,${btoa("GIF89a")}` };

/**
 * Both are assigned anew whenever the set-up runs, so tests read them when they run and not while
 * the file is loaded.
 */
let server: TestServer;
let root: Browser;

setUp(async () => {
  server = await TestServer.start();
  root = await server.asRoot();
  return () => server.remove();
});

interface ListedUser {
  id: number;
  name: { login: string };
  role: string;
}

/**
 * Gives the first 50 accounts at most. Further parameters, such as a sort order, are appended to
 * the query and have to begin with "&".
 */
async function list(query = ""): Promise<ListedUser[]> {
  const { body } = await root.get(`/users?start=0&length=50&search[value]=&order[0][column]=0${query}`);
  return (body as { data: ListedUser[] }).data;
}

/**
 * The reply isn't looked at: the id comes from the list, found by the login. For a login that is
 * already taken this gives the id of the existing account, and 0 if the list has none. Tests that
 * log in as such a user rely on the password set here.
 */
async function addUser(login: string, role = "security"): Promise<number> {
  await root.send("POST", "/user", { login, password: "secret", role });
  return (await list()).find(({ name }) => name.login === login)?.id ?? 0;
}

/**
 * Reads the folder of the server directly, so that files which no account refers to are seen too.
 * A missing folder counts as an empty one.
 */
function pictures(): string[] {
  const folder = join(server.dataDir, "uploads/user-avatar");
  return existsSync(folder) ? readdirSync(folder) : [];
}

/** What a refusal says: its status and its key. */
function refusal(status: number, messageCode: string) {
  // Meant for toMatchObject, which lets a reply hold more than these members.
  return { status, body: { messageCode } };
}

describe("the list of users", () => {
  // Counts the accounts, so it has to run before the tests that add others. Root is the one who
  // asks and isn't counted, which leaves two.
  test("sorts by the columns of the page, leaves out who asks, and pages", async () => {
    await addUser("boris");
    await addUser("alice", "accountant");
    const byName = "&columns[0][data]=name&order[0][dir]=desc";
    expect((await list(byName)).map(({ name }) => name.login)).toEqual(["boris", "alice"]);
    // "acc" is found in the role "accountant" and not in either login, so one of two accounts is
    // left. The draw number comes back as text.
    const found = await root.get("/users?draw=7&start=0&length=1&search[value]=acc&order[0][column]=0");
    expect(found.body).toMatchObject({
      draw: "7",
      recordsTotal: 2,
      recordsFiltered: 1,
      data: [{ role: "accountant" }],
    });
    // A page that starts behind the last account reports totals of 0 as well, though two accounts
    // exist.
    expect(
      (await root.get("/users?draw=8&start=50&length=1&search[value]=&order[0][column]=0")).body,
    ).toEqual({
      draw: "8",
      recordsTotal: 0,
      recordsFiltered: 0,
      data: [],
    });
  });

  // A negative length and an unknown direction get the key of the list. A query without search and
  // order gets the general one.
  test.each([
    ["start=0&length=-1&search[value]=&order[0][column]=0", "SYSTEM_USER_GET_ERROR"],
    [
      "start=0&length=5&search[value]=&order[0][column]=0&order[0][dir]=up&columns[0][data]=id",
      "SYSTEM_USER_GET_ERROR",
    ],
    ["start=0&length=5", "UNEXPTED_ERROR"],
  ])("refuses %s", async (query, key) => {
    expect(await root.get(`/users?${query}`)).toMatchObject(refusal(500, key));
  });
});

describe("an account", () => {
  test("needs a login of its own and a password", async () => {
    await addUser("carl");
    // "carl" exists, so this shows that logins are compared without regard to case. The message
    // repeats the login as it was sent, in capitals.
    const taken = await root.send("POST", "/user", { login: "CARL", password: "x", avatarUser: picture });
    expect(taken).toMatchObject(refusal(500, "SYSTEM_USER_ADD_ERROR_ALREADY_EXIST"));
    expect(taken.body).toMatchObject({ message: expect.stringMatching(/ USER LOGIN: \[CARL\] $/), data: {} });
    // Has a picture but no password. Neither this request nor the one before may leave a file
    // behind, which the next test would notice when it expects an empty folder.
    expect(await root.send("POST", "/user", { login: "dora", avatarUser: picture })).toMatchObject(
      refusal(500, "SYSTEM_USER_ADD_ERROR_INVALID_DATA"),
    );
    // A refusal alone wouldn't show that nothing was stored.
    expect((await list()).some(({ name }) => name.login === "dora")).toBe(false);
  });

  test("is added once when it is sent twice, and keeps one picture of those sent at once", async () => {
    const body = { login: "ines", password: "x", avatarUser: picture };
    // Either request may win, so the replies are sorted by status before they are compared: 200
    // comes before 500.
    const replies = await Promise.all([1, 2].map(() => root.send("POST", "/user", body)));
    expect(replies.toSorted((a, b) => a.status - b.status)).toMatchObject([
      { status: 200 },
      refusal(500, "SYSTEM_USER_ADD_ERROR_ALREADY_EXIST"),
    ]);
    const id = (await list()).find(({ name }) => name.login === "ines")?.id;
    const change = () => root.send("PUT", `/user/${id}`, { avatarUser: picture });
    // Three changes at once compete for the one picture that the account may have.
    await Promise.all([change(), change(), change()]);
    // The list of files is put into the text, which joins its names with commas. The comparison
    // therefore holds for exactly one file: two would give "a,b", which is no path of a picture.
    expect((await root.get(`/user/${id}`)).body).toMatchObject({
      data: { imgDist: `./uploads/user-avatar/${pictures()}` },
    });
    // Takes the file away along with the link, and leaves the folder empty for the tests that
    // follow.
    await root.send("DELETE", `/user/avatar/delete/${id}`);
    expect(pictures()).toEqual([]);
  });

  // Covers zero, a negative number, a word, a fraction, a number too large for a JavaScript number
  // to hold exactly, and a plain one that no account has. Reading, changing and deleting answer
  // them all alike with 404.
  test.each(["0", "-1", "x", "1.5", "99999999999999999999", "9999999999"])("has no id %s", async (id) => {
    const missing = refusal(404, "SYSTEM_USER_GET_ERROR_NOT_FOUND");
    expect(await root.get(`/user/${id}`)).toMatchObject(missing);
    expect(await root.send("PUT", `/user/${id}`, { fullName: "x" })).toMatchObject(missing);
    expect(await root.send("DELETE", `/user/${id}`)).toMatchObject(missing);
    // The deletion of a picture answers with a status and key of its own.
    expect(await root.send("DELETE", `/user/avatar/delete/${id}`)).toMatchObject(
      refusal(500, "ERROR_INVALID_DATA"),
    );
  });

  // The change is answered as done, yet none of it is taken over. That is why the account is read
  // back here instead of trusting the key.
  test("of the administrator keeps its role, its password and no picture", async () => {
    const change = { role: "security", fullName: "Me", password: "new", avatarUser: picture };
    expect(await root.send("PUT", "/user/1", change)).toMatchObject({
      body: { messageCode: "SYSTEM_USER_UPDATE_OK" },
    });
    expect((await root.get("/user")).body).toMatchObject({
      data: { role: "administrator", fullName: null, imgDist: null },
    });
    // The picture must not be left in the folder either, where no account would refer to it.
    expect(pictures()).toEqual([]);
    // Logs in anew after the change, which is how the test notices a changed password.
    await server.asRoot();
    expect(await root.send("DELETE", "/user/1")).toMatchObject(
      refusal(500, "SYSTEM_USER_DELETE_ERROR_USER_ROOT"),
    );
  });

  test("once removed stays as it was", async () => {
    const id = await addUser("erna");
    // When a password is among the changes, the key of the reply speaks of the password, also if a
    // picture was sent with it.
    expect(await root.send("PUT", `/user/${id}`, { avatarUser: picture, password: "other" })).toMatchObject({
      body: { messageCode: "PASSWORD_CHANGE_OK" },
    });
    // Takes the first file, which is the one of this account because the tests before left the
    // folder empty.
    const [kept] = pictures();
    await root.send("DELETE", `/user/${id}`);
    expect(await root.send("PUT", `/user/${id}`, { avatarUser: picture, password: "x" })).toMatchObject(
      refusal(500, "SYSTEM_USER_UPDATE_ERROR_THIS_USER_REMOVED"),
    );
    // The refused change may neither add its picture nor replace the old one.
    expect(pictures()).toEqual([kept]);
    // Removal keeps the row and the picture and clears the password, so the account can still be
    // read by its id.
    expect((await root.get(`/user/${id}`)).body).toMatchObject({
      data: { imgDist: `./uploads/user-avatar/${kept}`, state: 2, password: null },
    });
  });

  test("changes its own password for the old one, and gets one from an administrator", async () => {
    const id = await addUser("fred");
    // Has cookies of its own, so that this session and the one of root don't mix.
    const fred = server.browser();
    await fred.logIn("fred", "secret");
    const change = (old: string) => fred.send("PUT", "/user/password", { password: { old, new: "better" } });
    expect(await change("wrong")).toMatchObject(refusal(500, "PASSWORD_CHANGE_ERROR_OLD_PASSWORD"));
    expect(await change("secret")).toMatchObject({ status: 200 });
    // Uses a fresh browser, because one that is already logged in is refused, as the next step
    // shows.
    expect(await server.browser().logIn("fred", "better")).toMatchObject({ status: 200 });
    expect(await fred.logIn("fred", "better")).toMatchObject(refusal(500, "LOGIN_ALREADY_DONE"));
    // Neither the change of his own password nor the refused second login ends the session.
    expect(await fred.get("/user")).toMatchObject({ status: 200 });
    expect(await root.send("PUT", `/user/${id}`, { password: "given" })).toMatchObject({
      body: { messageCode: "PASSWORD_CHANGE_OK" },
    });
    // A password given by an administrator ends the session that was open, unlike one the user
    // changes himself.
    expect(await fred.get("/user")).toMatchObject({ status: 401 });
    expect(await server.browser().logIn("fred", "given")).toMatchObject({ status: 200 });
  });

  test("whose picture lies elsewhere loses the link and not the file", async () => {
    const id = await addUser("gina");
    const photos = join(server.dataDir, "uploads/employees-avatar");
    mkdirSync(photos, { recursive: true });
    writeFileSync(join(photos, "anna.png"), "");
    // A second connection to the database file of the running server. It is closed before the next
    // request, so that it holds nothing the server needs.
    const database = new Connection({
      dialect: "sqlite",
      storage: join(server.dataDir, "db/database.sqlite"),
    });
    // Begins like the path of any picture of a user, but its ".." leads into the folder of the
    // employees. A check of the beginning alone would let it pass.
    const link = "./uploads/user-avatar/../employees-avatar/anna.png";
    await database.sequelize.query(`UPDATE "Users" SET "imgDist" = '${link}' WHERE "id" = ${id}`);
    await database.close();
    expect(await root.send("DELETE", `/user/avatar/delete/${id}`)).toMatchObject({ status: 200 });
    // The link goes although the file stays, so the account no longer points to a picture that
    // isn't its own.
    expect((await root.get(`/user/${id}`)).body).toMatchObject({ data: { imgDist: null } });
    expect(readdirSync(photos)).toEqual(["anna.png"]);
  });
});

// The file has to exist, since a path to a missing one would be refused in any case.
test("no path leads from the pictures to the reports beside them", async () => {
  mkdirSync(join(server.dataDir, "uploads/reports"), { recursive: true });
  writeFileSync(join(server.dataDir, "uploads/reports/hours.xlsx"), "hours");
  // The second path writes its slash as %2F. A plain "../" would be resolved by a URL parser
  // before the request is sent, and the server would never see it.
  for (const file of ["reports/hours.xlsx", "user-avatar/..%2Freports%2Fhours.xlsx"])
    expect((await root.get(`/uploads/${file}`)).status).not.toBe(200);
});

test("a login that can't be one is refused like an unknown one", async () => {
  // JSON can carry this object, but turning it into text throws, because its toString is no
  // function. The server has to answer as for an unknown login all the same.
  const login = { toString: "root" };
  expect(await server.browser().send("POST", "/login", { login, password: "x" })).toMatchObject(
    refusal(404, "LOGIN_ERROR_NOT_FOUND_INCORRECT"),
  );
  const cookie = { cookie: "userLogin=key" };
  // %00 stands for a character with the code 0, which is well-formed in a URL but can't be part of
  // a key.
  expect(await server.browser().send("GET", "/login/%00", undefined, cookie)).toMatchObject(
    refusal(404, "LOGIN_BY_LINK_ERROR_NOT_FOUND_INCORRECT"),
  );
  // A "%" without two digits after it can't be decoded, so this path is malformed. The output is
  // searched afterwards, because the part behind "/login/" is a key that must not be written
  // there.
  expect((await server.browser().get("/login/key%")).status).toBe(404);
  expect(server.output).not.toContain("key%");
});

describe("personal links", () => {
  const generate = (body: object) => root.send("POST", "/user/link/generation", body);

  test("are ten at most, also when they are asked for at once", async () => {
    const userId = await addUser("hans");
    // Twelve requests compete for ten places, so two are refused, whichever they are. The id goes
    // as text here and as a number in the next test; both are accepted.
    const replies = await Promise.all(Array.from({ length: 12 }, () => generate({ userId: String(userId) })));
    const refused = replies.filter(({ status }) => status !== 200);
    expect(refused).toMatchObject(Array(2).fill(refusal(500, "AUTH_LINK_LIMIT_OVER_ERROR")));
    expect((await root.get(`/links/${userId}`)).body).toMatchObject({
      data: {
        recordsTotal: 10,
        recordsFiltered: 10,
        data: expect.arrayContaining([expect.objectContaining({ redirectPage: "/index.html", name: null })]),
      },
    });

    // With the role of an administrator the same account has no links to show, although ten were
    // listed before.
    await root.send("PUT", `/user/${userId}`, { role: "administrator" });
    expect(await root.get(`/links/${userId}`)).toMatchObject({
      body: { messageCode: "GET_LINKS_NOT_FOUND", data: {} },
    });
  });

  test("work in the browser that holds the newest cookie, until they are deleted", async () => {
    // An earlier test may have added this login already; the id of that account is then used.
    const userId = await addUser("ines");
    // The awaits in the list run one after the other, so the cookie of the second link is surely
    // the newer one.
    const [first, second] = [await generate({ userId }), await generate({ userId })].map(
      ({ body }) => (body as { data: { id: number } }).data.id,
    );
    const refused = await generate({ userId: 1 });
    expect(refused).toMatchObject(refusal(500, "ERROR"));
    // A refused request must not set a cookie, for it would take the place of the one that the
    // second link needs below.
    expect(refused.headers.getSetCookie()).toEqual([]);
    expect(await generate({ userId: 9999 })).toMatchObject(refusal(404, "USER_IS_NOT_IN_SYSTEM"));
    expect(await generate({ userId: "x" })).toMatchObject(refusal(500, "ERROR_INVALID_PARAMETER"));

    // The cookie of the second link has replaced that of the first, so the first no longer works
    // in this browser.
    expect(await root.get(`/link/check/${first}`)).toMatchObject({
      body: { messageCode: "ERROR_INVALID_LINK" },
    });
    expect(await root.get(`/link/check/${second}`)).toMatchObject({
      status: 200,
      body: { messageCode: "OK_VALID_LINK" },
    });
    expect(await root.send("DELETE", `/user/link/${second}`)).toMatchObject({ status: 200 });
    // Deleting the link again finds nothing, which shows that the first deletion took effect.
    expect(await root.send("DELETE", `/user/link/${second}`)).toMatchObject({
      body: { messageCode: "LINK_ERROR_NOT_FOUND" },
    });
  });
});

test("each role has its menu, and a name that is no role has none", async () => {
  const { body } = await root.get("/user/menu/role/accountantReports");
  expect(body).toMatchObject({ data: { name: "accountantReports" } });
  // Compared as entries, because toEqual ignores the order of keys in an object, and the order of
  // a menu matters.
  expect(Object.entries((body as { data: { menu: object } }).data.menu)).toEqual([
    ["reports", { icon: '<i class="fe fe-calendar"></i>', href: "/reports.html" }],
    ["help", { icon: '<i class="fe fe-file-text"></i>', href: "/docs/Docs_Nuvel.pdf", newWindow: true }],
  ]);
  // Every plain object inherits a member of this name, so a lookup that doesn't check for own keys
  // would find a function. The request for a language of that name below tries the same.
  expect((await root.get("/user/menu/role/constructor")).body).not.toHaveProperty("data");
});

test("a setting keeps its value when the new one is of another type", async () => {
  // The port is sent as text where a number is expected. The message names the setting with both
  // types.
  const { status, body } = await root.send("PUT", "/system-settings", {
    tcp_server_port: "25000",
    nonsense: 1,
  });
  expect(status).toBe(500);
  expect(body).toMatchObject({
    messageCode: "SYSTEM_SETTINGS_UPDATE_ERROR",
    message: expect.stringContaining("tcp_server_port: wrong type src type: string -> dst type: number]"),
  });
  expect(await root.send("PUT", "/system-settings")).toMatchObject(
    refusal(500, "SYSTEM_SETTINGS_UPDATE_ERROR_INVALID_DATA"),
  );
  // An empty object is valid and changes nothing, so the list of names in the message is empty. A
  // request without a body is refused.
  expect((await root.send("PUT", "/system-settings", {})).body).toMatchObject({
    data: { status: "OK", message: "Set new values for " },
  });
  // The number of entries in the answer. It has to be changed here when a setting is added or
  // dropped.
  expect((await root.send("POST", "/system-settings/default")).body).toMatchObject({
    data: { data: { length: 39 } },
  });
});

test("languages are there for everybody", async () => {
  // Never logs in, and still may read the languages.
  const anybody = server.browser();
  expect((await anybody.get("/langs/")).body).toMatchObject({ data: ["en", "ru"] });
  expect((await anybody.get("/langs/en")).status).toBe(200);
  expect(await anybody.get("/langs/constructor")).toMatchObject(refusal(404, "LANG_GET_ERROR_NOT_FOUND"));
  // Read back by a login in a new browser, which shows that the choice is kept with the account
  // and not in the session.
  await root.send("PUT", "/change-language", { lang: "en" });
  expect((await server.browser().logIn("root", "root password")).body).toMatchObject({
    data: { lang: "en" },
  });
});

test("the journal is sorted by its own columns alone, and emptied", async () => {
  const page = "/syslog?draw=1&start=0&length=2";
  const sorted = await root.get(`${page}&order[0][column]=0&order[0][dir]=DESC&columns[0][data]=time`);
  expect(sorted.body).toMatchObject({ data: { limit: "2", offset: "0", draw: "1" } });
  // An order that isn't known is no error here, unlike in the list of users: the reply is still
  // 200.
  expect(await root.get(`${page}&order[0][column]=0&order[0][dir]=x;&columns[0][data]=ip`)).toMatchObject({
    status: 200,
  });
  expect(await root.get("/syslog?start=0&length=-1")).toMatchObject({
    status: 500,
    body: { messageCode: "DEFAULT_MESSAGE", message: "Wrong incoming data." },
  });
  // How many entries there are depends on what ran before, so any number will do.
  expect((await root.send("DELETE", "/syslog")).body).toMatchObject({ data: { qty: expect.any(Number) } });
});
