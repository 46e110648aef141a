import { randomUUID } from "node:crypto";
import { Op, UniqueConstraintError } from "sequelize";
import { UserRole } from "../core/userRole.ts";
import { Log } from "../utils/logger.ts";
import { hashPassword, passwordMatches } from "../utils/password.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unexpected, unwrap } from "../utils/response.ts";
import { bigint, integer, primaryKey, type Row, stamps, string, text } from "./database/columns.ts";
import { ExchangeableModel, wrongIncomingData } from "./database/model.ts";
import { isOutdated, type Opened, outdated } from "./database/outdated.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, type PageQuery } from "./database/table.ts";

const refuseNul = (login: unknown) =>
  String(login).includes("\0") ? "A login holds no NUL characters" : undefined;

const columns = {
  id: primaryKey(),
  /** The login is in lower case. A removed account keeps it, so that nobody else ever gets it. */
  login: string({ required: true, unique: true, refuse: refuseNul }),
  password: string({ required: true }),
  fullName: string(),
  shortName: string(),
  imgDist: string(),
  bio: text(),
  email: string(),
  role: string(),
  lang: string(),
  lastAuthorization: bigint(),
  deletedDate: bigint(),
  state: integer({ required: true, default: 0 }),
  ...stamps,
};

type Columns = typeof columns;
type UserRow = Row<Columns>;

/** An account as everything outside of the model sees it. It is also what a request knows of its sender. */
export type UserRecord = Omit<UserRow, "password">;

export const UserState = { DEACTIVATED: 0, ACTIVE: 1, REMOVED: 2 } as const;

type NewUser = Pick<UserRow, "login" | "password"> &
  Partial<Pick<UserRow, "fullName" | "shortName" | "imgDist" | "bio" | "email" | "role" | "lang">>;

export type UserInfo = Partial<
  Pick<UserRow, "fullName" | "shortName" | "email" | "imgDist" | "role" | "lang">
>;

type Done<T = UserRecord> = (error: unknown, user?: T | false) => void;

/** What a session keeps of its user. */
type SessionUser = Pick<UserRecord, "id" | "login"> & { endings?: number };

/** The built-in administrator. */
export const builtIn = { id: 1, login: "root" };
const builtInInfo = { fullName: "", shortName: "", imgDist: "", role: UserRole.ADMIN };

const sortable = { id: "id", login: "login", email: "email", role: "role", lang: "lang" } as const;
const searched = ["login", "fullName", "shortName", "imgDist", "email", "role", "lang"] as const;

const LOGIN_TAKEN = "Erorr user alredy exist";

const nobodysPassword = hashPassword(randomUUID());

const log = new Log("USER", process.env.MODELS_LOG_LEVEL);

