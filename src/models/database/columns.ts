import {
  DataTypes,
  type ModelAttributeColumnOptions,
  type ModelAttributeColumnReferencesOptions,
  type ModelValidateOptions,
} from "sequelize";
import { wholeNumber } from "../../utils/numbers.ts";

/**
 * A column as the database layer takes it, with two facts for the compiler: what its cells hold, and whether a
 * new row must bring a value.
 */
export interface Column<Cell = unknown, Needed extends boolean = boolean>
  extends ModelAttributeColumnOptions {
  readonly cell?: Cell;
  readonly needed?: Needed;
}

/** Every table has an id. */
export type Columns = Record<string, Column> & { id: Column<number, false> };

export type Row<C extends Columns> = {
  -readonly [Name in keyof C]: C[Name] extends Column<infer Cell> ? Cell : never;
};

type NeededNames<C extends Columns> = {
  [Name in keyof C]: C[Name] extends Column<unknown, true> ? Name : never;
}[keyof C];

export type NewRow<C extends Columns> = Partial<Row<C>> & Pick<Row<C>, NeededNames<C>>;

/** Given a value, answers why it can't be stored. */
type Refuse = (value: unknown) => string | undefined;

interface Options {
  /** Null is refused. */
  required?: boolean;
  default?: unknown;
  unique?: boolean;
  refuse?: Refuse;
}

type ColumnOf<Cell, O extends Options> = Column<
  O["required"] extends true ? Cell : Cell | null,
  O["required"] extends true ? (O extends { default: unknown } ? false : true) : false
>;

function column<Cell>(type: ModelAttributeColumnOptions["type"], misfit?: Refuse) {
  return <const O extends Options = Options>(options?: O): ColumnOf<Cell, O> => ({
    type,
    allowNull: !options?.required,
    ...(options && "default" in options && { defaultValue: options.default }),
    ...(options?.unique && { unique: true }),
    ...((options?.refuse ?? misfit) && { validate: refusing(options, misfit) }),
  });
}

function refusing({ refuse, required }: Options = {}, misfit?: Refuse): ModelValidateOptions {
  const reasonForNull = required && refuse?.(null);
  return {
    ...(reasonForNull && { notNull: { msg: reasonForNull } }),
    refuse: (value: unknown) => {
      const reason = refuse?.(value) ?? (value == null ? undefined : misfit?.(value));
      if (reason) throw new Error(reason);
    },
  } as ModelValidateOptions;
}

/** Refuses null, an empty text and 0. */
export function ifEmpty(name: string): Refuse {
  return (value) => (value ? undefined : `${name} is null or empty`);
}

/* What PostgreSQL refuses of itself. SQLite would store it. */

/** The characters that a column of strings takes. */
export const LONGEST_STRING = 255;

const fits = new RegExp(`^.{0,${LONGEST_STRING}}$`, "su");

const tooLong: Refuse = (value) =>
  fits.test(String(value)) ? undefined : `[${String(value).slice(0, 20)}...] is too long`;

const notWhole: Refuse = (value) =>
  wholeNumber(value) === undefined ? `[${value}] is no whole number` : undefined;

const notNumber: Refuse = (value) =>
  value === "" || Number.isNaN(Number(value)) ? `[${value}] is no number` : undefined;

const notBoolean: Refuse = (value) =>
  typeof value === "boolean" ? undefined : `[${value}] is neither true nor false`;

export const string = column<string>(DataTypes.STRING, tooLong);
export const text = column<string>(DataTypes.TEXT);
export const integer = column<number>(DataTypes.INTEGER, notWhole);
/** 64 bits, read as a number: wide enough for instants in milliseconds. */
export const bigint = column<number>(DataTypes.BIGINT, notWhole);
export const real = column<number>(DataTypes.DOUBLE, notNumber);
export const boolean = column<boolean>(DataTypes.BOOLEAN, notBoolean);
export const date = column<Date>(DataTypes.DATE);

export function json<Cell>() {
  return column<Cell>(DataTypes.JSON);
}

export function primaryKey(): Column<number, false> {
  return { type: DataTypes.INTEGER, primaryKey: true, autoIncrement: true };
}

/** The id of a row of another table. Without a rule for its deletion the reference becomes null. */
export function reference<const O extends Options = Options>(
  table: string,
  options?: O & { onDelete?: "CASCADE" | "SET NULL" | "NO ACTION" },
): ColumnOf<number, O> {
  return {
    ...integer(options),
    references: { model: table, key: "id" },
    onDelete: options?.onDelete ?? "SET NULL",
    onUpdate: "CASCADE",
  } as ColumnOf<number, O>;
}

/** Filled by the database layer. */
export const stamps = {
  createdAt: date({ required: true, default: undefined }),
  updatedAt: date({ required: true, default: undefined }),
};

/** A copy for the database layer, which writes into what it is given. The columns themselves serve several databases. */
export function attributesOf(columns: Columns): Record<string, ModelAttributeColumnOptions> {
  return Object.fromEntries(Object.entries(columns).map(([name, column]) => [name, { ...column }]));
}

/** The tables that a table with these columns refers to. */
export function targetsOf(columns: Columns): string[] {
  return Object.values(columns).flatMap(({ references }) =>
    references ? [(references as ModelAttributeColumnReferencesOptions).model as string] : [],
  );
}
