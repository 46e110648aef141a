import { AsyncLocalStorage } from "node:async_hooks";
import { accessSync, constants } from "node:fs";
import { Socket } from "node:net";
import pg from "pg";
import {
  type DatabaseError,
  type QueryOptions,
  Sequelize,
  Transaction,
  type TransactionOptions,
} from "sequelize";
import { attempt, type BasicResponse, isOk, type Reduce } from "../../utils/response.ts";
import { SharedTurns } from "../../utils/sharedTurns.ts";
import { sqlite3 } from "../../utils/sqlite3.ts";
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
 * The host of a PostgreSQL can vanish without a word. Without these, whoever waits for its answer would wait for ever, and so
 * would a new connection that is never ready.
 */
const watched = {
  stream: () => new Socket().setKeepAlive(true, 10_000),
  connectionTimeoutMillis: 30_000,
};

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
    // A file that can't be used fails in the next statement, too. Without a listener such a failure ended the process.
    this.on("error", () => {});
    this.exec(settings, () => {});
  }
}

const LOAD_CACHE_KB = 256 * 1024;

interface ReadingQuery {
  options: { raw?: boolean; tableNames?: string[] };
}

interface Scope {
  /** Missing once it has ended. */
  transaction?: Transaction;
  /** What is to be told when it is stored. */
  news: (() => void)[];
}

/**
 * The open database. Statements within a transaction belong to it without being told so. There are several kinds:
 * `transaction` stores changes together, `alone` also keeps what it has read from changing meanwhile, `save` is that for the
 * body of an operation, and `snapshot` only reads.
 */
export class Connection {
  readonly sequelize: Sequelize;
  private readonly current = new AsyncLocalStorage<Scope>();
  private readonly writers = new SharedTurns();
  private readonly saves = new Turns();
  /** How often all rows have been replaced: whatever somebody has counted before then is of others. */
  replacements = 0;

