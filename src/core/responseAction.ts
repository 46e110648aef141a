import { AsyncLocalStorage } from "node:async_hooks";
import { checkLogLevel, consoleMessage, Log } from "../utils/logger.ts";
import {
  type Catalogue,
  type Facility,
  type MessageEntry,
  type MessageKey,
  type MessageLog,
  SystemMessage,
} from "./systemLogMessage.ts";

const log = new Log("LOG_CLASS", process.env.LOG_CLASS_LOG_LEVEL);

export const SystemMessageTypes = Object.freeze({
  INFO: "INFO",
  WARN: "WARN",
  ERROR: "ERROR",
  DEBUG: "DEBUG",
  UNKNOWN: "UNKNOWN",
});

/** What a message leaves in the daily file and in the system journal. */
export interface LogEntry {
  module: string;
  subModule: string;
  facility: string;
  user: string;
  messageKey: string;
  message: string;
  ip: string | null;
  /** Epoch milliseconds; the writer sets it. */
  time?: number;
}

/** The two queues of the system log writer: one for the daily file, one for the database. */
export interface SystemLogQueues {
  push(entry: LogEntry): void;
  pushToDb(entry: LogEntry): void;
}

/** The histories of people and cards, once their tables are open. */
export interface Histories {
  /** Holds back what the transaction in force can still undo. */
  readonly connection?: { onceStored(tell: () => void): void };
  readonly EmployeeLog?: {
    add(codeEvent: string, data: unknown, user: string, employeeId: number | null): Promise<unknown>;
  };
  readonly IdentifierLog?: {
    add(
      codeEvent: string,
      data: unknown,
      identifierId: number | null,
      user: string,
      employeeId: number | null,
    ): Promise<unknown>;
  };
}

/** Who is being served. */
interface Client {
  address: string | null;
}

interface MessageProps {
  module?: string;
  subModule?: string;
  user?: string;
  data?: unknown;
}

/** One system message in flight: made from a catalogue entry, completed by its owner, then logged and replied. */
export class SMess {
  code: number;
  facility: string;
  name: string;
  message: string;
  module: string;
  subModule: string;
  user: string;
  data?: unknown;
  declare log?: MessageLog;

  constructor(entry: Partial<MessageEntry>, props: MessageProps) {
    this.code = entry.code as number;
    this.facility = entry.facility as string;
    this.name = entry.name || "DEFAULT_MESSAGE";
    this.message = entry.message as string;
    this.module = props.module || "MODULE_NAME";
    this.subModule = props.subModule || "SUB_MODULE_NAME";
    this.user = props.user || "user";
    this.data = props.data;
  }

  /** Takes over the outcome. An entry without a code leaves the one that was there. */
  assign(entry: MessageEntry | null | undefined): this {
    return Object.assign(this, entry);
  }

  updateMessage(text: string): void {
    this.message = text;
  }

  updateFacility(facility: string | null | undefined): void {
    this.facility = facility ?? this.facility;
  }
}

type MessageFields = Partial<Pick<LogEntry, "module" | "subModule" | "user" | "message" | "facility">>;

/** A finished message, or its key with the fields as a record or one by one. */
type LogArguments =
  | [message: SMess]
  | [key: string, fields: MessageFields]
  | [key: string, module: string, subModule: string, user: string, text?: string | null];

/** Tells from which level on the console shows what a module says. The access rules have a setting of another name. */
export function consoleLevelOf(module: string): number {
  const name = module === "EMPLOYEE_MANAGMENT" ? "EMPLOYEE_MANGEMENT_HANDLER" : module;
  return checkLogLevel(process.env[`${name}_LOG_LEVEL`]);
}

/** The one front through which the whole server reports what happens. */
export class ResponseActionClass {
  readonly SystemMessageTypes = SystemMessageTypes;
  SystemMessage: Catalogue | null = null;
  private readonly client = new AsyncLocalStorage<Client>();
  private latestAddress: string | null = null;

  constructor(
    readonly systemLogHandler: SystemLogQueues,
    private readonly histories: Histories = {},
  ) {}

