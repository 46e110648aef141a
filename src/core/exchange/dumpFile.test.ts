/*
 * Checks the reader of dumps against real files: each test writes a text to a temporary folder and
 * opens it from there. The cases cover rows that come back unchanged, JSON that is no dump, and
 * texts that are broken or wrongly encoded.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { DumpFile } from "./dumpFile.ts";

const folder = mkdtempSync(join(tmpdir(), "tessaro-dump-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Each call overwrites the same file. A dump keeps only the path and the positions of its lists,
 * so its rows must be read before the next call.
 */
function open(content: string | Buffer): Promise<DumpFile | undefined> {
  const path = join(folder, "dump.json");
  writeFileSync(path, content);
  return DumpFile.open(path);
}

async function rowsOf(dump: DumpFile | undefined, name: string): Promise<object[]> {
  const rows: object[] = [];
  for await (const portion of dump?.rows(name) ?? []) rows.push(...portion);
  return rows;
}

test("gives back long lists row by row, whatever their texts hold", async () => {
  // Quotes, brackets, commas and a backslash inside a text must not be taken for structure, and
  // characters of several bytes may be cut by the end of a portion.
  const text = '"]},\\ {[Фёдор😀\n';
  // Texts of 0 to 39 copies make the rows differ in length, so portions end at different places
  // within them.
  const row = (id: number) => ({ id, text: text.repeat(id % 40), nested: { list: [[id], {}], text } });
  const content = {
    version: { lists: [1, [2]], text },
    Employee: Array.from({ length: 5000 }, (_, id) => row(id)),
    Empty: [],
    User: [row(1)],
    Text: "[]",
    Numbers: [1, 2],
  };
  for (const indent of [0, 2]) {
    const dump = await open(`\uFEFF ${JSON.stringify(content, null, indent)}\r\n`);
    expect(await rowsOf(dump, "Employee")).toEqual(content.Employee);
    expect(await rowsOf(dump, "User")).toEqual(content.User);
    const tables = ["Employee", "User", "Empty", "Text", "version", "Other"].filter((name) =>
      dump?.has(name),
    );
    // An empty list counts as no table, and neither does a text that looks like a list.
    expect(tables).toEqual(["Employee", "User"]);
    expect(["Employee", "Numbers"].map((name) => dump?.isOfRecords(name))).toEqual([true, false]);
  }
});

test("JSON that holds no tables is no dump", async () => {
  for (const content of ['[{"fullName":"Anna"}]', "[]", "5", "null", '"text"'])
    expect(await open(content)).toBeUndefined();
  // An empty object is accepted as a dump without tables.
  expect((await open("{}"))?.has("User")).toBe(false);
});

test.for([
  '{"User":[{"id":1},{"id":2}',
  '{"User":[{"id":1}]',
  '{"User":[{"id":1},]}',
  '{"User":[,{"id":1}]}',
  '{"User":[{"id":1}{"id":2}]}',
  '{"User":[{"id":1}}}',
  '{"User":[{"id":1}],}',
  '{"User":[{"password":"secret}]}',
  "id;name\n1;secret",
  "",
])("refuses %s", async (content) => {
  await expect(open(content)).rejects.toThrow("The file is no complete JSON.");
});

test("refuses texts in another encoding", async () => {
  // Bytes are joined because a string would be written as UTF-8, in which 0xc0 can't occur.
  const windows1251 = Buffer.from([0xc0, 0xed, 0xed, 0xe0]);
  const content = [Buffer.from('{"User":[{"name":"'), windows1251, Buffer.from('"}]}')];
  await expect(open(Buffer.concat(content))).rejects.toThrow("UTF-8");
});
