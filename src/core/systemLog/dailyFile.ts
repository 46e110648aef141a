import { EOL } from "node:os";
import { join } from "node:path";
import DailyRotateFile from "winston-daily-rotate-file";
import { onOneLine } from "../../utils/logger.ts";
import { runtimeDir } from "../../utils/runtimeDir.ts";
import { log, type TimedEntry } from "./queue.ts";

const levels: Partial<Record<string, string>> = { WARN: "warn", ERROR: "error" };

/**
 * The log file of the day, one line a message. Closed files are compressed and kept for a day. A full disk or a
 * folder without rights must not end the server: the file is opened when there is something to write, and again
 * after a failure.
 */
export class DailyFile {
  private file?: DailyRotateFile;

  /** Throws when the file can't be opened. */
  write(entry: TimedEntry): void {
    const { time, module, subModule, messageKey, user, ip, message } = entry;
    const fields = [new Date(time).toISOString(), module, subModule, messageKey, user, ip, message];
    this.file ??= this.open();
    this.file.logStream.write(
      `${levels[entry.facility] ?? "info"}: ${fields.map((field) => onOneLine(field ?? "")).join(" | ")}${EOL}`,
    );
  }

  /** Resolves when everything written so far is in the file. */
  async close(): Promise<void> {
    const stream = this.file?.logStream;
    if (stream) await new Promise<void>((resolve) => stream.end(resolve));
    this.file = undefined;
  }

  private open(): DailyRotateFile {
    const file = new DailyRotateFile({
      dirname: join(runtimeDir(), "logs", "SystemLog"),
      filename: "SystemLog-%DATE%.log",
      datePattern: "YYYY-MM-DD",
      maxSize: "5m",
      maxFiles: "1d",
      zippedArchive: true,
    });
    const abandon = (error: Error) => {
      if (this.file !== file) return;
      this.file = undefined;
      file.logStream.end();
      log.warn(`The daily log file has failed: ${error.message}`);
    };
    // The one tells of compressing closed files, the other of writing.
    file.on("error", abandon);
    file.logStream.on("error", abandon);
    return file;
  }
}
