/*
 * Sends people out through the export routes and back in through the import routes, and compares
 * what arrives with what left. addPeople fills the tables, exported fetches a file, send uploads
 * one, and load also reads the journal entries that the upload caused. The tests share the
 * variable api, which gets a new server before each test; some close it midway and put another in
 * its place, to import into empty tables. Besides round trips they check refusals, reports and
 * files that can't be read.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { dataDirectory } from "../../test/support/dataDirectory.ts";
import type { ImportReport } from "../core/personnel/importReport.ts";

/**
 * Awaited imports run after the static ones above, so dataDirectory.ts has been evaluated before
 * the models load.
 */
const { serveApi } = await import("../../test/support/api.ts");
const { models } = await import("../models/index.ts");

type Api = Awaited<ReturnType<typeof serveApi>>;

let api: Api;

// The cleanup reads api when it runs, so it closes whichever server a test has put there last.
beforeEach(async () => {
  api = await serveApi();
  return () => api.close();
});

const allow = { accessTypeSource: "allow", isGuest: false, state: 1 };

/** People with what gets lost easily. */
async function addPeople(): Promise<void> {
  // Each value tests a way to lose data: quotes, a comma, markup, a control character and a line
  // break in one comment, leading zeros in "0012", a birthday below zero, a leading space, a text
  // that looks like a formula. The third person has state 2, where the others have 1.
  const office = await models.Department.table.insert({ name: "Office", accessTypeSource: "allow" });
  const people = await models.Employee.table.insertAll([
    {
      ...allow,
      fullName: "Berg Anna",
      comment: 'a "b", <c>\u0001\r\n',
      personalNumber: "0012",
      birthday: -1,
    },
    { ...allow, fullName: "Иванов Иван Иванович", isGuest: true, sex: 1, position: " x", comment: "=1+2" },
    { ...allow, fullName: "Removed Person", state: 2, imgDist: "./uploads/employees-avatar/x.png" },
  ]);
  const [anna, ivan] = people.map(({ id }) => id);
  await models.DepartmentsHasEmployee.table.insert({ employeeId: anna, departmentsId: office.id });
  // The last number has only digits around its E, so whoever reads it as a number gets 12 times
  // ten to the 456th instead of a card.
  const numbers = ["000000ABCDEF", "0000AABBCCDD", "00000012E456"];
  // Places 0 and 1 go to Anna and place 2 to Ivan, so one person has several cards and the third
  // has none.
  await models.Identifier.table.insertAll(
    numbers.map((number, place) => ({
      number,
      active: 1,
      pinCode: 9876,
      employeeId: place < 2 ? anna : ivan,
    })),
  );
}

async function exported(path: string): Promise<Buffer> {
  const { status, body } = await api.root.get(`/export/${path}`);
  expect(status).toBe(200);
  return body as Buffer;
}

/**
 * Checks nothing itself, so tests of refused files can use it too. The extension in the name
 * matters to some imports, which is why callers can set it.
 */
async function send(path: string, content: string | Buffer, name = "people") {
  const form = new FormData();
  form.append("0", new Blob([content]), name);
  const { status, body } = await api.root.send("POST", `/import/${path}`, form);
  const { messageCode, data } = body as { messageCode: string; data: unknown };
  return { status, messageCode, data };
}

/** Answers what became of the people, and what the system journal tells of it. */
async function load(path: string, content: string | Buffer, name?: string) {
  // The journal goes on growing within a test; entries from before this upload must not count as
  // its own.
  const begin = api.journal.length;
  const { data, ...head } = await send(path, content, name);
  expect(head).toEqual({ status: 200, messageCode: "IMPORT_DATA_START_OK" });
  const told = api.journal.slice(begin);
  // The closing entry has to be the last one. A refusal written after it would fail here.
  expect(told.at(-1)?.messageKey).toMatch(/^IMPORT_DATA_(OK|ERROR)$/);
  const refused = told.filter(({ messageKey }) => messageKey.endsWith("_ERROR"));
  const { leftOut } = data as ImportReport;
  // Cuts off all that stands before the counts, which leaves for example "IMPORTED: [3] REFUSED:
  // [0]".
  return { end: told.at(-1)?.message.replace(/.* IMPORTED/, "IMPORTED"), refused, leftOut };
}

/** What an export tells of everybody, without what a server gives its own rows. */
async function people() {
  const list = JSON.parse(String(await exported("workers/json")));
  // A replacer that answers undefined drops the key, so createdAt and updatedAt vanish at every
  // depth.
  return JSON.parse(JSON.stringify(list, (key, value) => (/edAt$/.test(key) ? undefined : value)));
}

