import { promisify } from "node:util";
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
    const pageSize = await readPageSize(source);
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
    await promisify(source.close.bind(source))();
  }
}

function open(storage: string): Promise<Source> {
  return new Promise((resolve, reject) => {
    const source = new sqlite3.Database(storage, sqlite3.OPEN_READWRITE, (error) =>
      error ? reject(error) : resolve(source as Source),
    );
  });
}

function readPageSize(source: Source): Promise<number> {
  return new Promise((resolve, reject) =>
    source.get<{ page_size: number }>("PRAGMA page_size", (error, row) =>
      error ? reject(error) : resolve(row.page_size),
    ),
  );
}

function begin(source: Source, destination: string): Promise<Backup> {
  return new Promise((resolve, reject) => {
    const backup = source.backup(destination, (error) => (error ? reject(error) : resolve(backup)));
  });
}
