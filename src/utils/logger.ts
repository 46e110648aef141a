import { formatWithOptions } from "node:util";
import { BasicResponse } from "./response.ts";

/** A logger prints a line when its own level is at least the line's. */
export const Loglevel = { VERBOSE: 6, DEBUG: 5, INFO: 4, WARN: 3, ERROR: 2, CRITICAL: 1 } as const;

type LevelName = keyof typeof Loglevel;

const LoglevelStr: Record<LevelName, string> = {
  VERBOSE: "VERB",
  DEBUG: "DEBG",
  INFO: "INFO",
  WARN: "WARN",
  ERROR: "ERROR",
  CRITICAL: "CRIT",
};

/** No reset follows a line: its colour holds until the next line brings its own. */
const colour: Record<LevelName, string> = {
  VERBOSE: "\u001b[34m",
  DEBUG: "\u001b[33m",
  INFO: "\u001b[32m",
  WARN: "\u001b[35m",
  ERROR: "\u001b[31m",
  CRITICAL: "\u001b[36m",
};

export function checkLogLevel(level: unknown): number {
  const number = typeof level === "string" ? Number.parseInt(level, 10) : level;
  return (Object.values(Loglevel) as unknown[]).includes(number) ? (number as number) : Loglevel.DEBUG;
}

/** A function is called only when the line is printed: for texts that cost something to build. */
type Printable = unknown | (() => unknown);

export class Log {
  loglevel: number;

  constructor(
    readonly name: string,
    level: unknown,
  ) {
    this.loglevel = checkLogLevel(level);
  }

  get ts(): string {
    return timeText();
  }

  verbose(value: Printable): void {
    this.print("VERBOSE", value);
  }

  debug(value: Printable): void {
    this.print("DEBUG", value);
  }

  info(value: Printable): void {
    this.print("INFO", value);
  }

  warn(value: Printable): void {
    this.printDisplayed("WARN", [value]);
  }

  error(...values: Printable[]): void {
    this.printDisplayed("ERROR", values);
  }

  critical(value: Printable): void {
    this.print("CRITICAL", value);
  }

  private print(level: LevelName, value: Printable): void {
    if (this.loglevel >= Loglevel[level]) this.write(level, onOneLine(String(resolve(value))));
  }

  private printDisplayed(level: LevelName, values: Printable[]): void {
    if (this.loglevel >= Loglevel[level]) this.write(level, ` ${display(values.map(resolve))} `);
  }

  private write(level: LevelName, text: string): void {
    const caller = process.env.ENV_FILE === "build" ? "" : callerOf(this.write);
    console.log(
      "%s",
      `${colour[level]} ${caller} [${this.ts}][${LoglevelStr[level]}][${this.name}][${text}]`,
    );
  }
}

/** The logger of one system message: its lines name the user and the place in the system. */
export class consoleMessage {
  readonly loglevel: number;

  constructor(
    readonly module: string,
    readonly subModule: string,
    readonly user: string,
    level: unknown,
  ) {
    this.loglevel = checkLogLevel(level);
  }

  debug(value: unknown): void {
    this.print("DEBUG", value);
  }

  info(value: unknown): void {
    this.print("INFO", value);
  }

  warn(value: unknown): void {
    this.print("WARN", value);
  }

  error(...values: unknown[]): void {
    this.print("ERROR", values.join(","));
  }

  critical(value: unknown): void {
    this.print("CRITICAL", value);
  }

  private print(level: LevelName, value: unknown): void {
    if (this.loglevel < Loglevel[level]) return;
    const fields = [timeText(), LoglevelStr[level], this.user, this.module, this.subModule];
    const line = `${fields.map((field) => `[${field}]`).join("")}   ${value}`;
    console.log("%s", `${colour[level]} ${onOneLine(line)}`);
  }
}

function timeText(): string {
  return new Date().toLocaleString();
}

function resolve(value: Printable): unknown {
  return typeof value === "function" ? value() : value;
}

/** Texts come from outside, too: a login name with a line break in it could forge whole lines. */
export function onOneLine(text: string): string {
  return text.replace(/\p{Cc}/gu, (character) => escapes.get(character) ?? "");
}

const escapes = new Map([
  ["\n", "\\n"],
  ["\r", "\\r"],
  ["\t", "\t"],
]);

function display(values: unknown[]): string {
  return values
    .map((value) => (typeof value === "string" ? onOneLine(value) : withoutStatement(value)))
    .map((value) => (typeof value === "string" ? value : formatWithOptions({ depth: 3 }, "%O", value)))
    .join(" ");
}

/**
 * A failure as it may be printed. A database error, alone or in a result, carries its statement with the values,
 * password hashes among them, and its stack lacks its text.
 */
function withoutStatement(value: unknown): unknown {
  if (value instanceof BasicResponse) return onOneLine(String(value));
  if (!(value instanceof Error)) return value;
  const place = value.stack?.match(/^ {4}at .*/gm) ?? [];
  return [onOneLine(`${value.name}: ${value.message}`), ...place].join("\n");
}

/** The function that called the logging method, with its line: the third frame above `write`. */
function callerOf(write: (...args: never[]) => unknown): string {
  const holder: { stack?: string } = {};
  Error.captureStackTrace(holder, write);
  const frame = holder.stack?.split("\n")[3] ?? "";
  const [, name = null, line] = /at (?:async )?(?:(\S+) \()?.*:(\d+):\d+\)?$/.exec(frame) ?? [];
  return `${name}(${line})`;
}
