/*
 * Routes for access cards: reading, adding, changing, lending to guests, removing and looking up
 * their history. Single reads go straight to the models, while changes and the filtered table go
 * through `Cards` or `GuestCards`, made per request for the caller's login. Operations wrapped in
 * `orRefused` answer a `Refusal` with the full message, and the others leave it to `route`. Some
 * field checks refuse a wrong value, while those built with `orElse` put a default in its place.
 */
import type { Request } from "express";
import { Cards } from "../../core/cards.ts";
import { GuestCards } from "../../core/guestCards.ts";
import { type Outcome, Refusal } from "../../core/outcome.ts";
import { IdentifierModeFlags } from "../../core/vantelTypes.ts";
import type { IdentifierRecord } from "../../models/identifier.ts";
import { models } from "../../models/index.ts";
import { HttpRestResponseBySM, isOk, mapped } from "../../utils/response.ts";
import {
  chosen,
  filled,
  flag,
  given,
  oneOf,
  optional,
  orElse,
  recordOf,
  stamp,
  text,
  whole,
} from "../frame/fields.ts";
import type { Json } from "../frame/json.ts";
import { bare, pageAnswer } from "../frame/list.ts";
import { complete, loginOf, sameColumns, strictTableRequest } from "../frame/read.ts";
import { type Answer, answerTo, because, labelled, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";

const IDENTIFIER = "IDENTIFIER";

export type StoredCard = Json<IdentifierRecord>;
export type { ListedIdentifier as ListedCard } from "../../models/identifier/queries.ts";
export type { HistoryEntry as CardHistoryEntry } from "../../models/identifiersLog.ts";
export type { IdentifierTypeRow as CardType } from "../../models/identifierTypes.ts";

export const router = createRouter();

const cards = (request: Request) => new Cards(models, loginOf(request));
const guestCards = (request: Request) => new GuestCards(models, loginOf(request));

/**
 * A value that is no whole number becomes 0 instead of being refused. Path ids and `employeeId`
 * both rely on this, so "abc" as an id goes on as 0.
 */
const noNumber = orElse(whole, 0);

/** The card that a request is about. */
const cardOf = ({ params }: Request) => noNumber(params.id);

/** Whoever is refused gets the whole message. */
const refused: Answer["reply"] = (response, message) => {
  // JSON leaves out undefined values, so this keeps `log` out of the reply while the rest of the
  // message goes into its data.
  const data = { ...message, log: undefined };
  response.status(message.code).json(new HttpRestResponseBySM({ ...message, data }));
};

/**
 * Wraps an operation so that its refusals reach the caller in full. The result is a handler for
 * `route`, which still gets an ordinary answer, with `refused` as the way to write it.
 */
function orRefused(operation: (request: Request) => Promise<Outcome>) {
  return async (request: Request): Promise<Answer> => {
    try {
      // The `await` is needed: if the promise were returned as it is, its rejection would pass by
      // this `catch`.
      return await operation(request);
    } catch (caught) {
      // Other errors are none of this wrapper's business and go on to `route`.
      if (!(caught instanceof Refusal)) throw caught;
      return { ...caught.outcome, reply: refused };
    }
  };
}

/* Reading. PINs never leave the server. */

router.get(
  "/identifier/:id",
  route(IDENTIFIER, "IDENTIFIER_GET", "failures", async ({ params }) => {
    // `parseInt` takes the leading digits, so "12a" reads card 12. A text that starts with none
    // gives NaN, which is passed on as undefined.
    const id = Number.parseInt(String(params.id), 10);
    const read = await models.Identifier.read(Number.isNaN(id) ? undefined : id);
    if (isOk(read)) return { key: "IDENTIFIER_GET_OK", data: read.data };
    return answerTo(read, {
      ERROR_NOT_FOUND: ["IDENTIFIER_GET_ERROR_NOT_FOUND", labelled({ "Identifier ID": params.id })],
      ERROR: ["IDENTIFIER_GET_ERROR", because(read)],
    });
  }),
);

router.get(
  "/identifiers/free",
  route(IDENTIFIER, "IDENTIFIERS_FREE_GET", "failures", async () => {
    const read = await models.Identifier.readWithout();
    if (isOk(read)) return { key: "IDENTIFIERS_FREE_GET_OK", data: read.data };
    // Having no free card is a status of its own and no failure. The 204 has no body, so the key
    // doesn't reach the caller.
    if (read.status === "SUCCESS_NO_CONTENT")
      return { key: "IDENTIFIERS_FREE_GET_ERROR_NOT_FOUND", status: 204 };
    return answerTo(read, { ERROR: ["IDENTIFIERS_FREE_GET_ERROR", because(read)] });
  }),
);

router.get(
  "/identifiers/types",
  route(IDENTIFIER, "IDENTIFIER_TYPE_GET", "failures", async () => {
    const read = await models.IdentifierType.read();
    if (isOk(read)) return { key: "IDENTIFIERS_TYPE_GET_OK", data: read.data };
    return answerTo(read, { ERROR: ["IDENTIFIERS_TYPE_GET_ERROR", because(read)] });
  }),
);

/* Adding and changing. */

const cardFields = {
  validFrom: optional(chosen(whole)),
  validTo: optional(chosen(whole)),
  identifierTypeId: orElse(optional(whole), undefined),
  /** Anything but a clear yes is a no: a 2 would count as removed, and open doors all the same. */
  active: (sent: unknown) => Number(sent === true || sent === 1),
  isGuest: optional(flag),
  modeType: orElse(whole, IdentifierModeFlags.SHORT),
  employeeId: noNumber,
};

router.post(
  "/identifier",
  route(IDENTIFIER, "IDENTIFIER_ADD", "always", (request) => {
    // The number is required here and missing from `cardFields`, because the update shares those
    // fields and takes no number.
    const fields = { number: text, ...cardFields };
    return cards(request).add(recordOf(request.body, fields, "IDENTIFIER_GUEST_ADD_ERROR"));
  }),
);

router.post(
  "/identifier/guest",
  route(IDENTIFIER, "IDENTIFIER_GUEST_ADD", "always", (request) => {
    // A guest card is added with just its number and type. Holder and dates come with the lending.
    const fields = { number: text, identifierTypeId: cardFields.identifierTypeId };
    return cards(request).addGuestCard(recordOf(request.body, fields, "IDENTIFIER_GUEST_ADD_ERROR"));
  }),
);

router.put(
  "/identifier/:id",
  route(IDENTIFIER, "IDENTIFIER_UPDATE", "always", (request) => {
    const fields = { ...cardFields, isActiveInTheZone: optional(flag), updatedAt: optional(stamp) };
    // `updatedAt` is split off because it tells which state of the card the caller saw. It goes
    // along as an option and not as one of the values to store.
    const { updatedAt, ...card } = recordOf(request.body, fields, "IDENTIFIER_UPDATE_ERROR");
    return cards(request).update(cardOf(request), card, { updatedAt });
  }),
);

/**
 * The page sends words, and the comparison below turns them into a boolean: "ACTIVE" gives true
 * and "DISABLED" false. Another word is refused by the check and doesn't count as false.
 */
const states = { active: oneOf("ACTIVE", "DISABLED") };

router.put(
  "/identifier/:id/active",
  route(
    IDENTIFIER,
    "UPDATE_ACTIVE_IDENTIFIER",
    "always",
    orRefused(async (request) => {
      const { active } = recordOf(request.body, states, "NO_ARGUMENTS_ERROR");
      return cards(request).setActive(cardOf(request), active === "ACTIVE");
    }),
  ),
);

/* Guest cards, once they are lent. */

const lendingTerms = { validFrom: given, validTo: given, isActiveInTheZone: flag };

/** Whose card the page shows. It may have been lent anew since. */
const shownHolder = { employeeId: optional(whole) };

// `/identifier/:id` matches a single segment, so it doesn't catch `/identifier/guest/7`, although
// it is registered first.
router.put(
  "/identifier/guest/:id",
  route(
    IDENTIFIER,
    "UPDATE_GUEST_IDENTIFIER",
    "always",
    orRefused(async (request) => {
      const fields = { ...lendingTerms, ...shownHolder };
      // The holder is taken out of the terms and passed on its own, since it says whose card the
      // page showed and is nothing to change.
      const { employeeId, ...terms } = recordOf(request.body, fields, "NO_ARGUMENTS_ERROR");
      return guestCards(request).prolong(cardOf(request), terms, employeeId);
    }),
  ),
);

router.delete(
  "/identifier/guest/:id",
  route(
    IDENTIFIER,
    "PICK_UP_GUEST",
    "always",
    orRefused(async (request) => {
      // This delete reads a body. The holder in it is optional, so a caller may leave it out.
      const { employeeId } = recordOf(request.body, shownHolder, "NO_ARGUMENTS_ERROR");
      return guestCards(request).takeBack(cardOf(request), employeeId);
    }),
  ),
);

/* Removed cards keep their history, until they are deleted for good. */

router.delete(
  "/identifier/:id",
  route(IDENTIFIER, "IDENTIFIER_DELETE", "always", (request) => cards(request).remove(cardOf(request))),
);

router.put(
  "/identifier/restore/:id",
  route(
    IDENTIFIER,
    "IDENTIFIER_RESTORE",
    "always",
    orRefused(async (request) => {
      // The reason is read before the card is touched, so a comment that doesn't fit stops the
      // restore.
      const { comment } = recordOf(request.body, { comment: filled }, "NO_ARGUMENTS_ERROR");
      return cards(request).restore(cardOf(request), comment);
    }),
  ),
);

// A path apart from the plain delete, which only removes the card and leaves it open to a restore.
router.delete(
  "/identifier/delete/:id",
  route(IDENTIFIER, "FULL_DELETE_IDENTIFIER", "always", (request) =>
    cards(request).deleteForGood(cardOf(request)),
  ),
);

/* Tables. */

const sortedBy = new Map([
  ["employeeFullName", "Employee.fullName"],
  ...sameColumns("number", "modeType", "active", "validFrom", "validTo", "isGuest"),
]);

// The table may be sorted by the names in `sortedBy`. The map leads from the name the page uses to
// the column, which differ for the holder: `employeeFullName` sorts by `Employee.fullName`.
router.get(
  "/identifiers/filter/:argument",
  route(IDENTIFIER, "IDENTIFIERS_GET", "failures", async (request) => {
    const { params, query } = request;
    // `read` renames the counts and rows that `list` finds to the names the table expects. An
    // empty result isn't a failure: it is answered with status 200 and asks for a journal row,
    // though this route otherwise journals failures.
    const answer = await pageAnswer(strictTableRequest(complete(query), sortedBy, "data"), {
      read: async (page) =>
        mapped(await cards(request).list(page, String(params.argument)), (found) => ({
          // A page with rows goes without the number of its request.
          draw: undefined,
          recordsTotal: found.qtyIdentifiersInDB,
          recordsFiltered: found.qtyIdentifiersFilteredInDB,
          data: found.identifiersList,
        })),
      found: "IDENTIFIERS_GET_OK",
      nothing: { key: "IDENTIFIERS_GET_ERROR_NOT_FOUND", status: 200, journal: true },
      failed: ({ status }) => ({ key: "IDENTIFIERS_GET_ERROR", details: labelled({ STATUS: status }) }),
    });
    return bare(answer);
  }),
);

/**
 * These names are the same on the page and in the table, so no mapping is needed.
 */
const historyColumns = sameColumns("time", "user", "employeeId", "codeEvent", "patternAssets");

router.get(
  "/identifier/history/:id",
  route(IDENTIFIER, "IDENTIFIER_RESTORE", "failures", async (request) => {
    const id = cardOf(request);
    const page = strictTableRequest(complete(request.query), historyColumns, "data");
    const answer = await pageAnswer(page, {
      read: (page) => models.IdentifierLog.read(id, page),
      found: "IDENTIFIER_UPDATE_OK",
      // A failed read is answered with the whole message, in the same form as a refused change.
      failed: (read) => ({ key: "IDENTIFIER_UPDATE_ERROR", details: because(read), reply: refused }),
    });
    // The answer is spread last, so its own details win: a failed read shows its reason, and other
    // answers show the card's id unless they bring details.
    return { details: labelled({ "Identifier ID": id }), ...answer };
  }),
);