type Worker = { fullName: string; comment: string; birthday: number; identifiers: { number: string }[] };

// Each format comes with a function that reduces people to what the format can carry, and both
// sides of the comparison go through it. In the JSON text the control character is written out as
// an escape, hence the doubled backslash in the XML row. CSV is compared by name, comment,
// birthday and card numbers alone.
test.each([
  ["json", (all: Worker[]) => all],
  // XML knows no control characters, and no difference between nothing and an empty text.
  [
    "xml",
    (all: Worker[]) => JSON.parse(JSON.stringify(all).replaceAll("\\u0001", "").replaceAll("null", '""')),
  ],
  [
    "csv",
    (all: Worker[]) =>
      all.map(({ fullName, comment, birthday, identifiers }) => ({
        fullName,
        comment: comment || "",
        birthday,
        numbers: identifiers.map(({ number }) => number),
      })),
  ],
])("people go out as %s and come into an empty server", async (format, comparable) => {
  await addPeople();
  const before = await people();
  const file = await exported(`workers/${format}`);
  // Every card was given this PIN, and no format may write it out.
  expect(String(file)).not.toContain("9876");
  await api.close();
  api = await serveApi();

  expect((await load(`workers/${format}`, file)).end).toBe("IMPORTED: [3] REFUSED: [0]");
  // Sorted by name, so the order in which either server lists its people doesn't count.
  const byName = (all: Worker[]) =>
    comparable(all.toSorted((first, second) => (first.fullName < second.fullName ? -1 : 1)));
  expect(byName(await people())).toEqual(byName(before));
  // What they have passed until their cards are taken back stays theirs.
  const { Identifier, IdentifierLog } = models;
  // The card is passed as one without an owner, so the answer can only come from the log. The
  // entry about taking it back lies a minute ahead of the moment asked about, so until then the
  // card must still count as that employee's.
  for (const { id, employeeId } of await Identifier.table.find()) {
    const takenBack = { codeEvent: "IDENTIFIER_DELETE_EMPLOYEE_OK", time: Date.now() + 60_000, employeeId };
    await IdentifierLog.table.insert({ ...takenBack, identifierId: id });
    const holder = () => IdentifierLog.holderAt({ id, employeeId: null }, Date.now());
    await expect.poll(holder).toMatchObject({ employeeId });
  }

  const again = await load(`workers/${format}`, file);
  expect(again.end).toBe("IMPORTED: [0] REFUSED: [3]");
  // The brackets make it a match of the whole name. Everybody must be refused once, the person
  // with state 2 included.
  for (const { fullName } of before)
    expect(again.refused.filter(({ message }) => message.includes(`[${fullName}]`))).toHaveLength(1);
  expect(await models.Identifier.table.count()).toBe(3);
});

test.each([
  ["workers/csv", "workers/csv"],
  ["miravo", "miravo/xlsx"],
])("our own sheet, as %s gives it, doubles nobody and brings nobody back", async (source, target) => {
  await addPeople();
  // A name of three words with a short name of its own must still be recognised after the sheet
  // has taken it through its columns.
  const longName = { fullName: "Berg Anna Maria Luise", shortName: "Berg A." };
  await models.Employee.table.update(longName, { fullName: "Berg Anna" });
  const sheet = await exported(source);
  // The sheet still says "Office", which no longer exists. If refused people brought their
  // department along, the count below would be 2.
  await models.Department.table.update({ name: "Former office" }, { name: "Office" });
  const { end, leftOut } = await load(target, sheet, "a.xlsx");
  expect(end).toBe("IMPORTED: [0] REFUSED: [3]");
  expect(leftOut.map(({ reason }) => reason)).toEqual(Array(3).fill("namesake"));
  expect(await models.Department.table.count()).toBe(1);
});

test("of a file full of nobody the first thousand are listed", async () => {
  // Zeros are no records, so all 100,000 are refused without a name. The list stops at 1,000 and
  // more holds the other 99,000.
  const { messageCode, data } = await send("workers/json", JSON.stringify(Array(100_000).fill(0)));
  expect(messageCode).toBe("IMPORT_DATA_START_OK");
  const leftOut = Array(1000).fill({ name: "", reason: "noName" });
  expect(data).toMatchObject({ imported: 0, refused: 100_000, leftOut, more: 99_000 });
}, 60_000);

