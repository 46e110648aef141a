/*
 * Lets administrators create, list, check and delete links through which users sign in. Creating a
 * link makes two random strings: both go to the model, and the second is also stored in the
 * browser through linkCookie. The check route reads such keys back from the request to tell
 * whether a link fits the browser. Each route tests the role itself before it touches the model.
 */
import { randomString } from "../../core/linkKeys.ts";
import { UserRole } from "../../core/userRole.ts";
import { models } from "../../models/index.ts";
import type { UserLink } from "../../models/usersAuthLinks.ts";
import { isOk } from "../../utils/response.ts";
import { maybeText, optional, recordOf, text, whole } from "../frame/fields.ts";
import type { Json } from "../frame/json.ts";
import { linkKeysOf, storeLinkKey } from "../frame/linkCookie.ts";
import { idOf } from "../frame/read.ts";
import { answerTo, because, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";

export const router = createRouter();

const newLink = { userId: whole, redirectPage: optional(text), name: maybeText };

router.post(
  "/user/link/generation",
  route(
    "SYSTEM_USER",
    "USERS_LINK_GENERATION",
    { journal: "exceptions", console: "always" },
    async (request, { response }) => {
      const { body, user } = request;
      // One refusal serves a malformed body, a caller who is not an administrator and a user id
      // below 1, so the reply does not tell them apart.
      const refusal = {
        key: "ERROR_INVALID_PARAMETER",
        details: " MESSAGE: [Invalid user for link generation]",
      } as const;
      const { userId, redirectPage = "/index.html", name = null } = recordOf(body, newLink, refusal);
      if (user?.role !== UserRole.ADMIN || userId < 1) return refusal;
      // Kept apart from the string made in the next call: this one is handed to the browser once
      // the link exists.
      const cookieKey = randomString();
      const link = await models.UsersAuthLinks.add(userId, randomString(), cookieKey, redirectPage, name);
      // This status is itself a message key, so it is returned unchanged and without details.
      if (link.status === "AUTH_LINK_LIMIT_OVER_ERROR") return { key: link.status };

      const message = ` MESSAGE: [${link.message}]`;
      const details = `${message} USER_ID: [${userId}]`;
      if (isOk(link)) {
        // Done after the model has accepted the link, so a failed attempt leaves no key in the
        // browser.
        storeLinkKey(request, response, cookieKey);
        // The route journals exceptions by default, so a created link has to ask for its entry.
        return { key: "USERS_LINK_GENERATION_OK", details, data: link.data, journal: true };
      }
      const failed = answerTo(
        link,
        {
          ERROR_NOT_FOUND: ["USER_IS_NOT_IN_SYSTEM", message],
          ERROR_INVALID_PARAMETER: ["ERROR_INVALID_PARAMETER", message],
          ERROR: ["ERROR", message],
        },
        ["USERS_LINK_GENERATION_ERROR", ` ${details}`],
      );
      // Expected refusals such as an unknown user stay out of the journal; a failure that fell
      // through to the fallback key is written down.
      return { ...failed, data: null, journal: failed.key === "USERS_LINK_GENERATION_ERROR" };
    },
  ),
);

router.delete(
  "/user/link/:id",
  route(
    "SYSTEM_USER",
    "USERS_LINK_DELETE",
    { journal: "always", console: "always" },
    async ({ params, user }) => {
      const id = idOf(params.id);
      // An id of 0 is refused together with a wrong role, before the model is asked.
      if (user?.role !== UserRole.ADMIN || !id)
        return { key: "ERROR_INVALID_PARAMETER", details: " MESSAGE: [Invalid params for delete auth link]" };
      const deleted = await models.UsersAuthLinks.deleteById(id);
      return answerTo(
        deleted,
        {
          OK: "USERS_LINK_DELETE_OK",
          ERROR_NOT_FOUND: "LINK_ERROR_NOT_FOUND",
          ERROR_INVALID_PARAMETER: ["ERROR_INVALID_PARAMETER", ` MESSAGE: [${deleted.message}]`],
        },
        ["USERS_LINK_DELETE_ERROR", because(deleted)],
      );
    },
  ),
);

export type ListedLink = Json<UserLink>;

router.get(
  "/links/:id",
  route("SYSTEM_USER", "GET_USERS_LINKS", "exceptions", async ({ params, query, user }) => {
    const userId = idOf(params.id);
    if (user?.role !== UserRole.ADMIN || !userId)
      return { key: "ERROR_INVALID_PARAMETER", details: " MESSAGE: [Invalid params for get links list]" };
    const links = await models.UsersAuthLinks.getUserLink(userId);
    if (links.status === "ERROR_NOT_FOUND") return { key: "GET_LINKS_NOT_FOUND" };
    // With "not found" answered above, what remains is unexpected, and throwing leaves it to the
    // frame of the route.
    if (!isOk(links)) throw links;
    const { length } = links.data;
    // The list is not paged, so both totals equal its length: 3 links give 3 and 3. The draw value
    // goes back as it came, which lets a table match replies to its requests.
    const data = { data: links.data, recordsTotal: length, recordsFiltered: length, draw: query.draw };
    return { key: "GET_LINKS_OK", data };
  }),
);

/** Tells whether a link works in the browser that asks. */
router.get(
  "/link/check/:id",
  route("SYSTEM_USER", "GET_USERS_LINKS", "exceptions", async (request) => {
    const id = idOf(request.params.id);
    if (request.user?.role !== UserRole.ADMIN || !id) return { key: "ERROR_INVALID_PARAMETER" };
    // The search takes the id together with the keys this browser holds, so an existing link whose
    // key is absent is reported as invalid.
    const link = await models.UsersAuthLinks.findPresented({ id }, linkKeysOf(request));
    if (link.status === "ERROR_NOT_FOUND") return { key: "ERROR_INVALID_LINK" };
    if (!isOk(link)) throw link;
    return { key: "OK_VALID_LINK" };
  }),
);
