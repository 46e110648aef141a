/*
 * Serves the signed-in user's own account and the administration of all accounts. Routes for one's
 * own account take the id from the request's user, the others take it from the path. Changes to
 * account fields run through changeAccount, which ties the picture to the database update, and
 * updateAnswer turns the result into a message. Passwords have model calls of their own.
 */
import { Pictures } from "../core/pictures.ts";
import { defaultGroupsList } from "../core/roleMenus.ts";
import type { Opened } from "../models/database/outdated.ts";
import { models } from "../models/index.ts";
import { builtIn, type UserInfo, type UserRecord } from "../models/user.ts";
import type { UploadedPicture } from "../utils/fileSystem.ts";
import { type BasicResponse, isOk, mapped } from "../utils/response.ts";
import { maybeShort, maybeText, optional, part, picture, recordOf, stamp, text } from "./frame/fields.ts";
import type { Json } from "./frame/json.ts";
import { bare, pageAnswer } from "./frame/list.ts";
import { complete, idOf, tableRequest } from "./frame/read.ts";
import { type Answer, answerTo, because, route, withStatus } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const SYSTEM_USER = "SYSTEM_USER";

const pictures = new Pictures("user-avatar");

/**
 * Shared by the cabinet, the edit and the add routes. Role is left out because the cabinet must
 * not accept it; the other two add it themselves.
 */
const accountFields = { fullName: maybeShort, shortName: maybeShort, email: maybeShort, lang: maybeShort };

export const router = createRouter();

router.get(
  "/user/language",
  route(SYSTEM_USER, "LANGUAGE_GET", "exceptions", ({ user }) => ({
    key: "LANG_USER_GET_OK",
    data: { lang: user?.lang },
  })),
);

router.get(
  "/user/menu",
  route(SYSTEM_USER, "LANGUAGE_GET", "exceptions", ({ user }) => menuOf(user?.role)),
);

router.get(
  "/user/menu/role/:role",
  route(SYSTEM_USER, "LANGUAGE_GET", "exceptions", ({ params }) => menuOf(params.role)),
);

/**
 * Starts with a space because details are appended to the message text: about(7) gives " USER ID:
 * [7]".
 */
function about(id: unknown): string {
  return ` USER ID: [${id}]`;
}

/**
 * Maps the result of an account change to a message. The last argument replaces the text for an
 * unexpected failure, which otherwise names the user id before the reason.
 */
function updateAnswer(
  id: unknown,
  changed: BasicResponse,
  unexpected = about(id) + because(changed),
): Answer {
  return answerTo(changed, {
    OK: ["SYSTEM_USER_UPDATE_OK", `${about(id)} `],
    ERROR: ["SYSTEM_USER_UPDATE_ERROR", about(id) + because(changed)],
    ERROR_ACCESS_DENIED: ["SYSTEM_USER_UPDATE_ERROR_THIS_USER_REMOVED", `${about(id)} `],
    ERROR_NOT_FOUND: ["SYSTEM_USER_UPDATE_ERROR_NOT_FOUND", `${about(id)} `],
    RECORD_UPDATE_ERROR_OUTDATED: ["RECORD_UPDATE_ERROR_OUTDATED", about(id)],
    UNEXPTED_ERROR: ["DEFAULT_MESSAGE", unexpected],
  });
}

/** The built-in account has no picture. */
function changeAccount(
  id: number | undefined,
  info: UserInfo,
  picture: UploadedPicture | null | undefined,
  opened?: Opened,
) {
  // The update is passed as a callback, so Pictures supplies the picture's name for the row and
  // gets to see whether the update succeeded.
  const change = (imgDist?: string) => models.User.changeInfo({ ...info, imgDist }, id, opened);
  return pictures.replace(id, id === builtIn.id ? null : picture, change);
}

/**
 * Both ways of removing a picture end here. A missing account and an invalid id share one answer,
 * and other results are worded like any account change.
 */
async function withoutPicture(id: number): Promise<Answer> {
  const changed = await pictures.remove(id, () => models.User.deleteAvatar(id));
  if (changed.status === "ERROR_NOT_FOUND" || changed.status === "ERROR_INVALID_PARAMETER")
    return { key: "ERROR_INVALID_DATA", details: " MESSAGE: [Get info by user done with error.]" };
  return updateAnswer(id, changed);
}

function menuOf(role: unknown): Answer {
  // A role without a menu gives null under the OK key, not an error.
  return { key: "LANG_USER_GET_OK", data: defaultGroupsList.get(role) ?? null };
}

/* One's own account. A role is changed by administrators alone. */

