import { existsSync, mkdirSync, readdirSync, statSync, unlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { Log } from "../logger.ts";
import { runtimeDir } from "../runtimeDir.ts";

const log = new Log("PROTOCOL_TRACE", undefined);

const directory = join(runtimeDir(), "logs", "ProtocolTrace");
const FILE_PREFIX = "trace_";
const FILE_EXT = ".log";
const MAX_FILES = 20;

export interface TraceFile {
  name: string;
  size: number;
  mtime: number;
}

/** Newest first. */
export function listFiles(): TraceFile[] {
  if (!existsSync(directory)) return [];
  return readdirSync(directory)
    .filter(isTraceFile)
    .map((name) => {
      const { size, mtimeMs } = statSync(join(directory, name));
      return { name, size, mtime: Math.trunc(mtimeMs) };
    })
    .sort((first, second) => second.mtime - first.mtime);
}

/** The path for a file that begins now, after making room for it. */
export function newFile(timeText: string): string {
  mkdirSync(directory, { recursive: true });
  for (const { name } of listFiles().slice(MAX_FILES - 1)) {
    try {
      unlinkSync(join(directory, name));
    } catch (error) {
      log.error(`Не удалось удалить ${name}: ${(error as Error).message}`);
    }
  }
  return join(directory, `${FILE_PREFIX}${timeText}${FILE_EXT}`);
}

/** The path of a trace file that a request names; null for any other file. */
export function resolveFile(name: string | null | undefined): string | null {
  if (!name || basename(name) !== name || !isTraceFile(name)) return null;
  const path = join(directory, name);
  return existsSync(path) ? path : null;
}

function isTraceFile(name: string): boolean {
  return name.startsWith(FILE_PREFIX) && name.endsWith(FILE_EXT);
}
