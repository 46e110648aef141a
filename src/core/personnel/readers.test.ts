import ExcelJS from "exceljs";
import { describe, expect, test } from "vitest";
import { readers } from "./readers.ts";
import type { WorkerRecord } from "./workerRecord.ts";

const bytes = (text: string) => new TextEncoder().encode(text);

/** Russian letters, as older programs on Windows store them. */
function windows1251(text: string): Uint8Array {
  return Uint8Array.from(text, (letter) => {
    const code = letter.charCodeAt(0);
    if (letter === "ё") return 0xb8;
    return code < 0x80 ? code : code - 0x410 + 0xc0;
  });
}

const titles = "Department,Position,Last name,First name,Middle name,Birthday,Comment,Card\n";

describe("our own sheet", () => {
  const read = async (rows: string, titleRow = titles) =>
    (await readers.csv(bytes(`\uFEFF${titleRow}${rows}`))) as WorkerRecord[];

  test("brings somebody with all cards whose rows stand together", async () => {
    const rows = [
      'Yard,Guard, Berg ,Anna,,1969-12-31T00:00:00.000Z,"a ""b"", c","[](171,52719)",,,1,0012,2,x.png,true',
      'Yard,Guard, Berg ,Anna,,,,"[](171,52720)"',
      ",,,,,,,",
      "Yard,,Berg,Boris,Carl,31.12.1990,,,,,0,,0,,0",
      "Yard,Guard,Berg,Anna",
    ];
    const [anna, boris, again, ...others] = await read(rows.join("\r\n"));
    expect(others).toEqual([{ columnLeftOut: "Department" }]);
    expect(anna).toMatchObject({
      fullName: "Berg Anna",
      shortName: "",
      position: "Guard",
      birthday: -86_400_000,
      comment: 'a "b", c',
      sex: 1,
      personalNumber: "0012",
      state: 2,
      isGuest: true,
      accessTypeSource: "department",
      identifiers: [{ number: "000000ABCDEF", active: 1 }, { number: "000000ABCDF0" }],
    });
    expect(boris).toMatchObject({
      fullName: "Berg Boris Carl",
      birthday: new Date(1990, 11, 31, 12).getTime(),
      identifiers: [],
      sex: null,
      state: 1,
      isGuest: false,
    });
    expect(again).toMatchObject({ fullName: "Berg Anna", identifiers: [] });
  });

  test("may leave out the dots of a name in one of its rows", async () => {
    const people = await read(',,Жуков,Пётр,,,,"[](1,2)"\n,,Жуков,Петр,,,,"[](1,3)"');
    expect(people).toMatchObject([{ fullName: "Жуков Пётр", identifiers: [{}, {}] }]);
  });

  test("may have semicolons between its columns", async () => {
    const rows = '"Berg";Anna;;;"a;b, c";[](171,52719);;;;;;;ЛОЖЬ';
    const titleRow =
      "Department;Position;Last name;First name;Middle name;Birthday;Comment;Card;Add;Description";
    const [anna] = await read(`;;${rows}`, `${titleRow};Sex;Personal number;State;Img;Is Guest\r\n`);
    const identifiers = [{ number: "000000ABCDEF" }];
    expect(anna).toMatchObject({ fullName: "Berg Anna", comment: "a;b, c", isGuest: false, identifiers });
  });

  test.each(["Name;Card\n", "\n", ",,Last name\n", ""])(
    "begins with our titles, not with %j",
    async (titleRow) => {
      const ours = expect.arrayContaining(["Department", "Card", "Is Guest"]);
      expect(await read("Berg;1", titleRow)).toEqual({ titles: ours });
    },
  );

  test("names all cells that can't be read", async () => {
    const birthdays = ["31.02.1980", "31.13.1990", "1990", "soon"];
    const rows = birthdays.map((birthday) => `,,Berg,Anna,${birthday},${birthday}`);
    const cells = [
      ...birthdays.map((text, index) => ({ row: index + 3, title: "Birthday", text })),
      { row: 7, title: "Card", text: "171,52719" },
    ];
    expect(await read(["", ...rows, ',,Berg,Boris,,,,"171,52719"'].join("\n"))).toEqual({ cells });
  });

  test("in another encoding is refused", async () => {
    const sheet = `${titles},,Иванов`;
    expect(await readers.csv(windows1251(sheet))).toEqual({ encoding: "UTF-8" });
    expect(() => readers.xml(windows1251(sheet))).toThrow("UTF-8");
  });
});