test("a sheet with semicolons brings all but namesakes, and tells who they are", async () => {
  await models.Employee.table.insertAll(
    ["Person 5", "Person 6", "Person 7"].map((fullName) => ({ ...allow, fullName })),
  );
  // The number that the cell "[](1,8)" of Person 8 stands for, already known here though nobody
  // holds it.
  await models.Identifier.table.insert({ number: "000000010008" });
  const titles = "Department;Position;Last name;First name;Middle name;Birthday;Comment;Card";
  // Last and first name are joined on import, so place 5 becomes "Person 5", a namesake of one
  // inserted above.
  const rows = Array.from({ length: 30 }, (_, place) => `;;Person;${place};;3.2.1980;;[](1,${place})`);
  const file = (dates: string) => [titles, ...rows].join("\r\n").replaceAll("3.2.1980", dates);
  // Given a text, replace changes only the first match, so just the first person gets a day that
  // doesn't exist. With the titles as row 1, that is row 2, and place 29 is row 31.
  const bad = file("03.02.1980").replace("03.02.1980", "31.02.1980").replace("[](1,29)", "29");
  expect(await send("workers/csv", bad)).toEqual({
    status: 500,
    messageCode: "IMPORT_DATA_ERROR_INVALID_DATA",
    data: {
      cells: [
        { row: 2, title: "Birthday", text: "31.02.1980" },
        { row: 31, title: "Card", text: "29" },
      ],
    },
  });
  // One bad cell is enough to refuse the file: the 28 good rows weren't imported either.
  expect(await models.Employee.table.count()).toBe(3);
  const { end, leftOut } = await load("workers/csv", file("03.02.1980"));
  // 30 rows less 3 namesakes. Person 8 is among the 27 and lost only the card, so the list below
  // has four entries for three refusals.
  expect(end).toBe("IMPORTED: [27] REFUSED: [3]");
  expect(leftOut).toEqual([
    { name: "Person 5", reason: "namesake" },
    { name: "Person 6", reason: "namesake" },
    { name: "Person 7", reason: "namesake" },
    { name: "Person 8", card: "000000010008", reason: "knownCard" },
  ]);
});

test("the report counts the cards, and names what nobody got and the new departments that are open", async () => {
  await addPeople();
  const workbook = await exported("miravo");
  await api.close();
  api = await serveApi();
  const titles = "Department,Position,Last name,First name,Middle name,Birthday,Comment,Card";
  // Both people claim the same card, so the report counts one.
  const sheet = [titles, 'Yard,,Reed,Jack,,,,"[](1,2)"', 'Yard,,Reed,Ida,,,,"[](1,2)"'].join("\n");
  const person = { ...allow, fullName: "Carl", shortName: "", department: { name: "Sales" } };
  const card = { number: "CC", identifierTypeId: 1, active: 1, colour: "red" };
  // The unknown field salary is reported, while nothing, just as unknown, isn't, because it is
  // empty.
  const json = JSON.stringify([{ ...person, salary: 5, nothing: "", identifiers: [card] }]);
  // The elements are awaited in turn on one server, so each import meets the people and
  // departments of those before it.
  const reports = [
    await send("workers/csv", sheet),
    await send("workers/json", json),
    await send("miravo/xlsx", workbook, "a.xlsx"),
    await send("pellion", "No;Card;PIN;Group\n1;3,4;;Yard;;;Boris;", "a.csv"),
  ];
  // Columns our own workbook has and its import doesn't take over.
  const unread = ["Sex", "Personal number", "State", "Img", "Is Guest"];
  expect(reports.map(({ data }) => data)).toMatchObject([
    { cards: 1, columnsLeftOut: ["Department"], openDepartments: [] },
    { cards: 1, columnsLeftOut: ["salary", "colour"], openDepartments: ["Sales"] },
    { cards: 3, columnsLeftOut: unread, openDepartments: ["Office"] },
    { cards: 1, columnsLeftOut: ["Group"], openDepartments: [] },
  ]);
});

test("a spreadsheet program finds no formula in a comment", async () => {
  await addPeople();
  // The apostrophe in front makes a spreadsheet program take the cell as text. The round trip
  // above shows that the import takes it off again.
  expect(String(await exported("workers/csv"))).toContain(",'=1+2,");
});

