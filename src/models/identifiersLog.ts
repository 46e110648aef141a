import { Op } from "sequelize";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { bigint, primaryKey, type Row, reference, string, text } from "./database/columns.ts";
import { ExchangeableModel, type Maybe, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, type FoundPage, isComplete, type PageQuery } from "./database/table.ts";
import { assetsText, withoutPins } from "./history/assets.ts";

const columns = {
  id: primaryKey(),
  /** The key of the system message that tells what happened. */
  codeEvent: string(),
  time: bigint(),
  /** The data of the message as JSON text. */
  patternAssets: text(),
  user: string(),
  /** Who had the card then, or got it. */
  employeeId: reference("Employees"),
  identifierId: reference("Identifiers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
type IdentifierLogRow = Row<Columns>;

const sortable = {
  time: "time",
  user: "user",
  employeeId: "employeeId",
  codeEvent: "codeEvent",
  patternAssets: "patternAssets",
} as const;

/** After these entries the card belongs to whoever they name, or to nobody. */
const given = [
  "IDENTIFIER_ADD_OK",
  "INDENTIFIER_ADD_OK",
  "IDENTIFIER_GUEST_ADD_OK",
  "IDENTIFIER_UPDATE_OK",
  "IDENTIFIER_ADD_TO_EMPLOYEE_OK",
  "IDENTIFIER_ADD_TO_GUEST_OK",
  "EMPLOYEE_IDENTIFIER_ADD_OK",
];

/** These entries name who had the card until then. */
const takenBack = ["IDENTIFIER_DELETE_EMPLOYEE_OK", "GUEST_PICK_UP_IDENTIFIER_OK", "IDENTIFIER_DELETE_OK"];

/** Somebody whose card it was at some time. */
interface FormerHolder {
  employeeId: number | null;
  /** Whether somebody has given the card or taken it back since. */
  hasChangedHands: boolean;
}

/** An entry with the person whose card it was then. */
export type HistoryEntry = Pick<IdentifierLogRow, "id" | "time" | "user" | "codeEvent" | "patternAssets"> & {
  employee: { id: number | null; fullName: string; avatar: string };
};

/** What happened to each identifier's record. */
export class IdentifierLog extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("IdentifierLogs", columns);

  add(
    codeEvent: Maybe<string>,
    patternAssets: unknown,
    identifierId: Maybe<number>,
    user: Maybe<string>,
    employeeId: Maybe<number>,
  ): Promise<BasicResponse<IdentifierLogRow>> {
    return attempt(async () => {
      if (codeEvent == null || patternAssets == null || user == null)
        return wrongIncomingData(codeEvent, patternAssets, identifierId, user, employeeId);
      const entry = { codeEvent, time: Date.now(), patternAssets: assetsText(patternAssets), user };
      const subject = { identifierId: identifierId as number, employeeId };
      // Nobody waits for an entry before the next one comes.
      const created = await this.inTurn(identifierId, () => this.table.insert({ ...entry, ...subject }));
      return ok("Create identifier log done.", created);
    }, reduceModelResponse);
  }

  /** Who had a card at an instant. What the entries don't tell is as it is now. */
  async holderAt(
    { id: identifierId, employeeId }: { id: number; employeeId: number | null },
    instant: number,
  ): Promise<FormerHolder> {
    const columns = ["codeEvent", "employeeId"] as const;
    const changes = { identifierId, codeEvent: [...given, ...takenBack] };
    const since = await this.table.find({ columns, where: { ...changes, time: { [Op.gt]: instant } } });
    if (since.length === 0) return { employeeId, hasChangedHands: false };
    const [last] = await this.table.find({
      columns,
      where: { ...changes, time: { [Op.lte]: instant } },
      order: [
        ["time", "DESC"],
        ["id", "DESC"],
      ],
      limit: 1,
    });
    const holder = last ? holderAfter(last) : employeeId;
    return { employeeId: holder, hasChangedHands: since.some((entry) => holderAfter(entry) !== holder) };
  }

  read(identifierId: number, query: Maybe<PageQuery>): Promise<BasicResponse<FoundPage<HistoryEntry>>> {
    return attempt(async () => {
      if (!isComplete(query)) return wrongIncomingData(identifierId, query);
      const { data, ...totals } = await this.table.page(query, sortable, { identifierId });
      if (data.length === 0) return failure("ERROR_NOT_FOUND", "Empty employees list", []);
      const people = await this.models.Employee.table.byId(data.map(({ employeeId }) => employeeId));
      const entries = data.map(({ id, time, user, codeEvent, patternAssets, employeeId }) => {
        const { fullName = "", imgDist } = people.get(employeeId) ?? {};
        const employee = { id: employeeId, fullName, avatar: imgDist ?? "" };
        return { id, time, user, codeEvent, patternAssets: withoutPins(patternAssets), employee };
      });
      return ok("Pull data employees", { ...totals, data: entries });
    }, reduceModelResponse);
  }
}

function holderAfter({ codeEvent, employeeId }: Pick<IdentifierLogRow, "codeEvent" | "employeeId">) {
  return takenBack.includes(codeEvent ?? "") ? null : employeeId;
}
