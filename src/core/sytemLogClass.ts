import { rowsKept } from "../models/database/rotation.ts";
import type { Models } from "../models/registry.ts";
import type { NewSysLogEvent } from "../models/systemLog.ts";
import { BasicResponse, isOk, ok } from "../utils/response.ts";
import { isBuildRun } from "../utils/runtimeDir.ts";
import { Turns } from "../utils/turns.ts";
import type { LogEntry, SystemLogQueues } from "./responseAction.ts";
import { DailyFile } from "./systemLog/dailyFile.ts";
import { LogQueue, log, type TimedEntry } from "./systemLog/queue.ts";
import { messageLine } from "./systemLogMessage.ts";

/** Rows that the journal keeps where there are no settings. */
const ROWS_KEPT = 100_000;

/** The longest text of a string column, in characters. */
const STRING_LENGTH = 255;

/** Writes what the logging front reports, in the background: nobody waits for the file or the database. */
export class SystemLogClass implements SystemLogQueues {
  private readonly file = process.env.SYS_LOG_TO_FILE === "false" ? undefined : new DailyFile();
  private readonly logsMap = new LogQueue(async (entries) => {
    for (const entry of entries) this.file?.write(entry);
    return entries;
  });
  private readonly logsMapToDb = new LogQueue(async (entries) =>
    isWithoutJournal() ? [] : this.store(entries),
  );

  private readonly rotations = new Turns();

  constructor(private readonly models: Models) {}

  /** Takes an entry for the daily file. */
  push(entry: LogEntry | null): void {
    this.logsMap.add(entry);
  }

  /** Takes an entry for the system journal. */
  pushToDb(entry: LogEntry | null): void {
    this.logsMapToDb.add(entry);
  }

  consolidationHandler(): Promise<void> {
    return this.logsMap.flush();
  }

  consolidationToDbHandler(): Promise<void> {
    return this.logsMapToDb.flush();
  }

  /** Writes out what waits, as far as the disk and the database take it. The process can end afterwards. */
  async stop(): Promise<void> {
    await Promise.all([this.logsMap.stop(), this.logsMapToDb.stop()]);
    await this.file?.close();
  }

  /** Trims the journal to the number of rows that the settings allow. Throws its failures. */
  rotateLogHandler(): Promise<BasicResponse<number>> {
    return this.rotations.take("rotation", () => this.rotate());
  }

  private async rotate(): Promise<BasicResponse<number>> {
    const limit = rowsKept("rotation_log_size", ROWS_KEPT);
    if (!(limit >= 1)) return ok("OK", 0);
    const count = succeeded(await this.models.SysLogEvent.generalCount(), "count logs");
    if (count.data <= limit) return count;
    return succeeded(await this.models.SysLogEvent.deleteForRotation(count.data - limit), "delete logs");
  }

  /**
   * Answers the entries that are done with. Rows that the database refuses for their data are dropped one by one:
   * offered again and again, they would hold up the journal until a restart.
   */
  private async store(entries: TimedEntry[]): Promise<TimedEntry[]> {
    const result = await this.models.SysLogEvent.pushBulk(entries.map(rowOf));
    if (isOk(result)) return entries;
    log.warn(`${messageLine("SYSTEM_LOG_PUSH_DB_ERROR")} STATUS: [${result.status}-${result.message}]`);
    if (!isRefusedData(result)) return [];
    if (entries.length === 1) return entries;
    const done: TimedEntry[] = [];
    for (const entry of entries) done.push(...(await this.store([entry])));
    return done;
  }
}

/** Developers can run the system without filling the journal. */
function isWithoutJournal(): boolean {
  return (process.env.IS_TEST_MODE ?? "false") !== "false" && !isBuildRun();
}

/** PostgreSQL takes no NUL characters, and no longer texts in a string column. */
function rowOf({ time, message, ...texts }: TimedEntry): NewSysLogEvent {
  const { module, subModule, facility, user, messageKey, ip } = texts;
  return {
    time,
    module: short(module),
    subModule: short(subModule),
    facility: short(facility),
    user: short(user),
    messageKey: short(messageKey),
    message: clean(message),
    ip: short(ip),
  };
}

function clean(text: string | null): string {
  return (text || "").replaceAll("\0", "");
}

/** A character takes up to two places in a text. */
function short(text: string | null): string {
  const start = clean(text).slice(0, 2 * STRING_LENGTH);
  return start.length <= STRING_LENGTH ? start : [...start].slice(0, STRING_LENGTH).join("");
}

/** Class 22 of the SQL states: the data can't be stored, now or later. */
function isRefusedData({ data }: BasicResponse): boolean {
  const { original } = data as { original?: { code?: string } };
  return /^22/.test(original?.code ?? "");
}

function succeeded(result: BasicResponse<number>, step: string) {
  if (isOk(result)) return result;
  const cause = `STATUS: [${result.status}-${result.message}]`;
  throw new BasicResponse(
    "ERROR",
    `[SYSTEM_LOG_DELETE_DB_ERROR] MESSAGE: [An error occurred while log rotation (${step})] ${cause}`,
  );
}
