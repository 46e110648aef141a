import { join } from "node:path";
import winston from "winston";
import DailyRotateFile from "winston-daily-rotate-file";
import { runtimeDir } from "../../utils/runtimeDir.ts";
import type { TimedEntry } from "./queue.ts";

const levels: Partial<Record<string, "warn" | "error">> = { WARN: "warn", ERROR: "error" };

/** The log file of the day, one line a message. Closed files are compressed and kept for a day. */
export class DailyFile {
  private readonly file = new DailyRotateFile({
    dirname: join(runtimeDir(), "logs", "SystemLog"),
    filename: "SystemLog-%DATE%.log",
    datePattern: "YYYY-MM-DD",
    maxSize: "5m",
    maxFiles: "1d",
    zippedArchive: true,
    level: "verbose",
  });
  private readonly logger = winston.createLogger({
    levels: winston.config.npm.levels,
    format: winston.format.printf(({ level, message }) => `${level}: ${message}`),
    transports: [this.file],
  });

  write(entry: TimedEntry): void {
    const { time, module, subModule, messageKey, user, ip, message } = entry;
    const fields = [new Date(time).toISOString(), module, subModule, messageKey, user, ip, message];
    this.logger.log(levels[entry.facility] ?? "info", fields.map(onOneLine).join(" | "));
  }

  /** Resolves when everything written so far is in the file, which takes no more. */
  close(): Promise<void> {
    return new Promise((resolve) => {
      this.file.once("finish", () => resolve());
      this.file.close?.();
    });
  }
}

/** A login name with a line break in it could forge whole lines. */
function onOneLine(field: string | null): string {
  return (field ?? "").replaceAll("\r", "\\r").replaceAll("\n", "\\n");
}
