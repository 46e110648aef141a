import type { Models } from "../models/registry.ts";
import type { NewSysLogEvent } from "../models/systemLog.ts";
import { Log } from "../utils/logger.ts";
import { BasicResponse, isOk, ok } from "../utils/response.ts";
import { isBuildRun } from "../utils/runtimeDir.ts";
import { __SystemSettings } from "./global.ts";
import type { LogEntry, SystemLogQueues } from "./responseAction.ts";
import { DailyFile } from "./systemLog/dailyFile.ts";
import { LogQueue, type TimedEntry } from "./systemLog/queue.ts";
import { type MessageKey, SystemMessage } from "./systemLogMessage.ts";

/** From the end of one flush to the start of the next, for each queue. */
const CONSOLIDATION_PERIOD_MS = 3000;

/** The most entries that one flush takes. */
const CONSOLIDATION_BATCH_LIMIT = 1000;

const log = new Log("SYSTEM_LOG_CLASS", process.env.SYSTEM_LOG_CLASS_LOG_LEVEL);

/** Writes what the logging front reports, in the background: nobody waits for the file or the database. */
export class SystemLogClass implements SystemLogQueues {
  private readonly logsMap = new LogQueue();
  private readonly logsMapToDb = new LogQueue();
  private readonly file = process.env.SYS_LOG_TO_FILE === "false" ? undefined : new DailyFile();
  private readonly timers: Repeated[];

  constructor(private readonly models: Models) {
    this.timers = [
      new Repeated(() => this.consolidationHandler()),
      new Repeated(() => this.consolidationToDbHandler()),
    ];
  }

  /** For the daily file. */
  push(entry: LogEntry | null): void {
    add(this.logsMap, entry);
  }

  /** For the system journal. */
  pushToDb(entry: LogEntry | null): void {
    add(this.logsMapToDb, entry);
  }

  consolidationHandler(): void {
    warnOfLoss(this.logsMap);
    const entries = this.logsMap.first(CONSOLIDATION_BATCH_LIMIT);
    for (const entry of entries) this.file?.write(entry);
    this.logsMap.remove(entries);
  }

  async consolidationToDbHandler(): Promise<void> {
    warnOfLoss(this.logsMapToDb);
    if (isWithoutJournal()) return;
    const entries = this.logsMapToDb.first(CONSOLIDATION_BATCH_LIMIT);
    if (entries.length > 0) this.logsMapToDb.remove(await this.store(entries));
  }

  /** Writes out what waits, as far as the database takes it. The process can end afterwards. */
  async stop(): Promise<void> {
    for (const timer of this.timers) timer.stop();
    while (this.logsMap.length > 0) this.consolidationHandler();
    for (let left = Number.POSITIVE_INFINITY; this.logsMapToDb.length < left; ) {
      left = this.logsMapToDb.length;
      await this.consolidationToDbHandler();
    }
    await this.file?.close();
  }

  /** Trims the journal to the number of rows that the settings allow. Throws its failures. */
  async rotateLogHandler(): Promise<BasicResponse<number>> {
    const limit = Number(__SystemSettings.values.get("rotation_log_size")?.v);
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
    warn("SYSTEM_LOG_PUSH_DB_ERROR", ` STATUS: [${result.status}-${result.message}]`);
    if (!isRefusedData(result)) return [];
    if (entries.length === 1) return entries;
    const done: TimedEntry[] = [];
    for (const entry of entries) done.push(...(await this.store([entry])));
    return done;
  }
}

function add(queue: LogQueue, entry: LogEntry | null): void {
  if (entry) queue.add(entry);
  else log.error(textOf("SYSTEM_LOG_PUSH_ERROR"));
}

function warnOfLoss(queue: LogQueue): void {
  const dropped = queue.takeDropped();
  if (dropped > 0) warn("SYSTEM_LOG_PUSH_DB_ERROR", ` STATUS: [${dropped} entries are lost]`);
}

/** Developers can run the system without filling the journal. */
function isWithoutJournal(): boolean {
  return (process.env.IS_TEST_MODE ?? "false") !== "false" && !isBuildRun();
}

function warn(key: MessageKey, details: string): void {
  log.warn(textOf(key) + details);
}

function textOf(key: MessageKey): string {
  return `[${key}] MESSAGE: [${SystemMessage[key].message}]`;
}

/** PostgreSQL takes no NUL characters, and no more than 255 characters in a string column. */
function rowOf({ time, message, ...texts }: TimedEntry): NewSysLogEvent {
  const { module, subModule, facility, user, messageKey, ip } = texts;
  const clean = (text: string | null) => (text || "").replaceAll("\0", "");
  const short = (text: string | null) => [...clean(text)].slice(0, 255).join("");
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

/** Runs a task again and again, with the period between the end of one run and the start of the next. */
class Repeated {
  private timer = setTimeout(() => this.run(), CONSOLIDATION_PERIOD_MS);
  private isStopped = false;

  constructor(private readonly task: () => void | Promise<void>) {}

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  private async run(): Promise<void> {
    try {
      await this.task();
    } catch (error) {
      log.warn((error as Error).message);
    }
    if (!this.isStopped) this.timer = setTimeout(() => this.run(), CONSOLIDATION_PERIOD_MS);
  }
}