router.put(
  "/user/password",
  route(SYSTEM_USER, "PASSWORD_UPDATE_CABINET", "always", async ({ body, user }) => {
    const passwords = part({ old: text, new: text });
    const { password } = recordOf(body, { password: passwords }, "PASSWORD_CHANGE_ERROR");
    // The id comes from the signed-in user and the old password goes along, so a wrong one ends in
    // ERROR_INVALID_ACCESS below.
    const changed = await models.User.changePassword(password, user?.id);
    return answerTo(changed, {
      OK: ["PASSWORD_CHANGE_OK", about(user?.id)],
      ERROR: ["PASSWORD_CHANGE_ERROR", about(user?.id) + because(changed)],
      ERROR_NOT_FOUND: ["SYSTEM_USER_PASSWORD_UPDATE_ERROR_NOT_FOUND", about(user?.id)],
      ERROR_INVALID_ACCESS: ["PASSWORD_CHANGE_ERROR_OLD_PASSWORD", about(user?.id)],
      UNEXPTED_ERROR: ["DEFAULT_MESSAGE", about(user?.id) + because(changed)],
    });
  }),
);

router.put(
  "/user/info",
  route(SYSTEM_USER, "USERS_INFO_UPDATE_CABINET", "always", async ({ body, user }) => {
    const fields = { ...accountFields, avatar: picture };
    // The picture is split off because it goes through Pictures, while the rest goes to the model
    // as it is.
    const { avatar, ...info } = recordOf(body, fields, "SYSTEM_USER_UPDATE_ERROR_INVALID_DATA");
    return updateAnswer(user?.id, await changeAccount(user?.id, info, avatar));
  }),
);

router.get(
  "/user",
  route(SYSTEM_USER, "USERS_INFO_GET_CABINET", "exceptions", ({ user }) => ({
    key: "SYSTEM_USER_GET_OK",
    data: ownAccount(user),
  })),
);

export type OwnAccount = ReturnType<typeof ownAccount>;

/**
 * Empty strings become null as well as missing values, so the client has one form of "not set" to
 * handle.
 */
function ownAccount(user: Express.User | undefined) {
  return {
    user: user?.login || null,
    fullName: user?.fullName || null,
    shortName: user?.shortName || null,
    email: user?.email || null,
    imgDist: user?.imgDist || null,
    role: user?.role || null,
  };
}

router.delete(
  "/user/avatar/delete",
  route(SYSTEM_USER, "USERS_AVATAR_DELETE", "always", ({ user }) => withoutPicture(user?.id ?? 0)),
);

/* Everybody's accounts. */

router.delete(
  "/user/avatar/delete/:id",
  route(SYSTEM_USER, "USERS_AVATAR_DELETE", "always", ({ params }) => withoutPicture(idOf(params.id))),
);

/**
 * Maps the column names of the screen to those of the model. Two differ: avatar sorts by id and
 * name sorts by login.
 */
const sortColumns = new Map([
  ["id", "id"],
  ["avatar", "id"],
  ["name", "login"],
  ["email", "email"],
  ["role", "role"],
  ["lang", "lang"],
] as const);

router.get(
  "/users",
  route(SYSTEM_USER, "SYSTEM_USERS_GET", "failures", async ({ query, user }) => {
    const answer = await pageAnswer(tableRequest(complete(query), sortColumns), {
      // Reshapes the model's result for the table: users become rows under data, and the totals
      // beside them are kept.
      read: async (page) =>
        mapped(await models.User.pull(page, user?.id ?? 0), ({ users, ...totals }) => ({
          ...totals,
          data: users.map(tableRow),
        })),
      found: "SYSTEM_USER_GET_OK",
      failed: (pulled) => ({ key: "SYSTEM_USER_GET_ERROR", details: withStatus(pulled) }),
    });
    return bare(answer);
  }),
);

export type ListedAccount = ReturnType<typeof tableRow>;

/**
 * The opposite of ownAccount: values that are not set become empty strings here. The three names
 * are grouped under one cell.
 */
function tableRow(user: UserRecord) {
  return {
    id: user.id,
    avatar: user.imgDist || "",
    email: user.email || "",
    role: user.role || "",
    lang: user.lang || "",
    state: user.state,
    lastAuthorization: user.lastAuthorization || "",
    deletedDate: user.deletedDate || "",
    name: { fullName: user.fullName || "", shortName: user.shortName || "", login: user.login },
  };
}

export type EditedAccount = Json<UserRecord>;

// Express tries routes in the order they were added, so /user/language and /user/menu must stay
// above this pattern, or they would be read as ids. The same holds for PUT with /user/password and
// /user/info.
router.get(
  "/user/:id",
  route(SYSTEM_USER, "SYSTEM_USER_GET", "failures", async ({ params }) => {
    const user = await models.User.pullProps(idOf(params.id));
    if (isOk(user)) return { key: "SYSTEM_USER_GET_OK", data: user.data };
    return answerTo(user, {
      ERROR_NOT_FOUND: ["SYSTEM_USER_GET_ERROR_NOT_FOUND", `${about(params.id)} `],
    });
  }),
);

