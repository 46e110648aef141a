/*
 * Appends events to an employee's log and reads them back one page at a time. A new entry is
 * checked, stamped with the current time, has its data turned into text, and is then inserted
 * under `inTurn` with the employee's id as the key. Reading narrows the page to one employee and
 * cuts the rows down to what a history list shows, so the message data stays behind.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { bigint, primaryKey, type Row, reference, string, text } from "./database/columns.ts";
import { ExchangeableModel, type Maybe, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, type FoundPage, isComplete, type PageQuery } from "./database/table.ts";
import { assetsText } from "./history/assets.ts";

const columns = {
  id: primaryKey(),
  /** The key of the system message that tells what happened. */
  codeEvent: string(),
  time: bigint(),
  /** The data of the message as JSON text. */
  patternAssets: text(),
  user: string(),
  employeeId: reference("Employees"),
};

type Columns = typeof columns;
type EmployeeLogRow = Row<Columns>;

export type HistoryEntry = Pick<EmployeeLogRow, "time" | "user" | "codeEvent">;

/** What happened to each employee's record. */
export class EmployeeLog extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("EmployeeLogs", columns);

  add(
    codeEvent: Maybe<string>,
    patternAssets: unknown,
    user: Maybe<string>,
    employeeId: Maybe<number>,
  ): Promise<BasicResponse<EmployeeLogRow>> {
    return attempt(async () => {
      // This comes before the other checks and refuses 0 as well as null, so a call that lacks
      // both the id and the event gets ERROR_NOT_READY.
      if (!employeeId) return failure("ERROR_NOT_READY", "Variable is not initialized.");
      if (codeEvent == null || patternAssets == null || user == null)
        return wrongIncomingData(codeEvent, patternAssets, user, employeeId);
      // The time is taken before the insert gets its turn, so it tells when the entry was asked
      // for.
      const entry = { codeEvent, time: Date.now(), patternAssets: assetsText(patternAssets) };
      // Nobody waits for an entry before the next one comes.
      const created = await this.inTurn(employeeId, () => this.table.insert({ ...entry, user, employeeId }));
      return ok("Create employee log done.", created);
    }, reduceModelResponse);
  }

  read(employeeId: Maybe<number>, query: Maybe<PageQuery>): Promise<BasicResponse<FoundPage<HistoryEntry>>> {
    return attempt(async () => {
      if (employeeId == null || !isComplete(query)) return wrongIncomingData(employeeId, query);
      const sortable = { time: "time", user: "user", codeEvent: "codeEvent" } as const;
      const { data, ...totals } = await this.table.page(query, sortable, { employeeId });
      // Only the rows of the requested page are looked at here, not the totals.
      if (data.length === 0) return failure("ERROR_NOT_FOUND", "Empty events list", []);
      const entries = data.map(({ time, user, codeEvent }) => ({ time, user, codeEvent }));
      return ok("Pull employees data", { ...totals, data: entries });
    }, reduceModelResponse);
  }
}
