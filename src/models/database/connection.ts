import { AsyncLocalStorage } from "node:async_hooks";
import pg from "pg";
import { type QueryOptions, Sequelize, Transaction } from "sequelize";
import sqlite3 from "sqlite3";
import { Turns } from "../../utils/turns.ts";

export type Engine =
  | { dialect: "sqlite"; storage: string }
  | {
      dialect: "postgres";
      host?: string;
      port: number;
      database?: string;
      username?: string;
      password?: string;
    };

const INT8_OID = 20;
pg.types.setTypeParser(INT8_OID, Number);

/**
 * Every transaction opens a connection of its own, so these go with each connection. A writer waits for another
 * one up to a minute: loading a full journal takes that long.
 */
class SqliteConnection extends sqlite3.Database {
  constructor(storage: string, mode: number, opened: (error: Error | null) => void) {
    super(storage, mode, opened);
    const settings = `
      PRAGMA busy_timeout = 60000;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      PRAGMA temp_store = MEMORY;
    `;
    // A file that can't be used fails in the next statement, too. Without a listener this failure ended the process.
    this.exec(settings, () => {});
  }
}

/** The open database. Statements within `transaction` belong to it without being told so. */
export class Connection {
  readonly sequelize: Sequelize;
  private readonly current = new AsyncLocalStorage<{ transaction?: Transaction }>();
  private readonly turns = new Turns();

  constructor(
    readonly engine: Engine,
    options: { foreignKeys?: boolean } = {},
  ) {
    this.sequelize = new Sequelize({
      ...engine,
      ...options,
      logging: false,
      ...(engine.dialect === "sqlite" && { dialectModule: { ...sqlite3, Database: SqliteConnection } }),
    });
    // Before each reading statement the layer asks SQLite for the types of the columns, which plain rows don't need.
    // A short one would take twice as long.
    this.sequelize.addHook("beforeQuery", (options: QueryOptions & { tableNames?: string[] }) => {
      if (options.raw) options.tableNames = [];
    });
  }

  get isSqlite(): boolean {
    return this.engine.dialect === "sqlite";
  }

  /** The transaction that the running code belongs to. */
  get transactionInForce(): Transaction | undefined {
    return this.current.getStore()?.transaction;
  }

  /**
   * All or nothing. Within another transaction the work joins that one. Keep it short and raise no event inside:
   * on SQLite nobody else can write meanwhile.
   */
  async transaction<T>(work: () => Promise<T>): Promise<T> {
    return this.transactionInForce ? work() : this.write(() => this.begin(work));
  }

  /**
   * Runs a statement that writes. SQLite has one writer: waiting here costs nothing, while waiting in the driver holds
   * one of its few threads, and the connection that all reads use.
   */
  async write<T>(statement: () => Promise<T>): Promise<T> {
    return this.isSqlite && !this.transactionInForce ? this.turns.take("write", statement) : statement();
  }

  async close(): Promise<void> {
    await this.sequelize.close();
  }

  private async begin<T>(work: () => Promise<T>): Promise<T> {
    const scope: { transaction?: Transaction } = {};
    try {
      // A transaction that reads first and then writes would fail at once if somebody else wrote in between.
      return await this.sequelize.transaction({ type: Transaction.TYPES.IMMEDIATE }, (transaction) => {
        scope.transaction = transaction;
        return this.current.run(scope, work);
      });
    } finally {
      // What the work left running must not write into a transaction that has ended.
      scope.transaction = undefined;
    }
  }
}
