import type { Log } from "../../utils/logger.ts";
import {
  attempt,
  type BasicResponse,
  ErrorFromModel,
  failure,
  ok,
  type Reduce,
} from "../../utils/response.ts";
import { Turns } from "../../utils/turns.ts";
import type { Models } from "../registry.ts";
import type { Columns, NewRow, Row } from "./columns.ts";
import type { Table, Where } from "./table.ts";

/** An argument that callers may lack; the operation then refuses to run. */
export type Maybe<T> = T | null | undefined;

/** What operations that change columns answer with. */
export type UpdateResult = [changed: number];

/** The operations around one table. */
export abstract class Model<C extends Columns> {
  private readonly turns = new Turns();

  constructor(
    /** This model uses it, and so do the others, which join its rows. Services call the operations. */
    readonly table: Table<C>,
    protected readonly models: Models,
  ) {}

  /** Inserts the rows that the table can't do without. It runs at every start, once all tables exist. */
  default?(): Promise<BasicResponse>;

  /**
   * Runs operations that look first and then write: those for the same key one after another. Within a
   * transaction nobody waits, since the one to wait for may be waiting for the transaction.
   */
  protected inTurn<T>(key: unknown, operation: () => Promise<T>): Promise<T> {
    return this.table.connection.transactionInForce ? operation() : this.turns.take(key, operation);
  }
}

/**
 * A table that takes part in the dump of the whole database, which reaches it by its model's name. All three
 * operations also run inside a transaction of their caller.
 */
export abstract class ExchangeableModel<C extends Columns> extends Model<C> {
  /** The rows that take part; unset, all of them do. */
  protected readonly exchanged?: Where<C>;

  /** Every row as it is stored, the highest id first. */
  export(): Promise<BasicResponse<Row<C>[]>> {
    return attempt(async () => {
      return ok("OK", await this.table.findAll(this.exchanged, { direction: "DESC" }));
    }, errorFromModel);
  }

  /** The same in portions, for journals that are too long for the memory. */
  exportInBlocks(): AsyncGenerator<Row<C>[]> {
    return this.table.blocks(this.exchanged, { direction: "DESC" });
  }

  /** Answers the number of rows deleted. Ids are not used again. */
  empty(): Promise<BasicResponse<number>> {
    return attempt(async () => ok("OK", await this.deleteAll()), errorFromModel);
  }

  /** Inserts the rows with their ids, all or none. */
  import(rows: Row<C>[] | null | undefined): Promise<BasicResponse<Row<C>[]>> {
    return attempt(async () => {
      if (!rows) return wrongIncomingData(rows);
      return ok("OK", await this.insertAll(rows));
    }, errorFromModel);
  }

  protected deleteAll(): Promise<number> {
    return this.table.delete(this.exchanged);
  }

  protected insertAll(rows: Row<C>[]): Promise<Row<C>[]> {
    return this.table.insertAll(rows as unknown as NewRow<C>[]);
  }
}

/**
 * Serves `attempt`, as `reduceModelResponse` does: an operation keeps to one of the two, since its callers know a failure of
 * the database by the status ERROR here, and by UNEXPTED_ERROR there.
 */
export function errorFromModel(error: unknown): BasicResponse<never> {
  return new ErrorFromModel(error as Error);
}

/** The same for operations whose callers don't log what fails. */
export function errorLoggedBy(log: Log): Reduce {
  return (error) => {
    log.error(error);
    return errorFromModel(error);
  };
}

/** The refusal of a call that lacks a required argument; its data is the list of the arguments. */
export function wrongIncomingData(...args: unknown[]): BasicResponse<never> {
  return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data.", args);
}
