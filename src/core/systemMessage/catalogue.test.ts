import { readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { serverRoot } from "../../utils/runtimeDir.ts";
import { loadCatalogue } from "./catalogue.ts";
import { messageKeys } from "./keys.ts";

const everyText = Object.fromEntries(messageKeys.map((key) => [key, `text of ${key}`]));

function load({ language, texts = everyText }: { language?: string; texts?: Record<string, string | null> }) {
  const readFile = vi.fn(() => JSON.stringify(texts));
  const log = { info: vi.fn(), warn: vi.fn() };
  const catalogue = loadCatalogue(language, readFile, log);
  return { catalogue, readFile, log };
}

describe("loadCatalogue", () => {
  it.each([
    ["ru", "messageLogRu.json", "Русский язык выбран для сообщений системного журнала и консоли"],
    ["RU", "messageLogRu.json", "Русский язык выбран для сообщений системного журнала и консоли"],
    ["EN", "messageLogEn.json", "English language is selected for system log and console log"],
    ["pl", "messageLogEn.json", "English language is selected for system log and console log"],
    [undefined, "messageLogEn.json", "English language is selected for system log and console log"],
  ])("reads for LOG_LANGUAGE %s the file %s", (language, file, line) => {
    const { readFile, log } = load({ language });
    expect(readFile.mock.calls).toEqual([[file]]);
    expect(log.info.mock.calls).toEqual([[line]]);
    expect(log.warn).not.toHaveBeenCalled();
  });

  it("shows the key where a text is missing, tells so in one line, and leaves empty texts alone", () => {
    const { MODE_GET_OK: _, ...others } = everyText;
    const { catalogue, log } = load({ texts: { ...others, INIT_OK: null, LOGIN_OK: "" } });
    expect(catalogue.MODE_GET_OK.message).toBe("MODE_GET_OK");
    expect(catalogue.INIT_OK.message).toBe("INIT_OK");
    expect(catalogue.LOGIN_OK.message).toBe("");
    expect(log.warn.mock.calls).toEqual([
      [
        "Перевод отсутствует в messageLogEn.json для 2 ключ(ей), в message выведено имя ключа: MODE_GET_OK, INIT_OK",
      ],
    ]);
  });

  it.each([
    ["CONTROLLER_ADD_OK", 200, "INFO"],
    ["MODE_TIME_ZONES_INVALID_DATA", 500, "ERROR"],
    ["EMPLOYEE_GET_ERROR_NOT_FOUND", 404, "WARN"],
    ["ERROR", 500, "ERROR"],
    ["CONTROLLER_PULL_INFO_DEBUG", 200, "DEBUG"],
    ["ACCESS_IDENTIFIER_WARN_NO_EMPLOYEE", 200, "WARN"],
    ["SYNC_EVENT_STATUS", 200, "INFO"],
    ["FIRE_MODE_CONTROL_LOCKED", 423, "WARN"],
    ["DEPARTMENTS_GET_ERROR_NOT_FOUND", 204, "WARN"],
    ["CONTROLLER_PULL_EVENT_ERROR", 200, "ERROR"],
    ["LOGIN_BY_LINK_ERROR_NOT_FOUND_INCORRECT", 404, "ERROR"],
  ] as const)("answers with %s as %i %s", (name, code, facility) => {
    expect(load({}).catalogue[name]).toEqual({ code, facility, name, message: `text of ${name}` });
  });

  it("gives messages that are only logged no code", () => {
    const { catalogue } = load({});
    expect(catalogue.SYSTEM_STATE_RUN).not.toHaveProperty("code");
    expect(messageKeys.filter((key) => !("code" in catalogue[key]))).toHaveLength(24);
  });

  it("lets nobody change the set of messages, while the entries stay open for their log binders", () => {
    const { catalogue } = load({});
    expect(Object.isFrozen(catalogue)).toBe(true);
    expect(Object.isExtensible(catalogue.ERROR)).toBe(true);
  });
});

describe("the translation files", () => {
  const [english, russian] = ["messageLogEn.json", "messageLogRu.json"].map(
    (name): Record<string, string> =>
      JSON.parse(readFileSync(join(serverRoot, "lang", "translation", name), "utf8")),
  ) as [Record<string, string>, Record<string, string>];

  it("hold a text for each message, in the same order", () => {
    expect(Object.keys(english)).toEqual(messageKeys);
    expect(Object.keys(russian)).toEqual(messageKeys);
  });

  it("announce details alike, because callers append them in either language", () => {
    const announcement = (text = "") => /((status|статус)?:)?$/i.exec(text)?.[0].toLowerCase();
    const unlike = messageKeys.filter(
      (key) =>
        english[key] &&
        russian[key] &&
        announcement(english[key]) !== announcement(russian[key])?.replace("статус", "status"),
    );
    expect(unlike).toEqual([]);
  });
});
