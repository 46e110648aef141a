/*
 * Loads language packs from a temporary directory that stands for the one in the data directory,
 * and checks which languages are offered, how gaps are filled and when the start is refused. The
 * built-in Russian pack serves as the model, so the expectations follow its texts when they
 * change.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { serverRoot } from "../utils/runtimeDir.ts";
import { load } from "./LanguageClass.ts";
import { differenceInPercent } from "./language/difference.ts";

const builtIn = readFileSync(join(serverRoot, "lang/ru.json"), "utf8");
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tessaro-lang-"));
  // The real exit would end the test run, and a mock that returned would let load() go on after a
  // refusal.
  vi.spyOn(process, "exit").mockImplementation((code) => {
    throw new Error(`ended with ${code}`);
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

const offer = (files: Record<string, string>) => {
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  return [...load(folder).keys()];
};

test("offers the built-in packs where the data directory has none", () => {
  expect([...load(join(folder, "missing")).keys()]).toEqual(["en", "ru"]);
  mkdirSync(join(folder, "translation"));
  // Neither a folder nor a language outside the allowed list counts as a pack, so the built-in
  // ones remain.
  expect(offer({ "de.json": "{}" })).toEqual(["en", "ru"]);
});

test("packs of the data directory take their place", () => {
  // One usable pack replaces the whole built-in set, hence no "en". "et" has no built-in
  // counterpart here and is not compared.
  expect(offer({ "ru.json": builtIn, "et.json": '{"a":"b"}', "de.json": "{}" })).toEqual(["et", "ru"]);
});

test("a pack from before the texts were written anew still counts as the same", () => {
  expect(offer({ "en.json": readFileSync(join(serverRoot, "lang/former/en.json"), "utf8") })).toEqual(["en"]);
});

test("what a pack lacks comes from the built-in one of its name, or else from the English one", () => {
  const { field: _, ...older } = JSON.parse(builtIn);
  older.loginPage = { ...older.loginPage, login: "Имя для входа", own: "ещё" };
  // A null where a group of texts belongs is treated like a missing group.
  older.frame = null;
  // As Windows tools write it.
  offer({ "ru.json": `\uFEFF${JSON.stringify(older)}`, "et.json": '{"add":"Lisa"}' });
  const packs = load(folder);
  const { field, frame, loginPage } = JSON.parse(builtIn);
  expect(packs.get("ru")).toMatchObject({
    field,
    frame,
    loginPage: { ...loginPage, login: "Имя для входа", own: "ещё" },
  });
  expect(packs.get("et")).toMatchObject({ add: "Lisa", save: "Save" });
});

test("a pack that is another, or none at all, ends the start", () => {
  // The error thrown by the mocked exit is caught inside load(), which then exits again with the
  // same code.
  expect(() => offer({ "ru.json": '{"other":"texts"}' })).toThrow("ended with 1");
  expect(() => offer({ "ru.json": "no pack" })).toThrow("ended with 1");
});

// Letter case doesn't count, and two of four letters changed make 50.
test.each([
  [{}, {}, 0],
  [{ a: "ЖУК" }, { a: "жук" }, 0],
  [{ a: "abcd" }, { a: "abxy" }, 50],
  [{ a: "", b: { c: "x" } }, { a: "", d: "unseen" }, 50],
])("%j differs from %j by %i percent", (pack, known, percent) => {
  expect(differenceInPercent(pack, known)).toBe(percent);
});
