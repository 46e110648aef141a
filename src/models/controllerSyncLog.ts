import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { names } from "./database/changeEvents.ts";
import { bigint, integer, LONGEST_STRING, primaryKey, type Row, string, text } from "./database/columns.ts";
import { errorFromModel, type Maybe, Model } from "./database/model.ts";
import { rowsKept } from "./database/rotation.ts";
import { defineTable, type Where } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  time: bigint({ required: true }),
  /** No reference, and the controller's names beside it: the history outlives the controller. */
  controllerId: integer({ required: true }),
  controllerSerial: string(),
  controllerName: string(),
  mode: string({ required: true }),
  user: string(),
  action: string({ required: true }),
  /** JSON text of counters and errors. */
  details: text(),
};

type Columns = typeof columns;
type ControllerSyncLogRow = Row<Columns>;

/** Who asked for the synchronisation: the system or an operator. */
export const SYNC_LOG_MODE = names("AUTO", "MANUAL");

/** What happened. The smart ones are automatic writings of changed cards. */
export const SYNC_LOG_ACTION = names("START", "SUCCESS", "ERROR", "DEFERRED", "BUSY", "SMART", "SMART_ERROR");

export const SYNC_LOG_ROTATION_LIMIT = 10_000;

interface SyncRecord {
  controllerId: number;
  controllerSerial?: Maybe<string | number>;
  controllerName?: Maybe<string>;
  mode?: Maybe<keyof typeof SYNC_LOG_MODE>;
  user?: Maybe<string>;
  action: keyof typeof SYNC_LOG_ACTION;
  details?: unknown;
  time?: Maybe<number>;
}

/** A row as it is read: with its details as an object, or as text that is no JSON. */
export type SyncLogRecord = Omit<ControllerSyncLogRow, "details"> & { details: unknown };

type LastSuccess = Pick<ControllerSyncLogRow, "time" | "mode" | "user">;

/** The history of writing cards into controllers. */
export class ControllerSyncLog extends Model<Columns> {
  static readonly definition = defineTable("ControllerSyncLogs", columns, ["controllerId"], ["action"]);

  readonly MODE = SYNC_LOG_MODE;
  readonly ACTION = SYNC_LOG_ACTION;

  /** The last success of each controller. The synchronisation page asks for them four times a second. */
  private lastSuccess = new Map<number, LastSuccess>();
  /** Once it is done, the map lacks no controller. */
  private loading?: Promise<Map<number, LastSuccess>>;

  add(record: Maybe<SyncRecord>): Promise<BasicResponse<ControllerSyncLogRow>> {
    return attempt(async () => {
      if (record?.controllerId == null || !record.action)
        return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data.", record);
      const row = await this.table.insert({
        time: record.time || Date.now(),
        controllerId: record.controllerId,
        controllerSerial: shortText(record.controllerSerial),
        controllerName: shortText(record.controllerName),
        mode: record.mode ?? SYNC_LOG_MODE.AUTO,
        user: shortText(record.user),
        action: record.action,
        details: record.details == null ? null : JSON.stringify(record.details),
      });
      if (row.action === SYNC_LOG_ACTION.SUCCESS) this.lastSuccess.set(row.controllerId, successOf(row));
      return ok("Sync log record added", row);
    }, errorFromModel);
  }

  /** One page, the newest first, of one controller or of all. */
  getPage(query: Maybe<{ limit: number | string; offset: number | string; controllerId?: Maybe<number> }>) {
    return attempt(async () => {
      const limit = Number.parseInt(String(query?.limit), 10);
      const offset = Number.parseInt(String(query?.offset), 10);
      if (!(limit >= 1 && offset >= 0))
        return failure("ERROR_INVALID_PARAMETER", "Wrong incoming data.", query);
      const where = ofController(query?.controllerId);
      const rows = await this.table.find({ where, order: [["id", "DESC"]], limit, offset });
      const quantity = await this.table.count(where);
      return ok("Sync log page", {
        recordsTotal: quantity,
        recordsFiltered: quantity,
        data: rows.map(withDetails),
      });
    }, errorFromModel);
  }

  getAll(query?: Maybe<{ controllerId?: Maybe<number> }>): Promise<BasicResponse<SyncLogRecord[]>> {
    return attempt(async () => {
      const rows = await this.table.findAll(ofController(query?.controllerId), { direction: "DESC" });
      return ok("Sync log rows", rows.map(withDetails));
    }, errorFromModel);
  }

  /** When each controller was last written without errors. It is read from the table once, and fails with it. */
  getLastSuccessMap(): Promise<ReadonlyMap<number, LastSuccess>> {
    this.loading ??= this.load(this.lastSuccess).catch((error) => {
      this.loading = undefined;
      throw error;
    });
    return this.loading;
  }

  /** Keeps the newest rows, as many as the runtime setting says. */
  deleteForRotation(): Promise<BasicResponse<number>> {
    return this.inTurn("rotation", () => attempt(() => this.rotate(), errorFromModel));
  }

  private async rotate(): Promise<BasicResponse<number>> {
    const setting = rowsKept("rotation_sync_size", SYNC_LOG_ROTATION_LIMIT);
    const limit = setting >= 0 ? setting : SYNC_LOG_ROTATION_LIMIT;
    if (limit === 0) return ok("OK", 0);
    const excess = (await this.table.count()) - limit;
    if (excess <= 0) return failure("ERROR_NOT_FOUND", "Sync log records for rotation not found.");
    const deleted = await this.table.deleteFirst(excess);
    // The newest success of a controller may be among them.
    this.lastSuccess = new Map();
    this.loading = undefined;
    return ok("Ok delete sync log records for rotation", deleted);
  }

  private async load(known: Map<number, LastSuccess>): Promise<Map<number, LastSuccess>> {
    const newest = await this.table.groups(["controllerId"], { action: SYNC_LOG_ACTION.SUCCESS });
    const rows = await this.table.byId(newest.map(({ lastId }) => lastId));
    // What was added meanwhile is newer.
    for (const row of rows.values())
      if (!known.has(row.controllerId)) known.set(row.controllerId, successOf(row));
    return known;
  }
}

function ofController(controllerId: Maybe<number>): Where<Columns> {
  return controllerId == null ? {} : { controllerId };
}

function shortText(value: Maybe<string | number>): string | null {
  return value == null ? null : String(value).slice(0, LONGEST_STRING);
}

function successOf({ time, mode, user }: ControllerSyncLogRow): LastSuccess {
  return { time, mode, user };
}

function withDetails(row: ControllerSyncLogRow): SyncLogRecord {
  try {
    return { ...row, details: JSON.parse(row.details ?? "null") };
  } catch {
    return row;
  }
}
