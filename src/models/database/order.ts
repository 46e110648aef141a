import { DataTypes, type Model, type ModelStatic, type Sequelize, type Utils } from "sequelize";

export type Direction = "ASC" | "DESC";

/** The name of a column, or an expression. */
export type OrderTerm<Name extends string = string> = [Name | Utils.Literal, Direction];

/** What callers ask for: each term is a path to a column and a direction, as in ["Identifier", "number", "desc"]. */
export type RequestedOrder = readonly (readonly string[])[];

/** `sortable` maps the allowed paths, joined by dots, to columns. Terms with another path are left out. */
export function allowedOrder<Column>(
  order: RequestedOrder,
  sortable: Readonly<Record<string, Column>>,
): [Column, Direction][] {
  return order.flatMap((term) => {
    const direction = term.at(-1)?.toUpperCase();
    if (direction !== "ASC" && direction !== "DESC") throw new Error(`Unknown sort direction [${direction}]`);
    const path = term.slice(0, -1).join(".");
    return Object.hasOwn(sortable, path) ? [[sortable[path] as Column, direction]] : [];
  });
}

/**
 * The terms as SQL. PostgreSQL sorts as SQLite does: texts by their characters' codes, empty values before all
 * others. It can follow an index only without the latter, so `filled` tells where the first term has no empty ones.
 */
export function orderText(
  model: ModelStatic<Model>,
  terms: readonly OrderTerm[],
  isSqlite: boolean,
  filled = false,
): string {
  const written = terms.map(([column, direction], position) => {
    const isFilled = isSqlite || column === "id" || (position === 0 && filled);
    const nulls = isFilled ? "" : direction === "ASC" ? " NULLS FIRST" : " NULLS LAST";
    const expression = typeof column === "string" ? reachedColumn(model, [column], isSqlite) : column.val;
    return `${expression} ${direction}${nulls}`;
  });
  return written.join(", ");
}

/** The column at the end of a path of references, empty where the path ends early. */
export function reachedColumn(
  model: ModelStatic<Model>,
  [column = "", ...rest]: readonly string[],
  isSqlite: boolean,
  from = model.tableName,
): string {
  const cell = `"${from}"."${column}"`;
  const { type, references } = model.rawAttributes[column] ?? {};
  if (rest.length === 0) {
    const isText = type instanceof DataTypes.STRING || type instanceof DataTypes.TEXT;
    return isText && !isSqlite ? `${cell} COLLATE "C"` : cell;
  }
  const { model: table } = references as { model: string };
  const next = (model.sequelize as Sequelize).model(table);
  const alias = `${from}.${column}`;
  const value = reachedColumn(next, rest, isSqlite, alias);
  return `(SELECT ${value} FROM "${table}" AS "${alias}" WHERE "${alias}"."id" = ${cell})`;
}
