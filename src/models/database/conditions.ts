import { Op, Sequelize } from "sequelize";
import { wholeNumber } from "../../utils/numbers.ts";

/** A condition that a caller names: a column, an operator and a value. */
export type RequestedCondition = readonly [column: string, operator: string, value: unknown];

const operators = new Map([
  ["=", Op.eq],
  ["!=", Op.ne],
  [">", Op.gt],
  [">=", Op.gte],
  ["<=", Op.lte],
]);

/** All of them together. Those on other columns than the allowed ones, or with another operator, are left out. */
export function allowedConditions(
  conditions: readonly RequestedCondition[] | null | undefined,
  allowed: readonly string[],
) {
  const kept = (conditions ?? []).flatMap(([column, name, value]) => {
    const operator = operators.get(name);
    return operator && allowed.includes(column) ? [{ [column]: { [operator]: value ?? null } }] : [];
  });
  return { [Op.and]: kept };
}

export const matchesNothing = { [Op.in]: [] };

/**
 * The values of conditions come from outside, too. In a column of whole numbers one that is no whole number matches no
 * row, where PostgreSQL would fail, and a list goes as one array value, however long it is. Elsewhere a text with a NUL
 * character matches none: SQLite would take it for the end of the statement.
 */
export class Conditions {
  constructor(
    private readonly wholeNumberColumns: ReadonlySet<unknown>,
    private readonly isSqlite: boolean,
  ) {}

  of(where: unknown): unknown {
    if (Array.isArray(where)) return where.map((part) => this.of(part));
    if (!isPlain(where)) return where;
    return Object.fromEntries(
      Reflect.ownKeys(where).map((name) => {
        const value = where[name];
        if (name === Op.and || name === Op.or) return [name, this.of(value)];
        return [name, this.wholeNumberColumns.has(name) ? this.onWholeNumbers(value) : onText(value)];
      }),
    );
  }

  private onWholeNumbers(value: unknown): unknown {
    if (Array.isArray(value)) return this.anyOf(value);
    if (typeof value === "object") return value;
    return wholeNumber(value) ?? matchesNothing;
  }

  private anyOf(values: unknown[]): unknown {
    const list = values.map(wholeNumber).filter((number) => number !== undefined);
    const rows = this.isSqlite ? `value FROM json_each('[${list}]')` : `unnest('{${list}}'::bigint[])`;
    return { [Op.in]: Sequelize.literal(`(SELECT ${rows})`) };
  }
}

function onText(value: unknown): unknown {
  return typeof value === "string" && value.includes("\0") ? matchesNothing : value;
}

function isPlain(value: unknown): value is Record<PropertyKey, unknown> {
  return value !== null && typeof value === "object" && Object.getPrototypeOf(value) === Object.prototype;
}
