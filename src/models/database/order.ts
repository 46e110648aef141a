import { DataTypes, type Model, type ModelStatic, type OrderItem, Sequelize, type Utils } from "sequelize";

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
 * PostgreSQL sorts as SQLite does: texts by their characters' codes, empty values before all others. `filled` tells
 * that the column has no empty values; only then can the order follow an index.
 */
export function postgresOrder(
  model: ModelStatic<Model>,
  [column, direction]: OrderTerm,
  filled: boolean,
): OrderItem {
  const nulls = filled ? "" : direction === "ASC" ? " NULLS FIRST" : " NULLS LAST";
  const expression = typeof column === "string" ? postgresColumn(model, column, model.tableName) : column.val;
  return Sequelize.literal(`${expression} ${direction}${nulls}`);
}

/** The column at the end of a path of references, empty where the path ends early. */
export function reachedColumn(model: ModelStatic<Model>, path: readonly string[], isSqlite: boolean): string {
  return reach(model, path, isSqlite ? plainColumn : postgresColumn, model.tableName);
}

type WriteColumn = (model: ModelStatic<Model>, column: string, from: string) => string;

function reach(
  model: ModelStatic<Model>,
  [column = "", ...rest]: readonly string[],
  write: WriteColumn,
  from: string,
): string {
  if (rest.length === 0) return write(model, column, from);
  const references = model.rawAttributes[column]?.references as { model: string };
  const next = (model.sequelize as Sequelize).model(references.model);
  const alias = `${from}.${column}`;
  const found = `"${alias}"."id" = "${from}"."${column}"`;
  return `(SELECT ${reach(next, rest, write, alias)} FROM "${references.model}" AS "${alias}" WHERE ${found})`;
}

const plainColumn: WriteColumn = (_, column, from) => `"${from}"."${column}"`;

const postgresColumn: WriteColumn = (model, column, from) => {
  const type = model.rawAttributes[column]?.type;
  const isText = type instanceof DataTypes.STRING || type instanceof DataTypes.TEXT;
  return `"${from}"."${column}"${isText ? ' COLLATE "C"' : ""}`;
};