router.put(
  "/user/:id",
  route(SYSTEM_USER, "SYSTEM_USER_UPDATE", "always", async ({ params, body, user }, { journal }) => {
    // The account is looked up before the body is read, so an unknown id is reported as not found
    // even when the body is bad too.
    const stored = await models.User.pullProps(idOf(params.id));
    if (!isOk(stored)) return answerTo(stored, { ERROR_NOT_FOUND: "SYSTEM_USER_GET_ERROR_NOT_FOUND" });
    const { id } = stored.data;
    const ofAccount = { ...accountFields, role: maybeText, avatarUser: picture, password: maybeText };
    const fields = { ...ofAccount, updatedAt: optional(stamp) };
    const sent = recordOf(body, fields, "SYSTEM_USER_UPDATE_ERROR_INVALID_DATA");
    const { avatarUser, password, updatedAt, ...info } = sent;
    // The updatedAt that the client sends back travels as the opened state, against which an
    // outdated edit can be answered with RECORD_UPDATE_ERROR_OUTDATED.
    const changed = await changeAccount(id, info, avatarUser, { updatedAt });
    const answer = updateAnswer(id, changed, because(changed));
    // The answer about the password may take the place of this one below, so the account change is
    // put in the journal now.
    journal(answer);
    // The password is replaced after the account change succeeded, and not at all when it is empty
    // or the account is one's own. One's own password goes through /user/password, which asks for
    // the old one.
    if (!isOk(changed) || !password || id === user?.id) return answer;
    const replaced = await models.User.changePasswordNotCheckOld(password, id);
    return answerTo(replaced, {
      OK: ["PASSWORD_CHANGE_OK", `${about(id)} `],
      ERROR: ["PASSWORD_CHANGE_ERROR", about(id) + because(replaced)],
      ERROR_NOT_FOUND: ["SYSTEM_USER_PASSWORD_UPDATE_ERROR_NOT_FOUND", `${about(id)} `],
      UNEXPTED_ERROR: ["DEFAULT_MESSAGE", because(replaced)],
    });
  }),
);

router.post(
  "/user",
  route(SYSTEM_USER, "SYSTEM_USER_ADD", "always", async ({ body }) => {
    // Login and password are required here, while the edit route has no login field and an
    // optional password.
    const fields = { ...accountFields, login: text, password: text, role: maybeText, avatarUser: picture };
    const sent = recordOf(body, fields, "SYSTEM_USER_ADD_ERROR_INVALID_DATA");
    const { avatarUser, ...account } = sent;
    const { login } = account;
    // Used twice, because a login that was free at the check can be taken by the time the row is
    // added.
    const taken = ["SYSTEM_USER_ADD_ERROR_ALREADY_EXIST", ` USER LOGIN: [${login}] `] as const;
    const checked = await models.User.checkingLogin(login);
    // Without the database nobody can tell whose login it is.
    if (checked.status === "UNEXPTED_ERROR") throw checked;
    // The map is empty, so each remaining failure of the check falls back to the answer that the
    // login is taken.
    if (!isOk(checked)) return answerTo(checked, {}, taken);
    // The picture is stored first because the new row holds its name.
    const imgDist = await pictures.store(avatarUser);
    const added = await models.User.add({ ...account, imgDist });
    if (isOk(added)) return { key: "SYSTEM_USER_ADD_OK", details: `System user id: ${added.data.id}` };
    // No row refers to the picture now, so it would be left behind without this.
    await pictures.delete(imgDist);
    return answerTo(added, {
      ERROR_ALREADY_EXIST: taken,
      ERROR_INVALID_DATA: ["SYSTEM_USER_ADD_ERROR_INVALID_DATA", because(added)],
      ERROR: ["SYSTEM_USER_ADD_ERROR", because(added)],
    });
  }),
);

router.delete(
  "/user/:id",
  route(SYSTEM_USER, "SYSTEM_USER_DELETE", "always", async ({ params }) => {
    const removed = await models.User.delete(idOf(params.id));
    return answerTo(removed, {
      OK: ["SYSTEM_USER_DELETE_OK", `${about(params.id)} `],
      ERROR_NOT_FOUND: ["SYSTEM_USER_GET_ERROR_NOT_FOUND", `${about(params.id)} `],
      ERROR_NOT_DELETE_USER_ROOT: "SYSTEM_USER_DELETE_ERROR_USER_ROOT",
      ERROR: ["SYSTEM_USER_DELETE_ERROR", about(params.id) + because(removed)],
    });
  }),
);