  init(): void {
    try {
      for (const entry of Object.values(SystemMessage)) entry.log = this.bindersOf(entry.name);
      this.SystemMessage = SystemMessage;
    } catch (error) {
      log.error((error as Error).message);
    }
  }

  /** The client address of the request being served; outside of one, that of the latest request. */
  get ipUser(): string | null {
    return this.client.getStore()?.address ?? this.latestAddress;
  }

  /** Every message that `serve` causes carries the address of the client, for as long as the client has one. */
  serve(client: Client, serve: () => void): void {
    this.latestAddress = client.address;
    this.client.run(client, serve);
  }

  makeByProps(key: MessageKey, props: MessageProps): SMess {
    const entry = this.SystemMessage?.[key];
    if (!entry) throw new Error(`${key} Key doenst found.`);
    return new SMess(entry, props);
  }

  /** Writes to the console and the daily file. */
  consoleLog(...args: LogArguments): void {
    const { key, module, subModule, user, message, facility } = fieldsOf(args);
    const entry = this.entryOf(key);
    const level = facility ?? entry?.facility ?? SystemMessageTypes.UNKNOWN;
    const text = message ?? entry?.message ?? "DEFAULT_MESSAGE";
    this.systemLogHandler.push(this.logEntry(key, module, subModule, level, user, text));
    const line = new consoleMessage(module, subModule, user, consoleLevelOf(module));
    const print = printers[level as Facility];
    if (print) print(line, text);
    else log.error("Warrnin not set facility", level, key);
  }

  /** Writes to the system journal in the database. */
  systemLog(...args: LogArguments): void {
    const { key, module, subModule, user, message, facility } = fieldsOf(args);
    const known = this.entryOf(key);
    if (!known) log.error(`KEY [${key}] MESSAGE [Not found message key.]`);
    const entry = known ?? SystemMessage.DEFAULT_MESSAGE;
    const level = (args[0] instanceof SMess && facility) || entry.facility;
    this.systemLogHandler.pushToDb(
      this.logEntry(key, module, subModule, level, user, message ?? entry.message),
    );
  }

  /** Writes to the history of a person, or nothing without one. */
  employeeLog(key: string, data: unknown, userLogin: string, employeeId: number | null): void {
    this.onceStored(() => this.histories.EmployeeLog?.add(key, data, userLogin, employeeId || null));
  }

  /** Writes to the history of a card. */
  identifierLog(
    key: string,
    data: unknown,
    identifierId: number | null,
    userLogin: string,
    employeeId: number | null,
  ): void {
    this.onceStored(() =>
      this.histories.IdentifierLog?.add(key, data, identifierId, userLogin, employeeId || null),
    );
  }

  private onceStored(tell: () => unknown): void {
    const { connection } = this.histories;
    if (connection) connection.onceStored(tell);
    else tell();
  }

  private entryOf(key: string): MessageEntry | undefined {
    return this.SystemMessage?.[key as MessageKey];
  }

  private bindersOf(key: MessageKey): MessageLog {
    return {
      system: (...fields) => this.systemLog(key, ...fields),
      console: (...fields) => this.consoleLog(key, ...fields),
      employee: (...fields) => this.employeeLog(key, ...fields),
      identifier: (...fields) => this.identifierLog(key, ...fields),
    };
  }

  private logEntry(
    messageKey: string,
    module: string,
    subModule: string,
    facility: string,
    user: string,
    message: string,
  ): LogEntry {
    return { module, subModule, facility, user, messageKey, message, ip: this.ipUser };
  }
}

const printers: Record<Facility, (line: consoleMessage, text: string) => void> = {
  INFO: (line, text) => line.info(text),
  WARN: (line, text) => line.warn(text),
  ERROR: (line, text) => line.error(text),
  DEBUG: (line, text) => line.debug(text),
};

function fieldsOf([first, ...rest]: LogArguments) {
  if (first instanceof SMess) return { ...first, key: first.name };
  const [second, subModule, user, message] = rest as [string | MessageFields, string, string, string?];
  const fields = typeof second === "object" ? second : { module: second, subModule, user, message };
  return { key: first, ...(fields as Required<MessageFields>) };
}
