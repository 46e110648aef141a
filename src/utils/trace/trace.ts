import { createWriteStream, openSync, type WriteStream } from "node:fs";
import { basename } from "node:path";
import { APP_VERSION } from "../../core/global.ts";
import { localTime, localTimeInName } from "../localTime.ts";
import { Log } from "../logger.ts";
import { positiveInteger } from "../numbers.ts";
import { listFiles, newFile, type TraceFile } from "./files.ts";

const log = new Log("PROTOCOL_TRACE", undefined);

const DEF_MINUTES = 30;
const MAX_MINUTES = 24 * 60;
const MAX_FILE_BYTES = 200 * 1024 * 1024;

/** The running trace, or the last one. */
const trace = {
  enabled: false,
  fileName: null as string | null,
  startedAt: null as number | null,
  until: null as number | null,
  /** What this trace has written. */
  bytes: 0,
  user: "-",
  stopReason: null as string | null,
};

export type TraceStatus = typeof trace & {
  maxMinutes: number;
  maxFileBytes: number;
  files: (TraceFile & { active: boolean })[];
};

let file: WriteStream | undefined;
let stopTimer: NodeJS.Timeout | undefined;

/** Fails when the file can't be made. */
export function start(minutes?: unknown, user = "-"): TraceStatus {
  const duration = Math.min(positiveInteger(minutes) ?? DEF_MINUTES, MAX_MINUTES);
  stop("restart");
  const startedAt = Date.now();
  const path = newFile(localTimeInName(startedAt));
  file = open(path);
  stopTimer = setTimeout(stop, duration * 60_000, "timeout").unref();
  Object.assign(trace, {
    enabled: true,
    fileName: basename(path),
    startedAt,
    until: startedAt + duration * 60_000,
    bytes: 0,
    user,
    stopReason: null,
  });
  writeLine(`# START user=[${user}] minutes=[${duration}] app=[${APP_VERSION}]`);
  log.info(`Журнал обмена включён на ${duration} мин: ${path}`);
  writeLine(
    '# формат: <время> <линия> -> запрос | <- ответ (+мс) | !! таймаут/ошибка; после "|" - расшифровка заголовка',
  );
  return status();
}

export function stop(reason = "user"): TraceStatus {
  if (!trace.enabled) return status();
  trace.enabled = false;
  trace.stopReason = reason;
  append(`# STOP reason=[${reason}] bytes=[${trace.bytes}]`);
  clearTimeout(stopTimer);
  file?.end();
  file = undefined;
  log.info(`Журнал обмена выключен (${reason}): ${trace.fileName}`);
  return status();
}

export function status(): TraceStatus {
  const files = listFiles().map((entry) => ({
    ...entry,
    active: trace.enabled && entry.name === trace.fileName,
  }));
  return { ...trace, maxMinutes: MAX_MINUTES, maxFileBytes: MAX_FILE_BYTES, files };
}

export function isEnabled(): boolean {
  return trace.enabled;
}

export function writeLine(text: string): void {
  if (!trace.enabled) return;
  append(text);
  if (trace.bytes >= MAX_FILE_BYTES) stop("size limit");
}

function append(text: string): void {
  const now = Date.now();
  const line = `${localTime(now)}.${String(now % 1000).padStart(3, "0")} ${text}\n`;
  trace.bytes += Buffer.byteLength(line);
  file?.write(line);
}

function open(path: string): WriteStream {
  const stream = createWriteStream(path, { fd: openSync(path, "a") });
  stream.on("error", (error) => {
    log.error(`Ошибка записи ${basename(path)}: ${error.message}`);
    if (file === stream) stop("write error");
  });
  return stream;
}
