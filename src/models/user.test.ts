/*
 * Tests accounts, sessions and personal links through the models, on each engine that
 * `onBothEngines` supplies. `User.empty()` runs before each test and removes the accounts except
 * root, so a test can rely on the administrator with id 1 and has to add anybody else itself. The
 * helpers `add`, `addLink` and `reload` prepare accounts and links and restore a session. Several
 * tests replace a method for a single call, to bring about a failure or an order of events that
 * would otherwise depend on luck.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";
import type { UserRole } from "../core/userRole.ts";
import { failure, isOk } from "../utils/response.ts";
import type { Models } from "./registry.ts";
import type { UserRecord } from "./user.ts";

onBothEngines((database) => {
  let models: Models;
  let User: Models["User"];

  beforeEach(async () => {
    ({ models } = database);
    ({ User } = models);
    await User.empty();
  });

  // The password follows from the login, "anna password" for "anna", and the tests below type it
  // out by that rule. A failed result is thrown, so a test stops at its preparation and not at a
  // later, misleading expectation.
  async function add(login: string, role: UserRole = "security"): Promise<UserRecord> {
    const result = await User.add({ login, password: `${login} password`, role });
    if (!isOk(result)) throw result;
    return result.data;
  }

  async function addLink(userId: number, urlLink: string, cookieKey: string) {
    return models.UsersAuthLinks.add(userId, urlLink, cookieKey, "/index.html");
  }

  // Turns the callback into a promise. An error rejects, while `false`, for a session without an
  // account, is an ordinary answer.
  function reload(stored: Pick<UserRecord, "id" | "login">): Promise<UserRecord | false | undefined> {
    return new Promise((resolve, reject) => {
      void User.deserializeUser(stored, (error, user) => (error ? reject(error) : resolve(user)));
    });
  }

  test("the first start makes the administrator, and the next account gets an id of its own", async () => {
    expect(await User.authenticate("root", "root password")).toMatchObject({
      status: "OK",
      data: { id: 1, login: "root", role: "administrator", lang: "ru", state: 1, fullName: "" },
    });
    // A second run finds the administrator in place and must not add another: the two accounts
    // counted at the end are root and anna.
    expect(await User.default()).toEqual({ status: "OK", message: "Default users opeastion done." });
    // In PostgreSQL a row inserted with a given id doesn't advance the sequence, which could then
    // hand out root's 1 again.
    expect((await add("anna")).id).toBeGreaterThan(1);
    expect(await User.pullProps()).toMatchObject({ data: { length: 2 } });
  });

  test("an administrator without a password is not made, and the log names the setting", async () => {
    // `User.empty()` spares root, so only plain SQL gets to a table without any account.
    await models.connection.sequelize.query('DELETE FROM "Users"');
    vi.stubEnv("ROOT_INITIAL_PASSWORD", undefined);
    expect(await User.default()).toMatchObject({ message: expect.stringContaining("ROOT_INITIAL_PASSWORD") });
    expect(await User.pullProps()).toMatchObject({ data: [] });
    vi.unstubAllEnvs();
    // With the setting back, the same call makes root after all. The tests that follow need it.
    expect(await User.default()).toMatchObject({ status: "OK", data: { id: 1, login: "root" } });
  });

  test("logs in whoever is active and knows the password", async () => {
    const { id } = await add("Anna");
    // The case of a login doesn't matter, that of a password does: "ANNA" finds "Anna", but "anna
    // password" is refused below.
    expect(await User.authenticate("ANNA", "Anna password")).toMatchObject({ status: "OK", data: { id } });
    // A wrong password, an unknown login, a login with a null character, no password, and an
    // object instead of a login. The cast lets the wrong types past the compiler.
    const refusals = [
      ["anna", "anna password", "ERROR_INVALID_ACCESS"],
      ["nobody", "Anna password", "ERROR_NOT_FOUND"],
      ["anna\0", "Anna password", "ERROR_NOT_FOUND"],
      ["anna", undefined, "ERROR_INVALID_ACCESS"],
      [{ ne: 1 }, "Anna password", "ERROR_INVALID_ACCESS"],
    ] as [string, string, string][];
    for (const [login, password, status] of refusals)
      expect(await User.authenticate(login, password)).toMatchObject({ status });

    await User.delete(id);
    expect(await User.authenticate("anna", "Anna password")).toMatchObject({ message: "Auth decline" });
    // A deleted account keeps its login occupied, in whatever case it is written.
    expect(await User.checkingLogin("aNNa")).toMatchObject({ status: "ERROR_ALREADY_EXIST" });
    expect(await User.add({ login: "anna", password: "x" })).toMatchObject({ status: "ERROR_ALREADY_EXIST" });
  });

  test("takes as long to refuse a login that isn't there", async () => {
    await add("anna");
    const time = async (login: string) => {
      const start = performance.now();
      await User.authenticate(login, "wrong");
      return performance.now() - start;
    };
    const best = { anna: Number.POSITIVE_INFINITY, nobody: Number.POSITIVE_INFINITY };
    // The shortest of ten rounds counts, since pauses can only lengthen a measurement. The logins
    // take turns, so both meet the same conditions.
    for (let round = 0; round < 10; round++)
      for (const login of ["anna", "nobody"] as const) best[login] = Math.min(best[login], await time(login));
    // If anna's refusal takes 4 ms, that of nobody has to take more than 2 ms. An answer without
    // any password comparison would come much sooner and tell which logins exist.
    expect(best.nobody).toBeGreaterThan(best.anna / 2);
  });

  test("never stores or hands out a password as it was typed", async () => {
    const { id } = await add("anna");
    expect(JSON.stringify(await User.pullProps(id))).not.toContain("$2a$");
    const [row] = (await User.export()).data as { password: string }[];
    // A bcrypt hash of cost 6: after the prefix come 22 characters of salt and 31 of hash, 53
    // together.
    expect(row?.password).toMatch(/^\$2a\$06\$.{53}$/);
    expect(await User.add({ login: "ivan", password: undefined as unknown as string })).toMatchObject({
      status: "ERROR_INVALID_DATA",
    });
    // The refused account has left no row behind, so its login is still free.
    expect(await User.checkingLogin("ivan")).toMatchObject({ status: "OK" });
    expect(await User.add({ login: "iv\0an", password: "x" })).toMatchObject({
      status: "ERROR_INVALID_DATA",
    });
  });

  test("a session ends with its account, and no other account inherits it", async () => {
    const anna = await add("anna");
    expect(await reload(anna)).toMatchObject({ login: "anna" });
    // The id alone isn't enough. A session whose login differs from that of the account with its
    // id is refused.
    expect(await reload({ ...anna, login: "ivan" })).toBe(false);
    await User.delete(anna.id);
    expect(await reload(anna)).toBe(false);
  });

  test("whoever is logged in is known without the database, until the account changes", async () => {
    const anna = await add("anna");
    await new Promise((resolve) => void User.serializeUser(anna, resolve));
    // Serialising has put the account into memory. Reading it from the table would now fail, so
    // the next expectation holds only if that isn't tried.
    const read = vi.spyOn(User.table, "findById").mockRejectedValue(new Error("The database is away."));
    expect(await reload(anna)).toMatchObject({ login: "anna", role: "security" });
    read.mockRestore();

    // The change must reach the remembered account too, or the session would go on with the old
    // role.
    await User.changeInfo({ role: "hrManager" }, anna.id);
    expect(await reload(anna)).toMatchObject({ role: "hrManager" });
    await User.empty();
    expect(await reload(anna)).toBe(false);
  });

  test("an account that is read beside its removal isn't kept in memory", async () => {
    const anna = await add("anna");
    const { findById } = User.table;
    // Plays through an unlucky order: the row is read, the account is deleted, and only then does
    // the reader get the old row. The first reload may answer either way; the second shows that
    // the old row wasn't remembered.
    vi.spyOn(User.table, "findById").mockImplementationOnce(async (id) => {
      // The method was taken off the table before the spy replaced it, so it needs its `this`
      // given explicitly.
      const before = await findById.call(User.table, id);
      await User.delete(id);
      return before;
    });
    await reload(anna);
    expect(await reload(anna)).toBe(false);
  });

  test("changes a password only for the old one, or for an administrator", async () => {
    const { id } = await add("anna");
    expect(await User.changePassword({ old: "wrong", new: "new" }, id)).toMatchObject({
      status: "ERROR_INVALID_ACCESS",
    });
    expect(await User.changePassword({ old: "anna password", new: "new" }, id)).toMatchObject({
      status: "OK",
    });
    // A number can't become a password. The login with "new" at the end proves that the failed
    // attempt changed nothing.
    expect(await User.changePasswordNotCheckOld(5 as unknown as string, id)).toMatchObject({
      status: "UNEXPTED_ERROR",
      message: "Change password error",
    });
    expect(isOk(await User.authenticate("anna", "new"))).toBe(true);
  });

  test("changes what the record names and nothing else", async () => {
    const { id } = await add("anna");
    await User.changeInfo({ fullName: "Anna", lang: "en" }, id);
    // This names only the address, and must leave the name and language from the call before
    // untouched.
    await User.changeInfo({ email: "anna@example.com" }, id);
    expect(await User.pullProps(id)).toMatchObject({
      data: { fullName: "Anna", lang: "en", email: "anna@example.com", role: "security" },
    });

    // For root, only the address gets through. The other fields are dropped without an error.
    await User.changeInfo(
      { fullName: "Me", imgDist: "x.png", role: "security", email: "root@example.com" },
      1,
    );
    expect(await User.pullProps(1)).toMatchObject({
      data: { fullName: "", imgDist: "", role: "administrator", email: "root@example.com" },
    });

    await User.delete(id);
    expect(await User.changeInfo({ fullName: "Nobody" }, id)).toMatchObject({
      status: "ERROR_ACCESS_DENIED",
    });
  });

  test("lists everybody but the caller, and searches what can be seen", async () => {
    const anna = await add("anna");
    const ivan = await add("ivan", "hrManager");
    const page = { limit: 10, offset: 0, order: [["login", "DESC"]] };
    // There are three accounts, and the caller is counted in neither number: anna sees 2.
    expect(await User.pull(page, anna.id)).toMatchObject({
      data: { recordsTotal: 2, recordsFiltered: 2, users: [{ login: "root" }, { login: "ivan" }] },
    });
    // "hrMan" is found in ivan's role. The total stays at 2, as the search narrows only the
    // filtered number.
    expect(await User.pull({ ...page, whereLike: "hrMan" }, 1)).toMatchObject({
      data: { recordsTotal: 2, recordsFiltered: 1, users: [{ id: ivan.id }] },
    });
    // The start of a hash finds nobody, so passwords aren't searched. The quote is taken as plain
    // text, and a null character gives an empty result, not a database error.
    for (const whereLike of ["$2a$", "x' OR 1=1 --", "hr\0"])
      expect(await User.pull({ ...page, whereLike }, 1)).toMatchObject({
        status: "ERROR_NOT_FOUND",
        data: [],
      });
    expect(await User.pull({ offset: 0, order: [] }, 1)).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
  });

  test("root can't be removed, dumped or loaded; the others log in as before", async () => {
    expect(await User.delete(1)).toMatchObject({ status: "ERROR_NOT_DELETE_USER_ROOT" });
    await add("anna");
    const dump = await User.export();
    if (!isOk(dump)) throw dump;
    // Root exists as well, but the dump holds anna alone.
    expect(dump.data).toHaveLength(1);
    expect(await User.empty()).toMatchObject({ data: 1 });
    const [anna] = dump.data;
    if (!anna) throw dump;
    // These get the ids 900 to 902. Without blanks and capitals the first login is root's, the
    // second is empty, and the third is missing, so of four rows only anna's is loaded.
    const strangers = [" RO ot", " ", null].map((login, id) => ({ ...anna, id: 900 + id, login }));
    expect(await User.import([anna, ...strangers] as typeof dump.data)).toMatchObject({
      data: { length: 1 },
    });
    // The dump carries the hash, which is loaded as it is. Hashing it once more would lock anna
    // out.
    expect(await User.authenticate("anna", "anna password")).toMatchObject({ status: "OK" });
    expect(await User.authenticate("root", "root password")).toMatchObject({ status: "OK" });
  });

  test("a personal link needs its address, its browser and an active user", async () => {
    const { UsersAuthLinks } = models;
    const anna = await add("anna");
    const link = await addLink(anna.id, "url", "key");
    if (!isOk(link)) throw link;
    expect(link.data).not.toHaveProperty("cookie");
    // What is stored are 64 hexadecimal digits, not the key "key" itself.
    expect(await UsersAuthLinks.export()).toMatchObject({
      data: [{ cookie: expect.stringMatching(/^[0-9a-f]{64}$/) }],
    });

    // One matching key among those presented is enough.
    expect(await UsersAuthLinks.findPresented({ urlLink: "url" }, ["other", "key"])).toMatchObject({
      status: "OK",
    });
    expect(await UsersAuthLinks.findPresented({ id: link.data.id }, ["other"])).toMatchObject({
      status: "ERROR_NOT_FOUND",
    });
    expect(await User.authByLink("url")).toMatchObject({ data: { id: anna.id } });
    expect(await User.authByLink("key")).toMatchObject({ status: "ERROR_NOT_FOUND" });

    await User.delete(anna.id);
    // The link went with the account, and a deleted account can't get a new one. Nor can the
    // administrator, as the last line shows.
    expect(await UsersAuthLinks.getUserLink(anna.id)).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(await addLink(anna.id, "url", "key")).toMatchObject({ status: "ERROR_NOT_FOUND" });
    expect(await addLink(1, "url", "key")).toMatchObject({ status: "ERROR" });
  });

  test("nobody becomes an administrator who still has a link", async () => {
    const { id } = await add("anna");
    await addLink(id, "url", "key");
    // Removing the link fails once. The role must then stay as it was; the second attempt meets
    // the real method, and both the link and the old role go.
    vi.spyOn(models.UsersAuthLinks, "delete").mockResolvedValueOnce(failure("ERROR", "Locked"));
    expect(await User.changeInfo({ role: "administrator" }, id)).toMatchObject({ message: "Locked" });
    expect(await User.pullProps(id)).toMatchObject({ data: { role: "security" } });
    await User.changeInfo({ role: "administrator" }, id);
    expect(await models.UsersAuthLinks.getUserLink(id)).toMatchObject({ status: "ERROR_NOT_FOUND" });
  });

  test("a link of an earlier version works on, and its key is no longer stored", async () => {
    const { UsersAuthLinks } = models;
    const anna = await add("anna");
    // 200 characters, so the key can't be mistaken for a digest, which has 64.
    const key = "k".repeat(200);
    const row = { id: 500, userId: anna.id, urlLink: "old", cookie: key, redirectPage: "/index.html" };
    await UsersAuthLinks.import([row] as Parameters<typeof UsersAuthLinks.import>[0]);
    for (const presented of [["wrong"], [""], []])
      expect(await UsersAuthLinks.findPresented({ urlLink: "old" }, presented)).not.toMatchObject({
        status: "OK",
      });
    // The second round shows that the key still works after it has been accepted once.
    for (const _ of ["first", "second"])
      expect(await UsersAuthLinks.findPresented({ urlLink: "old" }, [key])).toMatchObject({ status: "OK" });
    const stored = await UsersAuthLinks.export();
    if (!isOk(stored)) throw stored;
    const digest = stored.data[0]?.cookie;
    expect(digest).toHaveLength(64);
    // The digest is no key: whoever reads it from the table can't log in with it.
    expect(await UsersAuthLinks.findPresented({ urlLink: "old" }, [String(digest)])).not.toMatchObject({
      status: "OK",
    });
  });
});