test("a record brings its department first, and no more than its own", async () => {
  const owner = await models.Employee.table.insert({ ...allow, fullName: "Owner" });
  await models.Identifier.table.insert({ number: "0000000000AA", employeeId: owner.id });
  const memberships: number[] = [];
  // Notes how many memberships exist at the moment a card is assigned. Were the card to come
  // first, Anna's would be noted as 0.
  models.Identifier.events.on("IDENTIFIER_ASSIGN", async () => {
    memberships.push(await models.DepartmentsHasEmployee.table.count());
  });
  const person = { fullName: "Anna", shortName: "", accessTypeSource: "department", isGuest: false };
  const card = { identifierTypeId: 1, active: 1 };
  // Anna's record tries to take too much: an image path that leads out of its folder, a card made
  // out to the owner, a card the owner holds, and a PIN with letters. Boris has no shortName at
  // all, because JSON.stringify leaves out undefined. Carl has one card as a plain object instead
  // of a list.
  const { end, refused, leftOut } = await load(
    "workers/json",
    JSON.stringify([
      {
        ...person,
        imgDist: "./uploads/employees-avatar/../../config.json",
        department: { name: "Sales" },
        identifiers: [
          { ...card, number: "ABCDEF", employeeId: owner.id },
          { ...card, number: "0000000000AA" },
          { ...card, number: "BB", pinCode: "12ab" },
        ],
      },
      null,
      { ...person, fullName: " " },
      { ...person, fullName: "Boris", shortName: undefined },
      { ...person, fullName: "Carl", identifiers: { ...card, number: "CC" }, department: { name: "Sales" } },
    ]),
  );
  // Anna and Carl come in; null, the blank name and Boris don't.
  expect(end).toBe("IMPORTED: [2] REFUSED: [3]");
  expect(refused.map(({ messageKey }) => messageKey).toSorted()).toEqual([
    ...Array(3).fill("EMPLOYEE_ADD_ERROR"),
    "INDENTIFIER_ADD_ERROR",
  ]);
  // Even a refused PIN mustn't be repeated in the journal or the report.
  expect(JSON.stringify([api.journal, leftOut])).not.toContain("12ab");
  // The first card went to Anna despite the employeeId in it, and the owner kept the other. Short
  // numbers are filled up with zeros to twelve places.
  expect(await people()).toMatchObject([
    { fullName: "Carl", identifiers: [{ number: "0000000000CC" }] },
    { fullName: "Anna", imgDist: "", identifiers: [{ number: "000000ABCDEF" }] },
    { fullName: "Owner", identifiers: [{ number: "0000000000AA" }] },
  ]);
  expect(memberships).toEqual([1, 2]);
  const departments = await models.Department.readDepartments();
  // Two people named Sales, yet it was created once, with parameters and a schedule the file never
  // mentioned.
  expect(departments.data).toMatchObject([
    {
      name: "Sales",
      accessTypeSource: "allow",
      parentId: 0,
      parameters: [{ accessTypeSource: "ever", isWorkZone: "yes", entityId: null }],
      schedule: { dayStartTime: 28_800_000, dayEndTime: 68_400_000, outOfOffice: 1_800_000 },
    },
  ]);
});

test("a department can be a plain text", async () => {
  const { id } = await models.Department.table.insert({ name: "Sales", accessTypeSource: "allow" });
  const anna = { ...allow, fullName: "Anna", shortName: "", department: "Sales" };
  const carl = "<fullName>Carl</fullName><shortName/><accessTypeSource>allow</accessTypeSource>";
  await load("workers/json", JSON.stringify([anna]));
  await load("workers/xml", `<root><worker>${carl}<department> Sales </department></worker></root>`);
  const memberships = await models.DepartmentsHasEmployee.table.find();
  // Both found the existing department, the XML one in spite of the spaces around its name.
  expect(memberships.map(({ departmentsId }) => departmentsId)).toEqual([id, id]);

  // A list is not read as a department: Eva comes in without one, and the report says so.
  const { data } = await send(
    "workers/json",
    JSON.stringify([{ ...anna, fullName: "Eva", department: ["Sales"] }]),
  );
  expect(data).toMatchObject({ imported: 1, columnsLeftOut: ["department"] });
});

test("a name that is part of another one keeps nobody out", async () => {
  const named = (fullName: string) => ({ ...allow, fullName, shortName: "" });
  // The longer name comes first, so a search for "Berg Anna" within known names would find Annabel
  // and refuse Anna. The groups below try the same with departments and people.
  const file = JSON.stringify([named("Berg Annabel"), named("Berg Anna")]);
  expect((await load("workers/json", file)).end).toBe("IMPORTED: [2] REFUSED: [0]");
  const group = (name: string) => `<Group Name="${name}"><User Name="${name}"/></Group>`;
  const xml = `<Export><Base>${group("Colebrook")}${group("Cole")}</Base></Export>`;
  expect((await load("miravo/xml", xml, "a.xml")).end).toBe("IMPORTED: [2] REFUSED: [0]");
});

