import { promisify } from "node:util";
import { failure } from "../../utils/response.ts";
import { type Database, sqlite3 } from "../../utils/sqlite3.ts";

/** Pages that one step copies. Whoever wants to write waits no longer than for one. */
const STEP = 1000;

/** What the types of the driver lack. */
interface Backup {
  readonly pageCount: number;
  readonly remaining: number;
  step(pages: number, done: (error: Error | null, isComplete: boolean) => void): void;
  finish(done: () => void): void;
}
type Source = Database & {
  backup(destination: string, begun: (error: Error | null) => void): Backup;
};

/** Copies a SQLite database that is in use, as it is at this moment, into a new file. */
export async function copyDatabase(
  storage: string,
  destination: string,
  onProgress: (copied: number, total: number) => void,
): Promise<void> {
  const source = await open(storage);
  const run = promisify(source.exec.bind(source));
  try {
    // The moment lasts as long as this transaction reads. Without it every write would begin the copy anew.
    await run("BEGIN; SELECT 1 FROM sqlite_schema");
    const { page_size: pageSize } = await readRow<{ page_size: number }>(source, "PRAGMA page_size");
    const backup = await begin(source, destination);
    try {
      for (let isComplete = false; !isComplete; ) {
        isComplete = await new Promise<boolean>((resolve, reject) =>
          backup.step(STEP, (error, done) => (error ? reject(error) : resolve(done))),
        );
        const { pageCount, remaining } = backup;
        onProgress((pageCount - remaining) * pageSize, pageCount * pageSize);
      }
    } finally {
      await new Promise<void>((resolve) => backup.finish(resolve));
    }
  } finally {
    await close(source);
  }
  await check(destination);
}

/** A damaged database can be read for months until somebody needs the part that is gone. */
async function check(copy: string): Promise<void> {
  const database = await open(copy);
  try {
    const { quick_check: verdict } = await readRow<{ quick_check: string }>(database, "PRAGMA quick_check");
    if (verdict !== "ok") throw failure("ERROR_INVALID_DATA", `The database is damaged: ${verdict}`);
  } finally {
    await close(database);
  }
}

function close(database: Database): Promise<void> {
  return promisify(database.close.bind(database))();
}

function open(storage: string): Promise<Source> {
  return new Promise((resolve, reject) => {
    const source = new sqlite3.Database(storage, sqlite3.OPEN_READWRITE, (error) =>
      error ? reject(error) : resolve(source as Source),
    );
  });
}

function readRow<Row>(database: Database, statement: string): Promise<Row> {
  return new Promise((resolve, reject) =>
    database.get<Row>(statement, (error, row) => (error ? reject(error) : resolve(row))),
  );
}

function begin(source: Source, destination: string): Promise<Backup> {
  return new Promise((resolve, reject) => {
    const backup = source.backup(destination, (error) => (error ? reject(error) : resolve(backup)));
  });
}
