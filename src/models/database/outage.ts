import { setTimeout as delay } from "node:timers/promises";
import { BaseError, ValidationError } from "sequelize";
import { type BasicResponse, BasicResponseFromError } from "../../utils/response.ts";

/** SQL states of data, constraints and statements, and what SQLite calls them. */
const ABOUT_STATEMENT = /^(22|23|42)|^SQLITE_(ERROR|CONSTRAINT|MISMATCH|TOOBIG|RANGE)$/;

/**
 * Whether an operation has failed since the database is full, locked or gone. The same can work later, while a statement
 * that is refused for what it says never will.
 */
export function isOutage({ data }: BasicResponse): boolean {
  if (!(data instanceof BaseError) || data instanceof ValidationError) return false;
  const { original } = data as { original?: { code?: string } };
  return !ABOUT_STATEMENT.test(original?.code ?? "");
}

const PAUSE_MS = 1000;

/** Does what nothing can go on without. While the database is away it tries again. */
export async function outlast<T>(work: () => Promise<T>): Promise<T> {
  while (true) {
    try {
      return await work();
    } catch (caught) {
      if (!isOutage(new BasicResponseFromError(caught))) throw caught;
    }
    await delay(PAUSE_MS);
  }
}
