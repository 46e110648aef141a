import { isAbsolute, join } from "node:path";
import type { Express } from "express";
import { buildPipeline } from "./app/pipeline.ts";
import { type CoreStep, coreSteps } from "./app/services.ts";
import { __ResponseAction, __SystemMessage, initResponseActionClass } from "./core/global.ts";
import { load as loadLanguages } from "./core/LanguageClass.ts";
import type { Core } from "./core/registry.ts";
import { type MessageKey, SystemMessage } from "./core/systemLogMessage.ts";
import { SystemLogClass } from "./core/sytemLogClass.ts";
import { models } from "./models/index.ts";
import { Log } from "./utils/logger.ts";
import { attempt, type BasicResponse, BasicResponseFromError, ok } from "./utils/response.ts";
import { runtimeDir } from "./utils/runtimeDir.ts";

const log = new Log("APP", undefined);

process.on("unhandledRejection", (reason) => log.error("unhandledRejection =>", reason));

const languages = loadLanguages();
const systemLog = new SystemLogClass(models);
initResponseActionClass(systemLog, models);

/** The one application object. It opens the database, assembles the HTTP pipeline and builds the services in order. */
export class App {
  /** Empty until the pipeline is assembled. */
  express?: Express;
  readonly core: Core = { SystemLogHandler: systemLog, responseAction: __SystemMessage };

  constructor(private readonly steps: readonly CoreStep[] = coreSteps) {}

  /** Without the right to serve it opens the database alone, whose journal tells why. */
  async run(mayServe = true): Promise<void> {
    try {
      await models.init(parsePathDb(process.env.DB_DIR));
      if (!mayServe) return;
      this.reportResult(await this.initExpress(), "APP_INIT_EXPRESS_INFO", "APP_INIT_EXPRESS_ERROR");
      this.reportResult(await this.initCore(), "APP_INIT_CORE_INFO", "APP_INIT_CORE_ERROR");
    } catch (error) {
      log.error(new BasicResponseFromError(error));
    }
  }

  /** Tells the console, the daily file and the system journal about something that concerns the whole server. */
  report(key: MessageKey, details = ""): void {
    const props = { module: "DEPENDENCIES", subModule: "START_SYSTEM", user: "core" };
    const message = __ResponseAction.makeByProps(key, props);
    message.updateMessage(message.message + details);
    __ResponseAction.systemLog(message);
    __ResponseAction.consoleLog(message);
  }

  stopLogs(): Promise<void> {
    return systemLog.stop();
  }

  /** Brings everything to a safe place before the process ends. */
  async finish(): Promise<void> {
    await this.stopLogs();
    await models.connection?.gather();
  }

  private initExpress(): Promise<BasicResponse> {
    return attempt(async () => {
      this.express = buildPipeline(this.core, languages);
      return ok("Init express app done successfully");
    }, logged);
  }

  /** Ends at the first exception: the later services rely on the one that is missing. */
  private initCore(): Promise<BasicResponse> {
    return attempt(async () => {
      for (const step of this.steps) await step(this.core);
      return ok("Init Core done successfully");
    }, logged);
  }

  private reportResult({ status, message }: BasicResponse, done: MessageKey, failed: MessageKey): void {
    const place = { module: "APP", subModule: "RUN", user: "core" };
    const text = `${SystemMessage[failed].message}  STATUS: [${status}]  MESSAGE: [${message}]`;
    if (status === "OK") __ResponseAction.consoleLog(done, place);
    else __ResponseAction.consoleLog(failed, { ...place, message: text });
  }
}

function logged(error: unknown): BasicResponse<never> {
  log.error(error);
  return new BasicResponseFromError(error);
}

/** A relative database directory lies in the data directory. */
export function parsePathDb(directory: string | undefined): string {
  const path = directory || "./db";
  return isAbsolute(path) ? path : join(runtimeDir(), path);
}
