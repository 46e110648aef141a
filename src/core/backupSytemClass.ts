/*
 * Copies the SQLite database file into the backup folder, when a cron task fires or when `force`
 * is called; both ways go through `run`. `init` clears leftovers, builds the schedule and starts
 * the task if the stored state is ACTIVE, and later changes of the two settings reach the same
 * task through the listeners set in the constructor. `BackupProccess` is the shared state: `run`
 * marks its start and end there, and its status keeps two copies from overlapping.
 */
import { join } from "node:path";
import { attempt, type BasicResponse, BasicResponseFromError, failure, isOk, ok } from "../utils/response.ts";
import { copyDatabase } from "./backup/copyDatabase.ts";
import {
  addBackup,
  type BackupFile,
  backupFolder,
  listBackups,
  prepareFolder,
  removeUnfinished,
} from "./backup/folder.ts";
import { BackupProccessClass } from "./backup/progress.ts";
import { isCronExpression, ScheduledTask } from "./cron.ts";
import { ModuleLog } from "./moduleLog.ts";
import { labelled, reasonOf } from "./outcome.ts";
import { setting } from "./settings.ts";
import type { SytemSettingsClass } from "./systemSettingsClass.ts";

export { type BackupFile, findBackup } from "./backup/folder.ts";

/**
 * Typed as unknown so that `includes` accepts whatever the settings hold, even a value of another
 * type.
 */
const STATES: readonly unknown[] = ["ACTIVE", "DISACTIVE"];

const log = new ModuleLog("BACKUP_CORE");

/** Puts copies of a SQLite database aside, on a schedule and on request. */
export class BackupSystemClass {
  readonly BackupProccess = new BackupProccessClass();
  private readonly task = new ScheduledTask(() => log.watch("DUMP_SYSTEM", this.run()));
  private isActive: boolean;

  /**
   * The listeners are attached here, before `init`, so a change of settings can build the schedule
   * or start the task on its own.
   */
  constructor(private readonly settings: SytemSettingsClass) {
    this.isActive = setting("backup_system_state", settings) === "ACTIVE";
    settings.on("backup_system_schedule", () => this.onSchedule());
    settings.on("backup_system_state", () => this.onState());
  }

  async init(): Promise<BasicResponse> {
    return attempt(async () => {
      // Comes before the task can start, so this cleanup can't meet a copy that the schedule has
      // just begun.
      await removeUnfinished();
      // Built even when the state isn't ACTIVE, so that a later `start` or a change of state finds
      // a schedule to run.
      const built = this.initSchedule();
      if (!isOk(built)) {
        log.journal("START_SYSTEM", "INIT_SCHEDULE_ERROR", reason(built));
        return failure("UNEXPTED_ERROR", built.message, built);
      }
      if (this.isActive) this.task.start();
      log.report("START_SYSTEM", this.isActive ? "START_SYSTEM_OK" : "START_SYSTEM_ERROR");
      return built;
    }, reported);
  }

  /** Whatever the settings say now, this holds until they are changed or the server starts anew. */
  start(): BasicResponse<undefined> {
    return this.task.start() ? ok("Start cron Dump Task Schedule done ok.") : notScheduled();
  }

  stop(): BasicResponse<undefined> {
    return this.task.stop() ? ok("Stop cron Dump Task Schedule done ok.") : notScheduled();
  }

  pause(paused: boolean | undefined): BasicResponse<boolean> {
    return this.BackupProccess.pause(paused);
  }

  /** Begins a copy at once, and doesn't wait for its end. */
  force(): BasicResponse<undefined> {
    const storage = this.storage();
    if (!isOk(storage)) return storage as BasicResponse<never>;
    // `run` makes the same check but returns without a word; it is repeated here so that the
    // caller learns why nothing began.
    if (this.BackupProccess.status === "IN_PROGRESS")
      return failure("ERROR_INVALID_ACCESS", "backup in progress");
    log.watch("DUMP_SYSTEM", this.run());
    return ok("Force Starting Backup done successfully");
  }

  validate(expression: unknown): BasicResponse<boolean> {
    return ok("OK", isCronExpression(expression));
  }

  getProgress() {
    // The spread takes only the object's own fields, so methods of its class don't get into the
    // answer. `isSupported` is worked out anew on each call, from the dialect of the connection.
    return { ...this.BackupProccess, isSupported: isOk(this.storage()) };
  }

  fileList(offset = 0, limit = 20) {
    // The result of `listBackups` is spread last, so a field of the same name there would replace
    // the offset or limit that was asked for.
    return attempt<{ total: number; offset: number; limit: number; files: BackupFile[] }>(async () =>
      ok("Get backup file list.", { offset, limit, ...(await listBackups(offset, limit)) }),
    );
  }

