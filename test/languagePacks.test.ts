/*
 * Holds the English and Russian texts against each other and against what uses them: the reasons
 * for refusing firmware, the markup of the pages and the guides. The nested packs are flattened
 * into pairs of path and text, and the tests compare those lists.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { firmwareRefusals } from "../src/core/firmwareRefusal.ts";

type Pack = { [key: string]: string | Pack };

/**
 * The paths are relative, so the tests have to run from the root of the project.
 */
const packs = ["en", "ru"].map((name): Pack => JSON.parse(readFileSync(`lang/${name}.json`, "utf8")));
const [english = {}, russian = {}] = packs;

/** Each text with the path of its key. */
function texts(pack: Pack): [path: string, text: string][] {
  // Goes down into nested packs and keeps their order: { a: { b: "x" } } gives ["a.b", "x"].
  return Object.entries(pack).flatMap(([key, value]) =>
    typeof value === "string"
      ? [[key, value]]
      : texts(value).map(([path, text]): [string, string] => [`${key}.${path}`, text]),
  );
}

function paths(pack: Pack): string[] {
  return texts(pack).map(([path]) => path);
}

test("both packs have the same keys in the same order", () => {
  expect(paths(russian)).toEqual(paths(english));
});

test("no text is empty", () => {
  expect(packs.flatMap(texts).filter(([, text]) => !text.trim())).toEqual([]);
});

test("whoever is refused a firmware file can read why", () => {
  const { refusals } = english.firmwareModal as Pack;
  // The order counts as well, so a new reason needs its text at the same place.
  expect(Object.keys(refusals as Pack)).toEqual(firmwareRefusals);
});

test("the markup of the pages asks only for texts that exist", () => {
  const markup = readdirSync("web", { recursive: true, encoding: "utf8" }).filter((name) =>
    name.endsWith(".html"),
  );
  const asked = markup.flatMap((name) => [
    ...readFileSync(`web/${name}`, "utf8").matchAll(/\{\{lang\.([\w.]+)\}\}/g),
  ]);
  // Without this the test would pass if the pattern no longer matched anything.
  expect(asked.length).toBeGreaterThan(0);
  const known = new Set(paths(english));
  // Lists the unknown paths, so that a failure names them.
  expect(asked.map(([, path = ""]) => path).filter((path) => !known.has(path))).toEqual([]);
});

test.each(["en", "ru"])("the guide names things as the pages do (%s)", (language) => {
  const guide = readFileSync(`docs/${language}.html`, "utf8");
  // The s flag lets a name run over a line break, and the lazy match ends at the nearest closing
  // tag.
  const named = [...guide.matchAll(/<b>(.+?)<\/b>/gs)].map(([, name = ""]) => name.replace("&amp;", "&"));
  expect(named.length).toBeGreaterThan(0);
  const shown = texts(JSON.parse(readFileSync(`lang/${language}.json`, "utf8")));
  // Long words say where they may be parted.
  const known = new Set(shown.map(([, text]) => text.replaceAll("\u00ad", "")));
  // The buttons for files name their format, too.
  expect(named.filter((name) => !known.has(name.replace(/ CSV$/, "")))).toEqual([]);
});
