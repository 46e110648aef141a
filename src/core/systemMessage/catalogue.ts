import type { Log } from "../../utils/logger.ts";
import { type Facility, gradeOf } from "./grade.ts";
import { type MessageKey, messageKeys } from "./keys.ts";

/** The logging operations with the key of one message already supplied. */
export interface MessageLog {
  system(module: string, subModule: string, user: string, text?: string | null): void;
  console(module: string, subModule: string, user: string, text?: string | null): void;
  employee(data: unknown, userLogin: string, employeeId: number | null): void;
  identifier(data: unknown, identifierId: number | null, userLogin: string, employeeId: number | null): void;
}

export interface MessageEntry {
  code?: number;
  facility: Facility;
  name: MessageKey;
  message: string;
  /** Present once the logging front has started. */
  log?: MessageLog;
}

export type Catalogue = Readonly<Record<MessageKey, MessageEntry>>;

const english = {
  file: "messageLogEn.json",
  chosen: "English language is selected for system log and console log",
};
const russian = {
  file: "messageLogRu.json",
  chosen: "Русский язык выбран для сообщений системного журнала и консоли",
};

/** Joins the keys with their texts in the language of the log. */
export function loadCatalogue(
  language: string | undefined,
  readFile: (name: string) => string,
  log: Pick<Log, "info" | "warn">,
): Catalogue {
  const { file, chosen } = language?.toUpperCase() === "RU" ? russian : english;
  log.info(chosen);
  const texts: Partial<Record<MessageKey, string | null>> = JSON.parse(readFile(file));
  const missing = messageKeys.filter((key) => (texts[key] ?? null) === null);
  if (missing.length > 0)
    log.warn(
      `Перевод отсутствует в ${file} для ${missing.length} ключ(ей), в message выведено имя ключа: ${missing.join(", ")}`,
    );
  return Object.freeze(
    Object.fromEntries(messageKeys.map((key) => [key, entryOf(key, texts[key] ?? key)])) as Catalogue,
  );
}

function entryOf(name: MessageKey, message: string): MessageEntry {
  const [facility, code] = gradeOf(name);
  return code === undefined ? { facility, name, message } : { code, facility, name, message };
}
