import type { Columns } from "../../models/database/columns.ts";
import type { Table, Where } from "../../models/database/table.ts";
import type { DumpedRow } from "./dumpFile.ts";

/** Answers the ids that a table holds now, by its name in the database. */
type ReadIds = (table: string) => Promise<ReadonlySet<unknown>>;

interface Reference {
  column: string;
  target: string;
  isNeeded: boolean;
}

/**
 * Databases that older versions have migrated can hold rows that refer to nothing, and SQLite can hold an empty text in a
 * column of numbers. No other database would take them, so they are mended on their way into a table.
 */
export class OldRows {
  mended = 0;
  leftOut = 0;
  private readonly references: readonly Reference[];
  /** References within the table: the other row may come later. */
  private readonly own: { id: unknown; column: string; target: unknown }[] = [];

  constructor(
    private readonly table: Table<Columns>,
    private readonly readIds: ReadIds,
  ) {
    this.references = Object.entries(table.definition.columns).flatMap(
      ([column, { allowNull, references }]) =>
        references ? { column, target: (references as { model: string }).model, isNeeded: !allowNull } : [],
    );
  }

  /** Changes the rows, and answers those that can be inserted. */
  async mend(rows: readonly DumpedRow[]): Promise<DumpedRow[]> {
    const targets = new Map<string, ReadonlySet<unknown>>();
    for (const { target } of this.references)
      if (target !== this.table.name) targets.set(target, await this.readIds(target));
    return rows.filter((row) => {
      const isMended = this.emptyNumbers(row);
      const references = this.references.map((reference) => this.follow(row, reference, targets));
      const isLeftOut = references.includes("missing");
      if (isLeftOut) this.leftOut++;
      else if (isMended || references.includes("mended")) this.mended++;
      return !isLeftOut;
    });
  }

  /** When all rows of the table are there. */
  async linkOwn(): Promise<void> {
    if (this.own.length === 0) return;
    const ids = await this.readIds(this.table.name);
    for (const { id, column, target } of this.own)
      if (ids.has(target))
        await this.table.update({ [column]: target }, { id } as Where<Columns>, { silent: true });
      else this.mended++;
  }

  private emptyNumbers(row: DumpedRow): boolean {
    let isMended = false;
    for (const column of this.table.numbers)
      if (row[column] === "") {
        row[column] = null;
        isMended = true;
      }
    return isMended;
  }

  private follow(
    row: DumpedRow,
    { column, target, isNeeded }: Reference,
    targets: ReadonlyMap<string, ReadonlySet<unknown>>,
  ): "sound" | "mended" | "missing" {
    const value = row[column];
    if (value === undefined || targets.get(target)?.has(value)) return "sound";
    if (isNeeded) return "missing";
    if (value === null) return "sound";
    row[column] = null;
    if (target !== this.table.name) return "mended";
    this.own.push({ id: row.id, column, target: value });
    return "sound";
  }
}
