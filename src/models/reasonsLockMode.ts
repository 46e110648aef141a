/*
 * Keeps the list of reasons for which people can be locked out, and refuses to remove one while
 * periods still refer to it. Each public method does its work inside `attempt`, which gets
 * `reduceModelResponse` as its second argument, and answers with a `BasicResponse`. How often a
 * reason is used isn't stored with it: it is counted from the rows of `EmployeesLockMode`, reached
 * through `this.models`, whenever it is needed. The refusals that several methods share are built
 * by the two functions at the end.
 */
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { primaryKey, type Row, stamps, string } from "./database/columns.ts";
import { ExchangeableModel, type Maybe, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  fullTitel: string({ required: true }),
  /** The mark in the timesheet. */
  abbreviation: string({ required: true }),
  ...stamps,
};

type Columns = typeof columns;
export type ReasonsLockModeRow = Row<Columns>;

type LockReason = Pick<ReasonsLockModeRow, "fullTitel" | "abbreviation">;

/** A reason and the number of periods that name it. Only one without any can be deleted. */
export type UsedReason = ReasonsLockModeRow & { employeesLockModeQty: number; isDelete: boolean };

/** Why people are locked out. */
export class ReasonsLockMode extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("ReasonsLockModes", columns);

  addReason(reason: Maybe<LockReason>): Promise<BasicResponse<ReasonsLockModeRow>> {
    return attempt(async () => {
      // The optional chain covers a missing reason as well as a missing title. An empty string is
      // not null and passes.
      if (reason?.fullTitel == null || reason.abbreviation == null) return wrongIncomingData(reason);
      const { fullTitel, abbreviation } = reason;
      // Only the two named fields are handed on, so an id or a stamp in the incoming object never
      // reaches the insert.
      return ok("Create reason lock done successfully", await this.table.insert({ fullTitel, abbreviation }));
    }, reduceModelResponse);
  }

  readAllData(): Promise<BasicResponse<UsedReason[]>> {
    return attempt(async () => {
      const reasons = await this.table.find();
      if (reasons.length === 0) return failure("ERROR_NOT_FOUND", "Reasons lock not found", []);
      // One grouped query serves all reasons, instead of a count for each of them.
      const groups = await this.models.EmployeesLockMode.table.groups(["reasonId"]);
      const quantities = new Map(groups.map(({ reasonId, quantity }) => [reasonId, quantity]));
      const used = reasons.map((reason) => {
        // A reason that no period names has no group at all, hence the 0. With reasons 1 and 2 and
        // the single group { reasonId: 1, quantity: 3 }, reason 1 gets 3 and isDelete false,
        // reason 2 gets 0 and true.
        const employeesLockModeQty = quantities.get(reason.id) ?? 0;
        return { ...reason, employeesLockModeQty, isDelete: employeesLockModeQty === 0 };
      });
      return ok("Get reasons lock not done", used);
    }, reduceModelResponse);
  }

  getById(id: Maybe<number>): Promise<BasicResponse<ReasonsLockModeRow>> {
    return attempt(async () => {
      const reason = await this.table.findById(id);
      if (!reason) return failure("ERROR_NOT_FOUND", "Reason lock not found");
      return ok("Get reason lock not done", reason);
    }, reduceModelResponse);
  }

  updateData(id: Maybe<number>, reason: Maybe<LockReason>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (id == null || !reason) return wrongIncomingData(id, reason);
      const { fullTitel, abbreviation } = reason;
      const changed = await this.table.update({ fullTitel, abbreviation }, { id });
      return changed ? ok("Update reason lock successfully") : unknownReason("Delete");
    }, reduceModelResponse);
  }

  /** Whether the reason can be deleted. Deleted periods name it, too. */
  usageCheck(id: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (id == null) return wrongIncomingData(id);
      // This has to come before the usage check: an id without a row would usually have no periods
      // either, and would be reported as free to delete.
      if (!(await this.table.findById(id))) return unknownReason("Check");
      if (await this.isUsed(id)) return alreadyUsed();
      return ok("Check reason lock successfully");
    }, reduceModelResponse);
  }

  delete(id: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (id == null) return wrongIncomingData(id);
      return this.table.connection.transaction(async () => {
        // Usage is counted again here, in the same transaction as the delete, so a caller needn't
        // have called `usageCheck` before.
        if (await this.isUsed(id)) return alreadyUsed();
        const deleted = await this.table.delete({ id });
        return deleted ? ok("Delete reason lock successfully.") : unknownReason("Delete");
      });
    }, reduceModelResponse);
  }

  getAll(): Promise<BasicResponse<ReasonsLockModeRow[]>> {
    return attempt(async () => ok("Get reasons lock not done", await this.table.find()), reduceModelResponse);
  }

  private async isUsed(reasonId: number): Promise<boolean> {
    return (await this.models.EmployeesLockMode.table.count({ reasonId })) > 0;
  }
}

function unknownReason(action: "Check" | "Delete") {
  return failure("ERROR_NOT_FOUND", `Not found reason lock. ${action} reason lock error.`);
}

function alreadyUsed() {
  return failure("ERROR_ALREADY_ASSIGNED", " Check reason lock successfully. Reason lock already in use  ");
}
