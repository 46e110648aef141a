/*
 * Runs a fixed list of trimming tasks one after another, and keeps what became of each. The
 * schedule and a request both end in `runAll`, which refuses while `current` is set, waits for a
 * backup in progress, performs the tasks and stores the outcome as a setting. Schedule and state
 * are read from the settings whenever they are needed, and the listeners set in the constructor
 * act on their changes. `init` has to be called once to set up the schedule that is already
 * stored.
 */
import { attempt, type BasicResponse, failure, isOk, ok } from "../utils/response.ts";
import type { BackupSystemClass } from "./backupSytemClass.ts";
import { isCronExpression, ScheduledTask } from "./cron.ts";
import { ModuleLog } from "./moduleLog.ts";
import { labelled, reasonOf } from "./outcome.ts";
import { changeSetting, setting } from "./settings.ts";
import type { SytemSettingsClass } from "./systemSettingsClass.ts";
import type { SystemLogClass } from "./sytemLogClass.ts";

/** The longest message that is kept of a task. */
const RESULT_MESSAGE_MAX = 500;

/**
 * The status is asked for every 5 seconds for at most an hour, which makes about 720 rounds.
 */
const BACKUP_WAIT_STEP_MS = 5000;
const BACKUP_WAIT_MAX_MS = 3_600_000;

const log = new ModuleLog("DBMAINT_CORE");

interface TaskResult {
  task: string;
  ok: boolean;
  status: string;
  message: string;
}

/**
 * This is stored as JSON and read back without a check of its shape, so a renamed field would be
 * missing from a run that was stored before.
 */
interface LastRun {
  startTime: number;
  endTime: number;
  user: string;
  results: TaskResult[];
}

/**
 * `runAll` changes the stage in place, and `getStatus` hands out the same object.
 */
interface CurrentRun {
  startTime: number;
  user: string;
  /** What it waits for, or the task that it is at. */
  stage: string;
}

/** Trims the journals to the lengths that the settings allow, on a schedule and on request. */
export class DbMaintenanceClass {
  private current: CurrentRun | null = null;
  private lastRun: LastRun | null;
  /**
   * No user is passed here, so scheduled runs are listed under "core".
   */
  private readonly scheduled = new ScheduledTask(() => log.watch("SCHEDULED_START", this.runAll()));
  private readonly tasks: readonly [name: string, trim: () => Promise<BasicResponse>][];

  constructor(
    private readonly settings: SytemSettingsClass,
    systemLog: SystemLogClass,
    private readonly backupSystem: BackupSystemClass,
  ) {
    const { AccessGateWayEvent, ControllerEvent, ControllerSyncLog } = settings.models;
    // The names serve as the stage of the run, as the step in the log and as the task in the
    // results. Each call is wrapped in a function, so nothing is trimmed before `perform` asks for
    // it.
    this.tasks = [
      ["ROTATION_SYSTEM_LOG", () => systemLog.rotateLogHandler()],
      ["ROTATION_CONTROLLER_EVENTS", () => ControllerEvent.deleteForRotation()],
      ["ROTATION_PASSES", () => AccessGateWayEvent.deleteForRotation()],
      ["ROTATION_SYNC_LOG", () => ControllerSyncLog.deleteForRotation()],
    ];
    this.lastRun = parsed(setting("dbmaint_last_run", settings));
    settings.on("dbmaint_schedule", () => this.onSchedule());
    settings.on("dbmaint_state", () => this.applyState());
  }

  get schedule(): string | undefined {
    return setting("dbmaint_schedule", this.settings);
  }

  get state(): string | undefined {
    return setting("dbmaint_state", this.settings);
  }

  /**
   * A schedule that is refused ends this before the state is applied, so an active state alone
   * doesn't start the timer here.
   */
  async init(): Promise<BasicResponse> {
    const built = this.initSchedule();
    if (!isOk(built)) {
      log.report("START_SYSTEM", "DBMAINT_INIT_SCHEDULE_ERROR", this.reason(built));
      return built;
    }
    this.applyState();
    const details = labelled({ STATE: this.state, SCHEDULE: this.schedule });
    log.report("START_SYSTEM", "DBMAINT_INIT_SYSTEM_OK", details);
    return built;
  }

  /** Begins a run, and doesn't wait for its end. */
  force(user?: string): BasicResponse<undefined> {
    // The same check in `runAll` would only answer into a promise whose result nobody reads here,
    // so the caller would be told that a run has started.
    if (this.current) return alreadyRunning();
    // `runAll` sets `current` before its first await, so a second request is refused as soon as
    // this call returns. Nobody waits for the promise, hence the catch.
    this.runAll(user).catch((error) => new ModuleLog(log.module, user).reportFault("FORCE_START", error));
    return ok("DB maintenance started");
  }

