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
    return `${expression} ${direction === "DESC" ? "DESC" : "ASC"}${nulls}`;
  });
  return written.join(", ");
}

/**
 * The column at the end of a path of references. A step "PassPoints.controllerId" goes the other way, to the first
 * row there that refers to this one. PostgreSQL gives it as a text.
 */
export function reachedColumn(
  model: ModelStatic<Model>,
  [step = "", ...rest]: readonly string[],
  isSqlite: boolean,
  depth = 0,
): string {
  const here = depth === 0 ? model.tableName : `reached${depth}`;
  if (rest.length === 0) {
    if (!Object.hasOwn(model.rawAttributes, step)) throw new Error(`${model.name} has no column [${step}]`);
    const cell = `"${here}"."${step}"`;
    const type = model.rawAttributes[step]?.type;
    const isText = [DataTypes.STRING, DataTypes.TEXT, DataTypes.JSON].some((Text) => type instanceof Text);
    return isText && !isSqlite ? `${cell}::text COLLATE "C"` : cell;
  }
  const there = `reached${depth + 1}`;
  const [table = "", key] = step.includes(".") ? step.split(".") : [referredTable(model, step)];
  const next = (model.sequelize as Sequelize).model(table);
  const value = reachedColumn(next, rest, isSqlite, depth + 1);
  const from = `FROM "${table}" AS "${there}"`;
  const met = `"${there}"."${key ?? "id"}"`;
  const own = `"${here}"."${key ? "id" : step}"`;
  if (isSqlite) return `(SELECT ${value} ${from} WHERE ${met} = ${own} ORDER BY "${there}"."id" LIMIT 1)`;
  // PostgreSQL would run that for each row again. This it runs once, and looks the values up: of two the last one stays.
  const values = `jsonb_object_agg(${met}, ${value} ORDER BY "${there}"."id" DESC)`;
  return `((SELECT ${values} ${from} WHERE ${met} IS NOT NULL) ->> ${own}::text) COLLATE "C"`;
}

function referredTable(model: ModelStatic<Model>, column: string): string {
  const references = model.rawAttributes[column]?.references as { model: string };
  return references.model;
}