  /**
   * Sets the expression only; starting is left to the callers, which look at `isActive` first. An
   * expression that `reschedule` turns down comes back as a failure and isn't thrown.
   */
  private initSchedule(): BasicResponse<undefined> {
    const expression = setting("backup_system_schedule", this.settings);
    if (this.task.reschedule(expression)) return ok("Init Schedule done successfully.");
    return failure("ERROR_INVALID_DATA", `Wrong "shcedule" value [${expression}]`);
  }

  private onSchedule(): void {
    const built = this.initSchedule();
    if (!isOk(built)) log.journal("CHANGE_SHCEDULE", "INIT_SCHEDULE_ERROR", reason(built));
    else if (this.isActive) this.task.start();
  }

  private onState(): void {
    const step = "CHANGE_PROPERTY_STATE_EVENT";
    const state = setting("backup_system_state", this.settings);
    // A value outside the two known ones is journalled and dropped: `isActive` and the task stay
    // as they were.
    if (!STATES.includes(state)) {
      const refusal = failure("ERROR_INVALID_DATA", `Wrong state ${state}`);
      log.journal(step, "CHANGE_PROPERTY_STATE_ERROR", reason(refusal));
      return;
    }
    this.isActive = state === "ACTIVE";
    log.report(step, this.isActive ? "SYSTEM_STATE_RUN" : "SYSTEM_STATE_STOP");
    if (this.isActive) this.task.start();
    else this.task.stop();
  }

  private async run(): Promise<void> {
    const { BackupProccess: progress } = this;
    // A tick that comes while a copy is under way is dropped, not queued, and leaves the progress
    // of the running copy untouched.
    if (progress.status === "IN_PROGRESS") return;
    const copied = await attempt(async () => {
      // Checked before `progress.start`, so an unsupported dialect ends as a failure without a
      // file name or a folder being made.
      const storage = this.storage();
      if (!isOk(storage)) return storage;
      // The time in milliseconds keeps the names of successive copies apart.
      const name = `backup-${Date.now()}.db`;
      progress.start(name);
      // Stands inside `attempt`, like the copying, so trouble with the folder ends the run as a
      // failed copy.
      makeFolder();
      log.report("DUMP_SYSTEM", "START_DUMP_OK", `  ${join(backupFolder(), name)} `);
      await addBackup(name, (path) =>
        copyDatabase(storage.data, path, (...amounts) => progress.update(...amounts)),
      );
      return ok("The copy is complete");
    });
    // Reached after success and failure alike, with null for success. Were it skipped, the status
    // could stay IN_PROGRESS and block later runs.
    progress.end(isOk(copied) ? null : copied);
    if (isOk(copied)) log.report("DUMP_SYSTEM", "END_DUMP_OK");
    else {
      const details = `  with error : [${copied.message}]`;
      log.journal("DUMP_SYSTEM", "START_DUMP_OK", details, "ERROR");
      log.console("DUMP_SYSTEM", "START_DUMP_OK", details, "ERROR");
      await removeUnfinished();
    }
  }

  /** Where the database file lies. Other engines have none that could be copied. */
  private storage(): BasicResponse<string> {
    // The path is read from the connection at each call and isn't kept.
    const { engine } = this.settings.models.connection;
    if (engine.dialect === "sqlite") return ok("OK", engine.storage);
    const message = `Backup of the file [database.sqlite] is not supported for database dialect [${engine.dialect}], only [sqlite] is supported`;
    return failure("ERROR_INVALID_DATA", message);
  }
}

/**
 * `prepareFolder` answers with the names it had to create; when the list is empty, nothing is
 * journalled.
 */
function makeFolder(): void {
  const made = prepareFolder();
  if (made.length > 0) log.journal("OPERATE_DIR", "DIRECTORY_ERROR_NOT_FOUND");
  for (const name of made) log.journal("OPERATE_DIR", "DIRECTORY_CREATE_OK", `   [${name}] `);
}

function notScheduled(): BasicResponse<never> {
  return failure("ERROR_INVALID_HANDLE", "Cron Schedule not init");
}

function reason(result: BasicResponse): string {
  return labelled(reasonOf(result));
}

/**
 * Turns whatever `init` throws into a logged failure, so its caller gets a response instead of a
 * rejection.
 */
function reported(caught: unknown): BasicResponse<never> {
  log.reportFault("START_SYSTEM", caught);
  return new BasicResponseFromError(caught);
}