  /** One task after another, whether or not the one before has worked. */
  async runAll(user = "core"): Promise<BasicResponse<LastRun>> {
    // Nothing is awaited between this check and setting `current`, so two callers can't both get
    // through.
    if (this.current) return alreadyRunning();
    const run: CurrentRun = { startTime: Date.now(), user, stage: "WAIT_BACKUP" };
    this.current = run;
    try {
      await this.waitForBackup();
      const results: TaskResult[] = [];
      for (const [task, trim] of this.tasks) {
        run.stage = task;
        results.push(await perform(task, trim, user));
      }
      const done = { startTime: run.startTime, endTime: Date.now(), user, results };
      // A refusal to store the run is only logged, and the run still becomes the last one.
      await this.save(done);
      // This comes last: until it is stored the run goes on, and nothing both runs and is done.
      this.lastRun = done;
      return ok("DB maintenance done", done);
    } finally {
      // Without this a run that throws would block every later one until the server is started
      // again.
      this.current = null;
    }
  }

  getStatus() {
    const { current, lastRun, state, schedule } = this;
    return { inProgress: current !== null, current, lastRun, state, schedule };
  }

  validate(expression: unknown): BasicResponse<boolean> {
    return ok("OK", isCronExpression(expression));
  }

  private initSchedule(): BasicResponse<undefined> {
    if (this.scheduled.reschedule(this.schedule)) return ok("Init schedule done successfully.");
    return failure("ERROR_INVALID_DATA", `Wrong schedule value [${this.schedule}]`);
  }

  private onSchedule(): void {
    const built = this.initSchedule();
    if (isOk(built)) this.applyState();
    else log.journal("CHANGE_SCHEDULE", "DBMAINT_INIT_SCHEDULE_ERROR", this.reason(built));
  }

  /**
   * Any value but "ACTIVE" stops the timer, a missing one too.
   */
  private applyState(): void {
    if (this.state === "ACTIVE") this.scheduled.start();
    else this.scheduled.stop();
  }

  private reason(refusal: BasicResponse): string {
    return labelled({ SCHEDULE: this.schedule, ...reasonOf(refusal) });
  }

  /** A copy that is being made must not grow old over it, but it can hang. */
  private async waitForBackup(): Promise<void> {
    // After the hour the run goes on even if the backup still claims to be in progress.
    const end = Date.now() + BACKUP_WAIT_MAX_MS;
    while (this.backupSystem.BackupProccess.status === "IN_PROGRESS" && Date.now() < end)
      await new Promise((resolve) => setTimeout(resolve, BACKUP_WAIT_STEP_MS));
  }

  private async save(run: LastRun): Promise<void> {
    const saved = await changeSetting("dbmaint_last_run", JSON.stringify(run), this.settings);
    if (!isOk(saved)) log.report("SAVE_LAST_RUN", "DBMAINT_SAVE_LAST_RUN_ERROR", labelled(reasonOf(saved)));
  }
}

async function perform(task: string, trim: () => Promise<BasicResponse>, user: string): Promise<TaskResult> {
  const result = await attempt(trim);
  const { status, message = "" } = result;
  // ERROR_NOT_FOUND counts as done too, so `ok` can be true although the status isn't "OK".
  const isDone = status === "OK" || status === "ERROR_NOT_FOUND";
  const details = labelled({ TASK: task, ...reasonOf(result) });
  new ModuleLog(log.module, user).report(task, isDone ? "DBMAINT_TASK_OK" : "DBMAINT_TASK_ERROR", details);
  // A message of 500 characters stays whole, and one of 501 is cut to 500 with three dots behind.
  // The log entry above is made from the uncut result.
  const isLong = message.length > RESULT_MESSAGE_MAX;
  return {
    task,
    ok: isDone,
    status,
    message: isLong ? `${message.slice(0, RESULT_MESSAGE_MAX)}...` : message,
  };
}

function alreadyRunning(): BasicResponse<never> {
  return failure("ERROR_INVALID_ACCESS", "DB maintenance already in progress");
}

/** Reads what is stored of the last run before the server was started. */
function parsed(stored: unknown): LastRun | null {
  // A setting that is missing gives the text "undefined", which isn't JSON, and so ends as null
  // like any other unreadable value.
  try {
    return JSON.parse(String(stored));
  } catch {
    return null;
  }
}