test("people of older programs join the departments that are there", async () => {
  await models.Department.table.insert({ name: "Yard", accessTypeSource: "entity" });
  // The bytes of the card stand in reverse: EF CD AB 00 00 00 is stored as 000000ABCDEF.
  const user = (name: string) => `<User Name="${name}"><Card Num="EFCDAB000000"/></User>`;
  const groups = `<Group Name="Yard">${user("Anna")}${user("")}</Group><Group Name="New"/>`;
  const xml = `<Export><Base>${groups}</Base></Export>`;
  expect((await load("miravo/xml", xml, "a.xml")).end).toBe("IMPORTED: [1] REFUSED: [1]");
  const departments = await models.Department.readDepartments();
  // An empty group still creates its department, while the existing Yard keeps its access type and
  // gets no parameters.
  expect(departments.data).toMatchObject([
    { name: "New", parameters: [{}], schedule: {} },
    { name: "Yard", accessTypeSource: "entity", parameters: [] },
  ]);
  // The user without a name left no membership behind.
  expect(await models.DepartmentsHasEmployee.table.find()).toMatchObject([
    { employeeId: 1, departmentsId: 1 },
  ]);

  const workbook = await exported("miravo");
  await api.close();
  api = await serveApi();
  expect((await load("miravo/xlsx", workbook, "a.xlsx")).end).toBe("IMPORTED: [1] REFUSED: [0]");
  expect(await people()).toMatchObject([{ fullName: "Anna", identifiers: [{ number: "000000ABCDEF" }] }]);
  expect((await load("pellion", "a;b\n1;1,1;;;;;Boris;", "a.csv")).end).toBe("IMPORTED: [1] REFUSED: [0]");
});

test("nobody at all goes out as a whole file", async () => {
  expect(String(await exported("workers/json"))).toBe("[]");
  expect(String(await exported("workers/xml"))).toBe("<root>\n\n</root>");
  // Titles and one line end, nothing after them.
  expect(String(await exported("workers/csv"))).toMatch(/^Department,Position,[^\n]*\n$/);
  expect(await api.send("GET", "/export/workers/xlsx")).toMatchObject({ messageCode: "UNEXPTED_ERROR" });
});

// Text that can't be parsed at all, such as "[{", ends as an unexpected error, while "{}" parses
// but is no list and counts as invalid data. In the CSV case Anna has a name and only her card is
// wrong, and still she isn't added.
test.each([
  ["workers/json", "{}", "a.json", "IMPORT_DATA_ERROR_INVALID_DATA"],
  ["workers/json", "[{", "a.json", "UNEXPTED_ERROR"],
  ["workers/xlsx", "[]", "a.xlsx", "IMPORT_DATA_ERROR_WRONG_FILE_TYPE"],
  ["workers/csv", "a\n,,Anna,,,,,5", "a.csv", "IMPORT_DATA_ERROR_INVALID_DATA"],
  ["miravo/xml", "", "a.xml", "IMPORT_DATA_ERROR_INVALID_DATA"],
  ["miravo/xml", "<Export/>", "a.XML", "IMPORT_DATA_ERROR_WRONG_FILE_TYPE"],
  ["miravo/xlsx", "no zip", "a.xlsx", "UNEXPTED_ERROR"],
  ["pellion", "a,b\n1,2", "a.csv", "IMPORT_DATA_ERROR_INVALID_DATA"],
])("%s with %s in %s is answered with %s", async (path, content, name, messageCode) => {
  expect(await send(path, content, name)).toMatchObject({ status: 500, messageCode });
  expect(await models.Employee.table.count()).toBe(0);
});

test("a failed read makes no empty file", async () => {
  await addPeople();
  const files = () => readdirSync(join(dataDirectory, "export"));
  const before = files();
  // Without this table the read of the employees fails, though they are there. An export that took
  // the failure for an empty result would write a file.
  await models.connection.sequelize.query("ALTER TABLE Parameters RENAME TO Away");
  for (const path of ["workers/json", "workers/csv"])
    expect(await api.send("GET", `/export/${path}`)).toMatchObject({ messageCode: "EMPLOYEES_GET_ERROR" });
  expect(await api.send("GET", "/export/miravo")).toMatchObject({ messageCode: "EXPORT_DATA_ERROR" });
  // The same names as before: none of the three failed exports left a file behind.
  expect(files()).toEqual(before);
});