/** The people who log in. */
export class User extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Users", columns);

  /** The built-in administrator stays out of dumps: each installation has its own. */
  protected override readonly exchanged = { login: { [Op.ne]: builtIn.login } };

  /** Those who are logged in, by id. Every request asks for its sender, also while the database is away. */
  private readonly senders = new Map<number, UserRecord>();
  private changes = 0;
  /** How often all sessions of an account were ended. Sessions that began before the last time are over. */
  private readonly endings = new Map<number, number>();

  override async default(): Promise<BasicResponse<UserRecord | undefined>> {
    log.info("Init User in base");
    try {
      const done = "Default users opeastion done.";
      return (await this.table.findOne()) ? ok(done, undefined) : ok(done, await this.insertBuiltIn());
    } catch (error) {
      log.error("Init User in base ", error);
      return failure("UNEXPTED_ERROR", (error as Error).message, error);
    }
  }

  add(user: NewUser | null | undefined): Promise<BasicResponse<UserRecord>> {
    return attempt(async () => {
      if (!user) return wrongIncomingData(user);
      const { login, password, fullName, shortName, imgDist, bio, email, role, lang } = user;
      const info = { fullName, shortName, imgDist, bio, email, role, lang };
      const state = UserState.ACTIVE;
      const created = await this.insert({ ...info, login: login?.toLowerCase(), password, state });
      return ok("Saving user successfully", created);
    }, whyNotAdded);
  }

  authenticate(login: string, password: string): Promise<BasicResponse<UserRecord>> {
    return attempt(async () => {
      // A request can send anything in their place.
      if (typeof login !== "string" || typeof password !== "string")
        return failure("ERROR_INVALID_ACCESS", "Auth decline");
      const user = await this.findByLogin(login);
      // The answer takes as long for a login that isn't there: nobody is to learn which ones are.
      const isRight = await passwordMatches(password, user?.password ?? (await nobodysPassword));
      if (!user) return failure("ERROR_NOT_FOUND", "Login not found");
      if (user.state !== UserState.ACTIVE || !isRight) return failure("ERROR_INVALID_ACCESS", "Auth decline");
      return ok("Auth successful", withoutPassword(user));
    }, unexpected("Catch error User.authenticate"));
  }

  /** The address of a personal link is half of a login: the caller has checked the browser's cookie. */
  authByLink(urlLink: string | undefined): Promise<BasicResponse<UserRecord>> {
    return attempt(async () => {
      if (!urlLink) return wrongIncomingData(urlLink);
      const link = await this.models.UsersAuthLinks.table.findOne({ urlLink });
      const user = link && (await this.table.findById(link.userId));
      if (user?.state !== UserState.ACTIVE) return failure("ERROR_NOT_FOUND", "User is not found in system");
      return ok("Ok", withoutPassword(user));
    }, unexpected("Catch error User.authenticate"));
  }

  /** What the session keeps. The first request may come when the database has gone, so its sender is read now. */
  async serializeUser({ id, login }: UserRecord, done: Done<SessionUser>): Promise<void> {
    await this.sender(id).then(() => done(null, { id, login, endings: this.endings.get(id) }), done);
  }

  /** After a database load the same id can be somebody else, who must not inherit the session. */
  async deserializeUser({ id, login, endings }: SessionUser, done: Done): Promise<void> {
    await this.sender(id).then((user) => {
      const isSame = user?.state === UserState.ACTIVE && user.login === login;
      done(null, isSame && endings === this.endings.get(id) && user);
    }, done);
  }

  /** The load of a whole database calls it when its transaction has ended: until then others read the old accounts. */
  forgetSenders(): void {
    this.changes++;
    this.senders.clear();
  }

  changeLanguage(user: Pick<UserRecord, "id">, lang: string): Promise<BasicResponse<UserRecord>> {
    return attempt(async () => {
      const stored = await this.table.findById(user.id);
      if (!stored) return failure("ERROR_NOT_FOUND", "User not found");
      await this.change(stored.id, { lang });
      return ok("Change language successful", withoutPassword(stored));
    }, unexpected("Change language error"));
  }

  changePassword(passwords: { old: string; new: string }, id: unknown): Promise<BasicResponse<UserRecord>> {
    return this.replacePassword(id, async (stored) => {
      if (await passwordMatches(passwords.old, stored)) return passwords.new;
      throw failure("ERROR_INVALID_ACCESS", "Password does not match");
    });
  }

  /** Whoever was logged in has to log in anew: there is no other means against a stolen password. */
  async changePasswordNotCheckOld(password: string, id: unknown): Promise<BasicResponse<UserRecord>> {
    const changed = await this.replacePassword(id, async () => password);
    if (isOk(changed)) this.endings.set(changed.data.id, (this.endings.get(changed.data.id) ?? 0) + 1);
    return changed;
  }

  /** Columns that the record lacks stay as they are. */
  changeInfo(
    info: UserInfo | null | undefined,
    id: unknown,
    opened: Opened = {},
  ): Promise<BasicResponse<UserRecord>> {
    const failed = "Change data user error";
    return attempt(async () => {
      if (!info || !id) return failure("ERROR_INVALID_PARAMETER", "ID is null. Or props.");
      const user = await this.table.findById(id);
      if (!user) return failure("ERROR_NOT_FOUND", "User not found");
      if (user.state === UserState.REMOVED) return failure("ERROR_ACCESS_DENIED", failed);
      if (isOutdated(user, opened)) return outdated();
      const { fullName, shortName, email, imgDist, role, lang } =
        user.id === builtIn.id ? { ...info, ...builtInInfo } : info;
      const values = { fullName, shortName, email, imgDist, role, lang };
      // A link that stayed behind would log in an administrator without a password.
      if (role === UserRole.ADMIN) unwrap(await this.models.UsersAuthLinks.delete(user.id));
      const changed = await this.change(user.id, values);
      if (!changed) return failure("ERROR", "Error to update data sistem user.");
      return ok("Change data user successful", withoutPassword(user));
    }, unexpected(failed));
  }

  /** Whether the built-in administrator has yet to log in, with the password that the environment gives. */
  async awaitsFirstLogin(): Promise<boolean> {
    const user = await this.findByLogin(builtIn.login);
    const password = process.env.ROOT_INITIAL_PASSWORD ?? "";
    return user?.lastAuthorization === null && passwordMatches(password, user.password);
  }

  /** Clears the link of the picture; its file is the caller's business. */
  deleteAvatar(id: unknown): Promise<BasicResponse<UserRecord>> {
    return attempt(async () => {
      if (!id) return failure("ERROR_INVALID_PARAMETER", "User id is null.");
      const user = await this.table.findById(id);
      if (!user) return failure("ERROR_NOT_FOUND", "User not found");
      const changed = await this.change(user.id, { imgDist: null }, { silent: true });
      if (!changed) return failure("ERROR", "Delete system user avatar done with error.");
      return ok("Delete system user avatar done successful", withoutPassword(user));
    }, reduceModelResponse);
  }

  checkingLogin(login: string | undefined): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (!login) return wrongIncomingData(login);
      if (await this.findByLogin(login)) return failure("ERROR_ALREADY_EXIST", LOGIN_TAKEN);
      return ok("Login is free ");
    }, reduceModelResponse);
  }

  /** One account, or all of them. */
  pullProps(id: unknown): Promise<BasicResponse<UserRecord & { password: null }>>;
  pullProps(): Promise<BasicResponse<UserRecord[]>>;
  pullProps(id?: unknown): Promise<BasicResponse<unknown>> {
    return attempt<unknown>(async () => {
      if (id === undefined || id === null)
        return ok("Pull users", (await this.table.findAll()).map(withoutPassword));
      const user = await this.table.findById(id);
      return user
        ? ok("Pull user", { ...user, password: null })
        : failure("ERROR_NOT_FOUND", "User not found");
    });
  }

  /** A page of all accounts but the caller's own. */
  pull({ limit, offset, order, whereLike }: Partial<PageQuery>, callerId: number) {
    return attempt(async () => {
      if (limit === undefined || offset === undefined || !order)
        return wrongIncomingData({ limit, offset, order }, callerId);
      const query = { limit, offset, order, whereLike };
      const others = { id: { [Op.ne]: callerId } };
      const { data, ...totals } = await this.table.page(query, sortable, others, searched);
      if (data.length === 0) return failure("ERROR_NOT_FOUND", "Empty employees list", []);
      return ok("Pull data employees", { ...totals, users: data.map(withoutPassword) });
    }, reduceModelResponse);
  }

  /** Nobody's row goes away: the account is marked as removed and loses its links. */
  delete(id: unknown): Promise<BasicResponse<number>> {
    return attempt(async () => {
      const user = await this.table.findById(id);
      if (!user) return failure("ERROR_NOT_FOUND", "No found system user.");
      if (user.login === builtIn.login)
        return failure("ERROR_NOT_DELETE_USER_ROOT", "You can not delete user Root.");
      const removal = { state: UserState.REMOVED, deletedDate: Date.now() };
      const changed = await this.change(user.id, removal);
      await this.models.UsersAuthLinks.delete(user.id);
      if (!changed) return failure("ERROR", "Delete system user done with errors.");
      return ok("Delete system user done successfuly.", changed);
    }, reduceModelResponse);
  }

  /** Leaves the memory of those who are logged in alone: no request asks for the time of its sender's login. */
  updateLastAuthorization(id: number | undefined): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (!id) return wrongIncomingData(id);
      const changed = await this.table.update({ lastAuthorization: Date.now() }, { id }, { silent: true });
      return changed ? ok("OK", changed) : failure("ERROR", "Last authorization is not updated.");
    }, reduceModelResponse);
  }

  protected override async deleteAll(): Promise<number> {
    return super.deleteAll().finally(() => this.forgetSenders());
  }

  /** Password hashes come as they were exported, so that everybody logs in as before. */
  override import(rows: UserRow[] | null | undefined): Promise<BasicResponse<UserRow[]>> {
    return super.import(
      rows?.filter(({ login }) => {
        const name = String(login ?? "").replace(/\s/g, "");
        return name && name.toLowerCase() !== builtIn.login;
      }),
    );
  }

  private async sender(id: number): Promise<UserRecord | undefined> {
    const { changes } = this;
    const known = this.senders.get(id);
    if (known) return known;
    const user = await this.table.findById(id);
    if (!user) return undefined;
    const sender = Object.freeze(withoutPassword(user));
    // What was read beside a change may be older than it.
    if (changes === this.changes) this.senders.set(id, sender);
    return sender;
  }

  /** What no editor could undo is silent, and leaves `updatedAt` alone. */
  private async change(id: number, values: Partial<UserRow>, options?: { silent: boolean }): Promise<number> {
    try {
      return await this.table.update(values, { id }, options);
    } finally {
      // This holds after a failure, too: the change may be stored all the same.
      this.changes++;
      this.senders.delete(id);
    }
  }

  private async insert({ password, ...user }: Parameters<typeof this.table.insert>[0]): Promise<UserRecord> {
    if (typeof password !== "string") throw failure("ERROR_INVALID_DATA", "The password is not a text.");
    return withoutPassword(await this.table.insert({ ...user, password: await hashPassword(password) }));
  }

  /** The id comes after the insert: given with it, the database would hand out the same id once more. */
  private insertBuiltIn(): Promise<UserRecord> {
    const password = process.env.ROOT_INITIAL_PASSWORD;
    if (!password)
      throw new Error("ROOT_INITIAL_PASSWORD is not set: there is no password for the administrator.");
    return this.table.connection.transaction(async () => {
      const user = await this.insert({
        ...builtInInfo,
        login: builtIn.login,
        password,
        lang: process.env.SYS_LANGUAGE || "ru",
        state: UserState.ACTIVE,
      });
      await this.table.update({ id: builtIn.id }, { id: user.id });
      return { ...user, id: builtIn.id };
    });
  }

  private async findByLogin(login: string): Promise<UserRow | undefined> {
    return this.table.findOne({ login: login.toLowerCase() });
  }

  private replacePassword(id: unknown, choose: (stored: string) => Promise<string>) {
    return attempt(async () => {
      const user = await this.table.findById(id);
      if (!user) return failure("ERROR_NOT_FOUND", "User not found");
      const password = await hashPassword(await choose(user.password));
      await this.change(user.id, { password }, { silent: true });
      return ok("Change password successful", withoutPassword(user));
    }, unexpected("Change password error"));
  }
}

function withoutPassword({ password, ...user }: UserRecord & { password?: string }): UserRecord {
  return user;
}

function whyNotAdded(caught: unknown): BasicResponse<never> {
  if (caught instanceof UniqueConstraintError) return failure("ERROR_ALREADY_EXIST", LOGIN_TAKEN);
  return reduceModelResponse(caught);
}