  constructor(
    readonly engine: Engine,
    options: { foreignKeys?: boolean } = {},
  ) {
    this.sequelize = new Sequelize({
      ...engine,
      ...options,
      logging: false,
      ...(engine.dialect === "sqlite"
        ? // A statement that still waits after the minute of its driver has to fail, and not to wait anew.
          { dialectModule: { ...sqlite3, Database: SqliteConnection }, retry: { max: 1 } }
        : { dialectOptions: watched }),
    });
    // Before each reading statement the layer asks SQLite for the types of the columns, which plain rows don't need.
    // A short one would take twice as long.
    this.sequelize.addHook("beforeQuery", (_: QueryOptions, { options }: ReadingQuery) => {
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
   * All or nothing. Within another transaction the work joins that one. Keep it short: on SQLite nobody else can write
   * meanwhile.
   */
  async transaction<T>(work: () => Promise<T>): Promise<T> {
    return this.transactionInForce ? work() : this.write(() => this.begin(work));
  }

  /** A transaction that relies on what it finds: these run one after another, on PostgreSQL, too. */
  async alone<T>(work: () => Promise<T>): Promise<T> {
    return this.transactionInForce
      ? work()
      : this.write(() => this.saves.take("save", () => this.begin(work)));
  }

  /** The same for the body of an operation: what it has changed stays only if it answers OK. */
  save<T>(body: () => Promise<BasicResponse<T>>, reduce?: Reduce): Promise<BasicResponse<T>> {
    const work = async () => {
      const result = await body();
      if (!isOk(result)) throw result;
      return result;
    };
    return attempt(() => this.alone(work), reduce);
  }

  /** Tells it when the transaction in force is stored, or else at once: nobody may rely on what can still be undone. */
  onceStored(tell: () => void): void {
    const scope = this.current.getStore();
    if (scope?.transaction) scope.news.push(tell);
    else tell();
  }

  /**
   * Runs a statement that writes. SQLite has one writer: waiting here costs nothing, while waiting in the driver holds
   * one of its few threads, and the connection that all reads use.
   */
  async write<T>(statement: () => Promise<T>): Promise<T> {
    try {
      return await this.inTurn(statement);
    } catch (error) {
      if (this.isMended(error)) await this.reopen();
      throw error;
    }
  }

  private async inTurn<T>(statement: () => Promise<T>): Promise<T> {
    if (this.transactionInForce) return statement();
    const { replacements } = this;
    const write = () => {
      // By now the row that it is meant for can be another one.
      this.expectReplacements(replacements);
      return statement();
    };
    return this.isSqlite ? this.writers.alone(write) : this.writers.together(write);
  }

  /** Throws when there have been others since. */
  expectReplacements(known: number): void {
    if (known !== this.replacements) throw new Error("The database was replaced in the meantime.");
  }

  /**
   * Replaces what the tables hold, all or nothing. Meanwhile others read the old rows and wait with their writes, which on
   * PostgreSQL would use up its connections. `replaced` is called before anybody else can write.
   */
  async replace<T>(work: () => Promise<T>, replaced: () => void): Promise<T> {
    return this.writers.alone(async () => {
      const result = await this.begin(async () => {
        await this.useMoreMemory();
        return work();
      });
      this.replacements++;
      replaced();
      return result;
    });
  }

  /**
   * Serves the transaction in force, whose connection ends with it. With the usual two megabytes SQLite writes pages out
   * and reads them again all the time; and what it sorts needn't fit into the memory.
   */
  private async useMoreMemory(): Promise<void> {
    if (!this.isSqlite) return;
    const { sequelize, transactionInForce: transaction } = this;
    for (const setting of [`cache_size = -${LOAD_CACHE_KB}`, "temp_store = FILE"])
      await sequelize.query(`PRAGMA ${setting}`, { transaction });
  }

  /** All that the work reads is of one moment, and nobody waits for it. It can't write. */
  async snapshot<T>(work: () => Promise<T>): Promise<T> {
    const { DEFERRED } = Transaction.TYPES;
    const { REPEATABLE_READ } = Transaction.ISOLATION_LEVELS;
    return this.begin(work, this.isSqlite ? { type: DEFERRED } : { isolationLevel: REPEATABLE_READ });
  }

  /** Brings the latest writes into the file of a SQLite database, for whoever copies that alone while the server is stopped. */
  async gather(): Promise<void> {
    if (this.isSqlite) await this.sequelize.query("PRAGMA wal_checkpoint(TRUNCATE)");
  }

  /** Within a transaction: a failure undoes only this part, and the rest can go on. */
  async part<T>(work: () => Promise<T>): Promise<T> {
    const run = (statement: string) =>
      this.sequelize.query(`${statement} "part"`, { transaction: this.transactionInForce });
    await run("SAVEPOINT");
    try {
      const result = await work();
      await run("RELEASE SAVEPOINT");
      return result;
    } catch (error) {
      await run("ROLLBACK TO SAVEPOINT");
      throw error;
    }
  }

  async close(): Promise<void> {
    await this.sequelize.close();
  }

  /** Whether SQLite takes its file for one that can't be written, and it can. */
  private isMended(error: unknown): boolean {
    const { original } = error as Partial<DatabaseError>;
    if (this.engine.dialect !== "sqlite" || !original?.message.startsWith("SQLITE_READONLY")) return false;
    try {
      accessSync(this.engine.storage, constants.W_OK);
      return true;
    } catch {
      return false;
    }
  }

  /**
   * What a file was when it was opened holds for the whole process, until the connection that stays open is closed. The next
   * statement makes a new one.
   */
  private async reopen(): Promise<void> {
    const { connectionManager } = this.sequelize;
    const connection = await connectionManager.getConnection({ type: "write", useMaster: true });
    connectionManager.releaseConnection(Object.assign(connection, { uuid: "default" }));
  }

  private async begin<T>(
    work: () => Promise<T>,
    // A transaction that reads first and then writes would fail at once if somebody else wrote in between.
    options: TransactionOptions = { type: Transaction.TYPES.IMMEDIATE },
  ): Promise<T> {
    const scope: Scope = { news: [] };
    try {
      const result = await this.sequelize.transaction(options, (transaction) => {
        scope.transaction = transaction;
        return this.current.run(scope, work);
      });
      for (const tell of scope.news) tell();
      return result;
    } finally {
      // What the work left running must not write into a transaction that has ended.
      scope.transaction = undefined;
    }
  }
}
