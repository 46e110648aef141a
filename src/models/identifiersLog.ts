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
  /** Who had it or got it then. */
  employeeId: reference("Employees"),
  identifierId: reference("Identifiers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
export type IdentifierLogRow = Row<Columns>;

const sortable = {
  time: "time",
  user: "user",
  employeeId: "employeeId",
  codeEvent: "codeEvent",
  patternAssets: "patternAssets",
} as const;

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
