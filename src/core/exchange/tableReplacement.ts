import type { Step } from "../../migrations/changes.ts";
import { v_2_8 } from "../../migrations/v_2_8.ts";
import { v_2_9 } from "../../migrations/v_2_9.ts";
import { WHOLE_JOURNAL } from "../../models/controller.ts";
import { takeIndexes } from "../../models/database/indexes.ts";
import { Schema } from "../../models/database/schema.ts";
import type { Models } from "../../models/registry.ts";
import { resetSequences } from "../../utils/resetSequences.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import type { SyncOrigin } from "../controllerClass.ts";
import { labelled, Refusal } from "../outcome.ts";
import type { DumpedRow, DumpFile } from "./dumpFile.ts";
import { OldRows } from "./oldRows.ts";
import { type AnyModel, type ExchangedTable, isOfAccess, modelOf, tableImport } from "./tables.ts";

/** Puts the rows of a dump in the place of those that are there. It belongs into a transaction: the first failure ends it. */
export class TableReplacement {
  /** What was mended, by table. */
  readonly oldRows = new Map<ExchangedTable, OldRows>();
  private readonly ids = new Map<string, Promise<ReadonlySet<unknown>>>();
  private readonly makeIndexes = new Map<ExchangedTable, () => Promise<void>>();

  constructor(
    private readonly models: Models,
    private readonly dump: DumpFile,
    /** The tables in the order in which they are filled. */
    private readonly tables: readonly ExchangedTable[],
    /** Throws when the load has to give way. */
    private readonly goOn: () => void,
  ) {}

  /** What the doors hold is no longer known afterwards, unless only journals and accounts were replaced. */
  get concernsDoors(): boolean {
    return this.tables.some(isOfAccess);
  }

  /** Answers what became of the sequences. */
  async run(origin: SyncOrigin): Promise<BasicResponse> {
    await this.forgetDoors();
    for (const name of this.tables.toReversed()) {
      this.goOn();
      const model = modelOf(this.models, name);
      this.makeIndexes.set(name, await takeIndexes(this.models.connection, model.table.name));
      const emptied = await model.empty();
      if (!isOk(emptied)) throw refusal(name, emptied);
    }
    for (const name of this.tables) await this.fill(name);
    if (this.concernsDoors) await this.askForCards(origin);
    const { connection } = this.models;
    const sequences = await resetSequences(connection.sequelize, connection.transactionInForce);
    this.goOn();
    return sequences;
  }

  /** Empties the tables one by one: databases that older versions have migrated can lack the references that would do it. */
  private async forgetDoors(): Promise<void> {
    const { ControllerAction, ControllerMemory, WaitingAccessEvent } = this.models;
    const hasControllers = this.tables.includes("Controller");
    if (hasControllers || this.tables.includes("Identifier")) {
      await ControllerAction.table.delete();
      await ControllerMemory.table.delete();
    }
    // The read pointers that come with the controllers have these events read again, or the dump brings them.
    if (hasControllers) await WaitingAccessEvent.table.delete();
  }

  private async fill(name: ExchangedTable): Promise<void> {
    const model = modelOf(this.models, name);
    const oldRows = new OldRows(model.table, (table) => this.idsOf(table));
    this.oldRows.set(name, oldRows);
    for await (const rows of this.dump.rows(name)) {
      this.goOn();
      if (name === "Controller") for (const row of rows) row.readEventPointer ??= WHOLE_JOURNAL;
      await this.insert(name, model, await oldRows.mend(rows));
    }
    await oldRows.linkOwn();
    await this.makeIndexes.get(name)?.();
    // The file can be of an older version, too.
    const mends: { [Name in ExchangedTable]?: Step } = { AccessGateWayEvent: v_2_8, Employee: v_2_9 };
    await mends[name]?.up(new Schema(this.models.connection));
  }

  private async insert(name: ExchangedTable, model: AnyModel, rows: DumpedRow[]): Promise<void> {
    const add = (some: DumpedRow[]) =>
      attempt(() =>
        model.table.connection.part(async () => ok("OK", unwrap(await model.import(some as never)))),
      );
    const added = await add(rows);
    if (isOk(added)) return;
    // Databases don't tell which one they have refused.
    for (const row of rows) {
      const single = await add([row]);
      if (!isOk(single)) throw refusal(name, single, { ID: row.id });
    }
    throw refusal(name, added);
  }

  /** A referenced table is complete by the time when others refer to it. */
  private idsOf(table: string): Promise<ReadonlySet<unknown>> {
    const known = this.ids.get(table) ?? this.readIds(table);
    this.ids.set(table, known);
    return known;
  }

  private async readIds(table: string): Promise<ReadonlySet<unknown>> {
    const model = tableImport
      .map((name) => modelOf(this.models, name))
      .find((one) => one.table.name === table);
    return new Set(await model?.table.ids());
  }

  /** Nobody knows any more which old cards are in the doors. Those outside all zones are cleared. */
  private async askForCards(origin: SyncOrigin): Promise<void> {
    const { Controller, RequestedCardWrite } = this.models;
    await Controller.table.update({ clearMemory: true }, { entityId: null }, { silent: true });
    for (const id of await Controller.table.ids()) unwrap(await RequestedCardWrite.ask(id, origin));
  }
}

function refusal(name: ExchangedTable, failed: BasicResponse, row: { ID?: unknown } = {}): Refusal {
  const { original } = (failed.data ?? {}) as { original?: Error };
  const reason = labelled({ ...row, MESSAGE: original?.message ?? failed.message });
  const data = { failedTables: [name] };
  return new Refusal({ key: "IMPORT_DATA_TO_TABLE_ERROR", details: ` ${name}${reason}`, data });
}