test("a workbook counts by what its cells show", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("People");
  const name = { richText: [{ text: "Ber" }, { font: { bold: true }, text: "g" }] };
  const link = { text: "[x](171,52719)", hyperlink: "http://cards" };
  sheet.addRows([
    ["Anything"],
    [" A,B ", 5, name, { formula: "A1", result: "Anna" }, null, new Date(Date.UTC(1990, 1, 3)), " x ", link],
    [" A,B ", "5", "Berg", "Anna", null, null, null, "[](1,2)"],
  ]);
  const workers = await readers.miravoXlsx(new Uint8Array(await workbook.xlsx.writeBuffer()));
  expect(workers).toMatchObject([
    {
      fullName: "Berg Anna",
      department: { name: "A,B" },
      position: "5",
      comment: "x",
      birthday: new Date(1990, 1, 3, 12).getTime(),
      identifiers: [{ number: "000000ABCDEF" }, { number: "000000010002" }],
    },
  ]);
});

describe("XML", () => {
  test("keeps texts as they are, and knows numbers and flags", () => {
    const worker = (fields: string) => readers.xml(bytes(`<root>\n <!-- <worker/> -->${fields}</root>`));
    expect(worker("")).toEqual([]);
    expect(
      worker(`<worker><fullName> A &amp; B</fullName><personalNumber>0012</personalNumber><comment></comment>
        <birthday>-5</birthday><sex></sex><isGuest>true</isGuest>
        <identifiers><number>0000000012E4</number><active>1</active><isGuest></isGuest></identifiers>
      </worker>`),
    ).toEqual([
      {
        fullName: " A & B",
        personalNumber: "0012",
        comment: "",
        birthday: -5,
        sex: null,
        isGuest: true,
        identifiers: [{ number: "0000000012E4", active: 1, isGuest: null }],
      },
    ]);
    expect(() => worker("<worker>")).toThrow();
  });

  test("of Miravo brings departments with their people, in either encoding", () => {
    const xml = `<?xml version="1.0" encoding="windows-1251"?><Export><Base><Group Name="Охрана">
      <User Name="Иванов Иван" Pos="x"><Card Num="EF CD AB 00 00 00"/></User></Group></Base></Export>`;
    const expected = [
      { newDepartment: "Охрана" },
      {
        fullName: "Иванов Иван",
        department: { name: "Охрана" },
        identifiers: [{ number: "ABCDEF", modeType: 5 }],
      },
    ];
    expect(readers.miravoXml(windows1251(xml))).toMatchObject(expected);
    expect(readers.miravoXml(bytes(xml))).toMatchObject(expected);
    for (const other of ["", "<Export><Base/></Export>", "<root></root>", "<Export>"])
      expect(readers.miravoXml(bytes(other))).toBeUndefined();
  });
});

describe("Pellion", () => {
  const read = (...rows: string[]) => readers.pellion(windows1251(["a;b", ...rows].join("\n")));

  test("names somebody in several rows", async () => {
    const workers = await read(
      "1;171,52719;1234;;;;Sample Worker;first",
      "2;171, 52720;;;;;Sample  Worker;second",
      "3;12E456;;;;;;",
      "4;171,52719;;;;;Sample Worker;again",
      "5;171,52720;;;;;Иванов;",
      ";;;;;;;nobody",
      "7;171,99999;12ab;;;;Boris;",
      "8;000,00000;;;;;Carl;",
      "9;000000000000;;;;;David;",
      "10;171,52721;;;;;Пётр;",
      "11;171,52722;;;;;Петр;",
    );
    expect(workers).toMatchObject([
      {
        fullName: "Sample Worker",
        description: "second; first",
        identifiers: [
          { number: "000000ABCDEF", pinCode: 1234 },
          { number: "000000ABCDF0", pinCode: null },
        ],
      },
      { fullName: "#3", identifiers: [{ number: "12E456", modeType: 5 }] },
      { fullName: "#2", description: "nobody", identifiers: [] },
      { fullName: "Boris", identifiers: [{ number: "171,99999", pinCode: Number.NaN }] },
      { fullName: "Carl", identifiers: [] },
      { fullName: "David", identifiers: [] },
      { fullName: "Пётр", identifiers: [{}, {}] },
      { fullName: "Иванов", doubledCard: "171,52720" },
    ]);
  });

  test("separates its columns by semicolons", async () => {
    expect(await read("1,171,52719")).toBeUndefined();
  });
});
