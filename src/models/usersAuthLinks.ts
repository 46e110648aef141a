import { createHash } from "node:crypto";
import { UserRole } from "../core/userRole.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { primaryKey, type Row, reference, stamps, string } from "./database/columns.ts";
import { ExchangeableModel, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable } from "./database/table.ts";
import { UserState } from "./user.ts";

const columns = {
  id: primaryKey(),
  userId: reference("Users", { required: true, onDelete: "CASCADE" }),
  urlLink: string(),
  /** The digest of the key that the browser holds; earlier versions stored the key itself. */
  cookie: string(),
  name: string(),
  redirectPage: string(),
  userAgentInfo: string(),
  ...stamps,
};

type Columns = typeof columns;
type UsersAuthLinksRow = Row<Columns>;

/** A link as everything outside of the model sees it. */
export type UserLink = Omit<UsersAuthLinksRow, "cookie">;

/** The most links that a user can have. */
const LINK_LIMIT = 10;

/**
 * Personal login links. A link logs its user in without a password, in the one browser that holds the link's
 * cookie.
 */
export class UsersAuthLinks extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("UsersAuthLinks", columns, ["urlLink"]);

  add(
    userId: number,
    urlLink: string,
    cookieKey: string,
    redirectPage: string,
    name?: string | null,
    userAgentInfo?: string | null,
  ): Promise<BasicResponse<UserLink>> {
    // Two at once could both find room for the last link.
    return this.inTurn(userId, () =>
      attempt(async () => {
        if (!userId || !urlLink || !cookieKey || !redirectPage)
          return wrongIncomingData(userId, redirectPage);
        if ((await this.table.count({ userId })) >= LINK_LIMIT)
          return failure("AUTH_LINK_LIMIT_OVER_ERROR", "The user has as many links as there can be.");
        const user = await this.models.User.table.findById(userId);
        if (!user || user.state === UserState.REMOVED)
          return failure("ERROR_NOT_FOUND", "User not found in DB or user is removed.");
        if (user.role === UserRole.ADMIN)
          return failure("ERROR", "Generation auth link for administrator is imposible.");
        const cookie = digestOf(cookieKey);
        const link = await this.table.insert({ userId, urlLink, cookie, redirectPage, name, userAgentInfo });
        return ok("Create user auth link done successfully.", withoutCookie(link));
      }, reduceModelResponse),
    );
  }

  getUserLink(userId: number): Promise<BasicResponse<UserLink[]>> {
    return attempt(async () => {
      if (!userId) return wrongIncomingData(userId);
      const links = await this.table.findAll({ userId });
      if (links.length === 0) return failure("ERROR_NOT_FOUND", "User auth link not found.");
      return ok("User auth link get successfully.", links.map(withoutCookie));
    }, reduceModelResponse);
  }

  /** The link, provided that its cookie key is among those of the browser which asks. */
  findPresented(link: { id: number } | { urlLink: string }, cookieKeys: readonly string[]) {
    return attempt(async () => {
      const found = await this.table.findOne(link);
      for (const key of cookieKeys)
        if (found && (await this.matches(found, key))) return ok("OK", withoutCookie(found));
      return failure("ERROR_NOT_FOUND", "User auth link not found.");
    }, reduceModelResponse);
  }

  delete(userId: number | undefined): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (!userId) return wrongIncomingData(userId);
      await this.table.delete({ userId });
      return ok("Delete user auth links done successfully.");
    }, reduceModelResponse);
  }

  deleteById(id: number): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (!id) return wrongIncomingData(id);
      const deleted = await this.table.delete({ id });
      if (!deleted) return failure("ERROR_NOT_FOUND", "Link is not found.");
      return ok("Delete user auth link done successfully.");
    }, reduceModelResponse);
  }

  /** A key stored in the clear by an earlier version gives way to its digest at its first use. */
  private async matches({ id, cookie }: UsersAuthLinksRow, key: string): Promise<boolean> {
    const digest = digestOf(key);
    if (cookie === null || isDigest(cookie)) return cookie === digest;
    if (cookie !== key) return false;
    await this.table.update({ cookie: digest }, { id });
    return true;
  }
}

function digestOf(key: string): string {
  return createHash("sha256").update(key).digest("hex");
}

function isDigest(cookie: string): boolean {
  return /^[0-9a-f]{64}$/.test(cookie);
}

function withoutCookie({ cookie, ...link }: UsersAuthLinksRow): UserLink {
  return link;
}
