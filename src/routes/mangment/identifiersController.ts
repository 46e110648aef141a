import type { Request } from "express";
import { __ResponseAction } from "../../core/global.ts";
import { Refusal } from "../../core/outcome.ts";
import { IdentifierModeFlags } from "../../core/vantelTypes.ts";
import type { RequestedCondition } from "../../models/database/conditions.ts";
import { isOutdated, type Opened, outdated } from "../../models/database/outdated.ts";
import { RowState } from "../../models/database/removal.ts";
import type { ShortRecord } from "../../models/employee/queries.ts";
import type { IdentifierInfo, IdentifierRecord, NewIdentifier } from "../../models/identifier.ts";
import { models } from "../../models/index.ts";
import { attempt, HttpRestResponseBySM, isOk, ok, unwrap } from "../../utils/response.ts";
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
import { complete, sameColumns, strictTableRequest } from "../frame/read.ts";
import { type Answer, answerTo, because, labelled, reasonOf, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";

const IDENTIFIER = "IDENTIFIER";
const SYSTEM = "core";

export type StoredCard = Json<IdentifierRecord>;
export type { ListedIdentifier as ListedCard } from "../../models/identifier/queries.ts";
export type { HistoryEntry as CardHistoryEntry } from "../../models/identifiersLog.ts";
export type { IdentifierTypeRow as CardType } from "../../models/identifierTypes.ts";

export const router = createRouter();

const noNumber = orElse(whole, 0);

/** The card that a request is about. */
const cardOf = ({ params }: Request) => noNumber(params.id);

const about = (id: number) => labelled({ "Identifier ID": id });

/** Whoever is refused gets the whole message. */
function refused(key: Answer["key"], details = ""): Answer {
  return {
    key,
    details,
    reply: (response, message) => {
      const data = { ...message, log: undefined };
      response.status(message.code).json(new HttpRestResponseBySM({ ...message, data }));
    },
  };
}

const loginOf = ({ user }: Request) => user?.login || "-";

/** Writes into the history of a card. */
function note(request: Request, key: string, data: unknown, id: number, employeeId: number | null): void {
  __ResponseAction.identifierLog(key, data, id, loginOf(request), employeeId);
}

/* Reading. PINs never leave the server. */

router.get(
  "/identifier/:id",
  route(IDENTIFIER, "IDENTIFIER_GET", "failures", async ({ params }) => {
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

async function add(request: Request, card: NewIdentifier, done: Answer["key"]): Promise<Answer> {
  const added = await models.Identifier.createIdentifier(card);
  if (!isOk(added)) {
    const isKnown = added.status === "ERROR_ALREADY_EXIST";
    const key = isKnown ? "INDENTIFIER_ADD_ERROR_ALREADY_EXIST" : "IDENTIFIER_GUEST_ADD_ERROR";
    return { key, details: labelled(isKnown ? { STATUS: added.status } : reasonOf(added)), data: null };
  }
  const { pinCode, ...record } = added.data;
  note(request, done, record, record.id, record.employeeId);
  return { key: done, details: ` Identifier id: ${record.id}`, data: record };
}

router.post(
  "/identifier",
  route(IDENTIFIER, "IDENTIFIER_ADD", "always", (request) => {
    const card = recordOf(request.body, { number: text, ...cardFields }, "IDENTIFIER_GUEST_ADD_ERROR");
    const employeeId = card.employeeId > 0 ? card.employeeId : null;
    return add(request, { ...card, employeeId }, "IDENTIFIER_ADD_OK");
  }),
);

router.post(
  "/identifier/guest",
  route(IDENTIFIER, "IDENTIFIER_GUEST_ADD", "always", (request) => {
    const { number, identifierTypeId } = recordOf(
      request.body,
      { number: text, identifierTypeId: cardFields.identifierTypeId },
      "IDENTIFIER_GUEST_ADD_ERROR",
    );
    const card = { number, identifierTypeId, active: RowState.OFF, isGuest: true };
    return add(request, card, "IDENTIFIER_GUEST_ADD_OK");
  }),
);

router.put(
  "/identifier/:id",
  route(IDENTIFIER, "IDENTIFIER_UPDATE", "always", async (request, { journal }) => {
    const id = cardOf(request);
    const fields = { ...cardFields, isActiveInTheZone: optional(flag), updatedAt: optional(stamp) };
    const { updatedAt, ...card } = recordOf(request.body, fields, "IDENTIFIER_UPDATE_ERROR");
    const owner = card.employeeId === 0 ? undefined : await findOwner(card.employeeId, journal);
    const answer =
      owner && "key" in owner ? owner : await change(request, id, card, { updatedAt }, owner?.isGuest);
    const user = answer.user ?? loginOf(request);
    __ResponseAction.employeeLog(answer.key, card, user, card.employeeId);
    __ResponseAction.identifierLog(answer.key, card, id, user, card.employeeId);
    return answer;
  }),
);

/** Or why the card can't be given. Both are said by the system. */
async function findOwner(id: number, journal: (found: Answer) => void): Promise<ShortRecord | Answer> {
  const read = await models.Employee.readShortData(id);
  const [owner] = isOk(read) ? read.data : [];
  if (!owner) {
    const unknown = answerTo(read, {
      ERROR: ["EMPLOYEES_GET_ERROR", because(read)],
      ERROR_NOT_FOUND: "EMPLOYEES_GET_ERROR_NOT_FOUND",
    });
    return { ...unknown, user: SYSTEM };
  }
  if (owner.state === RowState.REMOVED)
    return { key: "IDENTIFIER_UPDATE_ERROR_THIS_EMPLOYEE_DELETE", user: SYSTEM };
  journal({ key: "EMPLOYEE_GET_OK", user: SYSTEM });
  return owner;
}

async function change(
  request: Request,
  id: number,
  card: IdentifierInfo & { employeeId: number },
  opened: Opened,
  isOfGuest = false,
): Promise<Answer> {
  const changed = await models.connection.save(async () => {
    const stored = unwrap(await models.Identifier.read(id));
    if (isOutdated(stored, opened)) return outdated();
    unwrap(await models.Identifier.updateIdentifierInfo(id, card));
    return ok("The card is changed", stored);
  });
  if (!isOk(changed)) {
    const refusal = ["IDENTIFIER_UPDATE_ERROR", because(changed)] as const;
    return answerTo(
      changed,
      { RECORD_UPDATE_ERROR_OUTDATED: ["RECORD_UPDATE_ERROR_OUTDATED", about(id)] },
      refusal,
    );
  }
  const former = changed.data.employeeId ?? 0;
  const { employeeId } = card;
  const given = isOfGuest ? "IDENTIFIER_ADD_TO_GUEST_OK" : "IDENTIFIER_ADD_TO_EMPLOYEE_OK";
  if (former !== employeeId) {
    if (former) note(request, "IDENTIFIER_DELETE_EMPLOYEE_OK", { ...card, employeeId: former }, id, former);
    if (employeeId) note(request, given, card, id, employeeId);
  }
  return { key: "IDENTIFIER_UPDATE_OK", details: about(id) };
}

const switches = {
  ACTIVE: {
    turn: (id: number) => models.Identifier.activate(id),
    done: "IDENTIFIER_STAT_ACTIVE_UPDATE_OK",
  },
  DISABLED: {
    turn: (id: number) => models.Identifier.disactive(id),
    done: "IDENTIFIER_STAT_DISABLED_UPDATE_OK",
  },
} as const;

router.put(
  "/identifier/:id/active",
  route(IDENTIFIER, "UPDATE_ACTIVE_IDENTIFIER", "always", async (request) => {
    const id = cardOf(request);
    const state = { active: oneOf("ACTIVE", "DISABLED") };
    const { turn, done } = switches[recordOf(request.body, state, refused("NO_ARGUMENTS_ERROR")).active];
    const turned = await turn(id);
    if (!isOk(turned)) return refused("IDENTIFIER_STAT_UPDATE_ERROR", because(turned));
    const { active, employeeId } = turned.data;
    note(request, done, { id, active }, id, employeeId);
    return { key: done, details: about(id) };
  }),
);

/* Guest cards, once they are lent. */

async function guestCard(id: number, otherwise: Answer["key"]): Promise<IdentifierRecord> {
  const read = await models.Identifier.read(id);
  if (!isOk(read)) throw new Refusal(refused("IDENTIFIER_GET_ERROR_NOT_FOUND", because(read)));
  if (!read.data.isGuest) throw new Refusal(refused(otherwise));
  return read.data;
}

async function store(card: IdentifierRecord): Promise<void> {
  // The owner 0 stands for nobody, and none at all for no change.
  const info = { ...card, employeeId: card.employeeId ?? 0 };
  const updated = await models.Identifier.updateIdentifierInfo(card.id, info);
  if (!isOk(updated)) throw new Refusal(refused("IDENTIFIER_UPDATE_ERROR", because(updated)));
}

router.put(
  "/identifier/guest/:id",
  route(IDENTIFIER, "UPDATE_GUEST_IDENTIFIER", "always", async (request) => {
    const id = cardOf(request);
    const fields = { validFrom: given, validTo: given, isActiveInTheZone: flag };
    const terms = recordOf(request.body, fields, refused("NO_ARGUMENTS_ERROR"));
    const card = { ...(await guestCard(id, "IDENTIFIER_NOT_GUEST_ERROR")), ...terms };
    await store(card);
    note(request, "GUEST_UPDATE_IDENTIFIER_OK", card, id, card.employeeId);
    return { key: "GUEST_UPDATE_IDENTIFIER_OK", details: about(id) };
  }),
);

router.delete(
  "/identifier/guest/:id",
  route(IDENTIFIER, "PICK_UP_GUEST", "always", async (request) => {
    const id = cardOf(request);
    const lent = await guestCard(id, "GUEST_ID_NOT_GUEST_ERROR");
    const back = { employeeId: null, active: RowState.OFF, validTo: Date.now(), isActiveInTheZone: false };
    const card = { ...lent, ...back };
    await store(card);
    const key = "GUEST_PICK_UP_IDENTIFIER_OK";
    __ResponseAction.employeeLog(key, { id: lent.employeeId }, loginOf(request), lent.employeeId);
    note(request, key, card, id, lent.employeeId);
    return { key, details: about(id) };
  }),
);

/* Removed cards keep their history, until they are deleted for good. */

router.delete(
  "/identifier/:id",
  route(IDENTIFIER, "IDENTIFIER_DELETE", "always", async (request) => {
    const id = cardOf(request);
    const removed = await models.Identifier.deleteIdentifier(id);
    const answer = answerTo(removed, {
      OK: ["IDENTIFIER_DELETE_OK", about(id)],
      ERROR: ["IDENTIFIER_DELETE_ERROR", about(id) + because(removed)],
    });
    note(request, answer.key, { id }, id, null);
    return answer;
  }),
);

router.put(
  "/identifier/restore/:id",
  route(IDENTIFIER, "IDENTIFIER_RESTORE", "always", async (request) => {
    const id = cardOf(request);
    const { comment } = recordOf(request.body, { comment: filled }, refused("NO_ARGUMENTS_ERROR"));
    const restored = await models.Identifier.restore(id);
    const key = isOk(restored) ? "IDENTIFIER_RESTORE_OK" : "IDENTIFIER_RESTORE_ERROR";
    note(request, key, { id, comment }, id, null);
    if (!isOk(restored)) return refused(key, because(restored));
    return { key, details: labelled({ "IDENTIFIER ID": id, COMMENT: comment }) };
  }),
);

router.delete(
  "/identifier/delete/:id",
  route(IDENTIFIER, "FULL_DELETE_IDENTIFIER", "always", async (request) => {
    const id = cardOf(request);
    const deleted = await models.Identifier.fullDeleteIdentifire(id);
    if (isOk(deleted)) return { key: "IDENTIFIER_DELETE_OK", details: about(id) };
    return { key: "IDENTIFIER_DELETE_ERROR", details: because(deleted) + about(id) };
  }),
);

/* Tables. */

const current: RequestedCondition = ["active", "!=", RowState.REMOVED];
const ofGuests: RequestedCondition = ["isGuest", "=", true];
const owned: RequestedCondition = ["employeeId", "!=", null];
const free: RequestedCondition = ["employeeId", "=", null];

/** Which cards each view shows. Any other shows all. */
const views = new Map<unknown, RequestedCondition[]>([
  ["guests", [ofGuests, current]],
  ["identifiers-guests-with-owner", [ofGuests, owned, current]],
  ["identifiers-guests-without-owner", [ofGuests, free, current]],
  ["identifiers-with-owner", [owned]],
  ["identifiers-without-owner", [free, current]],
  ["identifiers-not-active", [["active", "=", RowState.OFF]]],
  ["identifiers-active", [["active", "=", RowState.ON]]],
  ["identifiers-removed", [["active", "=", RowState.REMOVED]]],
]);

const sortedBy = new Map([
  ["employeeFullName", "Employee.fullName"],
  ...sameColumns("number", "modeType", "active", "validFrom", "validTo", "isGuest"),
]);

router.get(
  "/identifiers/filter/:argument",
  route(IDENTIFIER, "IDENTIFIERS_GET", "failures", async ({ params, query }) => {
    const answer = await pageAnswer(strictTableRequest(complete(query), sortedBy, "data"), {
      read: (page) =>
        attempt(async () => {
          const where = views.get(params.argument);
          const cards = unwrap(await models.Identifier.readOnParameter({ ...page, where }));
          return ok("Cards read", {
            // A page with rows goes without it.
            draw: undefined,
            recordsTotal: cards.qtyIdentifiersInDB,
            recordsFiltered: cards.qtyIdentifiersFilteredInDB,
            data: cards.identifiersList,
          });
        }),
      found: "IDENTIFIERS_GET_OK",
      nothing: { key: "IDENTIFIERS_GET_ERROR_NOT_FOUND", status: 200, journal: true },
      failed: ({ status }) => ({ key: "IDENTIFIERS_GET_ERROR", details: labelled({ STATUS: status }) }),
    });
    return bare(answer);
  }),
);

const historyColumns = sameColumns("time", "user", "employeeId", "codeEvent", "patternAssets");

router.get(
  "/identifier/history/:id",
  route(IDENTIFIER, "IDENTIFIER_RESTORE", "failures", async (request) => {
    const id = cardOf(request);
    const page = strictTableRequest(complete(request.query), historyColumns, "data");
    const answer = await pageAnswer(page, {
      read: (page) => models.IdentifierLog.read(id, page),
      found: "IDENTIFIER_UPDATE_OK",
      failed: (read) => refused("IDENTIFIER_UPDATE_ERROR", because(read)),
    });
    return { details: about(id), ...answer };
  }),
);
