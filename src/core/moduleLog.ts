import { Loglevel } from "../utils/logger.ts";
import type { BasicResponse } from "../utils/response.ts";
import { ResultStatus as CommonStatus, type ResultStatus } from "./genericTypes.ts";
import { __ResponseAction } from "./global.ts";
import type { Outcome } from "./outcome.ts";
import { consoleLevelOf, type SMess } from "./responseAction.ts";
import { type Facility, type MessageKey, SystemMessage } from "./systemLogMessage.ts";

/** The logging front as the server's own services use it: a catalogue text, and the details of the case behind it. */
export class ModuleLog {
  private readonly told = new Set<string>();

  constructor(
    readonly module: string,
    /** The login of whoever is being served. */
    readonly user = "core",
  ) {}

  /** A whole message, to be written down and sent. */
  message(subModule: string, outcome: Outcome): SMess {
    const { key, text, details = "", data = {}, user = this.user } = outcome;
    const { module } = this;
    const message = __ResponseAction.makeByProps("DEFAULT_MESSAGE", { module, subModule, user, data });
    message.assign(SystemMessage[key]);
    message.updateMessage((text ?? message.message) + details);
    return message;
  }

  /** Writes to the console and the daily file, in special cases at another level than the catalogue's. */
  console(subModule: string, key: MessageKey, details = "", facility?: Facility): void {
    const entry = this.entry(subModule, SystemMessage[key].message + details);
    __ResponseAction.consoleLog(key, { ...entry, facility });
  }

  /** Writes to the system journal, likewise. */
  journal(subModule: string, key: MessageKey, details = "", facility?: Facility): void {
    const message = __ResponseAction.makeByProps(key, { module: this.module, subModule, user: this.user });
    message.updateMessage(message.message + details);
    message.updateFacility(facility);
    __ResponseAction.systemLog(message);
  }

  /** Writes to all three. */
  report(subModule: string, key: MessageKey, details = ""): void {
    this.journal(subModule, key, details);
    this.console(subModule, key, details);
  }

  /**
   * Tells how a step ended, to the console or to all three. A success is told only if the catalogue has a message for
   * it, and finding nothing is no error.
   */
  outcome(subModule: string, result: BasicResponse, extent: "console" | "report" = "console"): void {
    const key = outcomeKey(subModule, result.status);
    if (result.status === "OK" && key === NO_MESSAGE) return;
    const details = result.status === "OK" ? "" : `   MESSAGE:  ${result}`;
    const facility = result.status === "ERROR_NOT_FOUND" ? "WARN" : undefined;
    if (extent === "report") this.journal(subModule, key, details, facility);
    this.console(subModule, key, details, facility);
  }

  /** Does so for a step that is made in parts: what becomes of several is told once. */
  partOutcome(subModule: string, result: BasicResponse, extent?: "console" | "report"): void {
    const outcome = `${subModule} ${result.status} ${result.message}`;
    if (!this.told.has(outcome)) this.outcome(subModule, result, extent);
    this.told.add(outcome);
  }

  /** A line that recurs with every visit to a device. Nothing of it is built unless the console prints it. */
  trace(subModule: string, key: MessageKey, details: () => string = () => ""): void {
    if (consoleLevelOf(this.module) >= Loglevel[SystemMessage[key].facility])
      this.console(subModule, key, details());
  }

  /** Something that nobody expected, to the console and the daily file. */
  fault(subModule: string, caught: unknown): void {
    __ResponseAction.consoleLog("UNEXPTED_ERROR", this.entry(subModule, textOf(caught)));
  }

  /** Does the same, and writes to the system journal. */
  reportFault(subModule: string, caught: unknown): void {
    __ResponseAction.systemLog("UNEXPTED_ERROR", this.entry(subModule, textOf(caught)));
    this.fault(subModule, caught);
  }

  /** Looks after work that nobody awaits: its rejection would end the server. */
  watch(subModule: string, work: Promise<unknown>): void {
    work.catch((error) => this.fault(subModule, error));
  }

  private entry(subModule: string, message: string) {
    return { module: this.module, subModule, user: this.user, message };
  }
}

const NO_MESSAGE = "UNEXPTED_ERROR_NOT_KEY";

/**
 * The message about the end of a step: the one that the catalogue names after the step and the status, if it has one. A
 * status that belongs to one refusal alone is the key itself.
 */
function outcomeKey(step: string, status: ResultStatus): MessageKey {
  const own = Object.hasOwn(CommonStatus, status) ? `${step}_${status}` : status;
  if (Object.hasOwn(SystemMessage, own)) return own as MessageKey;
  return status === "ERROR_NOT_FOUND" ? "REPORT_DATA_NOT_FOUND" : NO_MESSAGE;
}

function textOf(caught: unknown): string {
  return caught instanceof Error ? caught.message : String(caught);
}
