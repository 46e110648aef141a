/*
 * Drives a door controller by itself, without a bus or a converter, and checks its answers, its
 * journal and its memory byte by byte. Commands are written as hexadecimal text and go through
 * execute, while put, badge and fire stand for what happens at the door. The clock is a variable
 * that tests set forward or back, so nothing waits for real time. Complaints are gathered in a
 * list, which tells a refusal with a complaint from a quiet one. Both variables are reset before
 * each test.
 */
import { beforeEach, expect, test } from "vitest";
import { Controller, type ControllerOptions } from "./controller.ts";

/**
 * A local time, since the controller's clock starts from local time; the expected stamps then hold
 * in any time zone.
 */
const MONDAY = new Date(2024, 2, 18, 8, 5, 9).getTime();

let now: number;
let complaints: string[];

beforeEach(() => {
  now = MONDAY;
  complaints = [];
});

function make(options: Partial<ControllerOptions> = {}): Controller {
  return new Controller(
    { address: 2, serial: 4682, ...options },
    () => now,
    (complaint) => complaints.push(complaint),
  );
}

/** Runs a command given as hexadecimal text: the operation, then its payload. */
function run(door: Controller, command: string): string {
  // The spaces are only for the reader and must go, because decoding stops at the first character
  // that is no hexadecimal digit. In reads and writes, bank, block, size and a two-byte address
  // follow the operation.
  const [operation = 0, ...payload] = Buffer.from(command.replaceAll(" ", ""), "hex");
  return Buffer.from(door.execute(operation, Buffer.from(payload)))
    .toString("hex")
    .toUpperCase();
}

function records(door: Controller): string[] {
  return door.events().map(({ raw }) => raw);
}

test.each<[string, Partial<ControllerOptions>, string, string]>([
  ["by its own layout", {}, "3C2B1A00000020FF", "55003C2B1A000000"],
  ["in Wiegand order", { wiegand: true }, "0000001A2B3C00FF", "55000000001A2B3C"],
  ["in half a cell", { x2: true }, "3C2B1AFF", "55003C2B1A000000"],
])("stores a card %s and admits it", (_, options, cell, cardRecord) => {
  const door = make(options);
  // Takes cell 0, so that the card under test lands in cell 1 and its address shows the size of a
  // cell: 00C0 plus 8, or plus 4 in half cells.
  door.put("112233");
  door.put("1A2B3C");
  expect(door.cards()[1]).toEqual({ cell: 1, number: "1A2B3C", access: "FF", raw: cell });
  // The same card in another notation: 1A is 26 and 2B3C is 11068.
  expect(door.badge("26,11068", "in")).toBe("admitted");
  const address = options.x2 ? "00C4" : "00C8";
  expect(records(door)).toEqual([cardRecord, `04${address}0318080509`]);
  // The registers from 000C hold the last card read, which equals the journal's card record
  // without its first two bytes.
  expect(run(door, "02 00D006000C")).toBe(cardRecord.slice(4));
});

test("decides by the access byte, its time zones and the direction", () => {
  const door = make();
  // Bit 1 of the access byte selects this zone, hence 0x02 for the first card. The second card's
  // 0x01 points to the first zone, which is left as it was.
  run(door, "03 00A0080080 1F08001730000078"); // the second zone: Monday to Friday, 8:00 to 17:30
  door.put("000001", 0x02);
  door.put("000002", 0x01);
  door.put("000003", 0x00);
  expect(door.badge("000001", "out")).toBe("admitted");
  expect(door.badge("000002", "in")).toBe("denied");
  expect(door.badge("000003", "out")).toBe("denied");
  expect(door.badge("000004", "out")).toBe("unknown");
  const codes = records(door).filter((raw) => !raw.startsWith("55"));
  // Each starts with the event and the address of the cell: 00C0, 00C8 and 00D0 for the first
  // three cards, and 0000 for a card without a cell.
  expect(codes.map((raw) => raw.slice(0, 6))).toEqual(["0500C0", "0600C8", "0700D0", "030000"]);

  // The last minute counts in full: 17:30:59 is inside the zone and 17:31 is not.
  now = new Date(2024, 2, 18, 17, 30, 59).getTime();
  expect(door.badge("000001", "in")).toBe("admitted");
  now = new Date(2024, 2, 18, 17, 31).getTime();
  expect(door.badge("000001", "in")).toBe("denied");
  now = new Date(2024, 2, 17, 12).getTime();
  expect(door.badge("000001", "in")).toBe("denied");
});

test("keeps a night zone open past midnight", () => {
  const door = make();
  run(door, "03 00A0080078 0122000600000000"); // Monday, 22:00 to 6:00
  door.put("000001", 0x01);
  // Hours above 23 run into Tuesday. The zone belongs to the night that begins on Monday, so 5:30
  // on Tuesday is admitted, but 5:30 on Monday is not.
  const admitted = [0, 5, 22, 24 + 5, 24 + 7, 24 + 23].map((hour) => {
    now = new Date(2024, 2, 18, hour, 30).getTime();
    return door.badge("000001", "in") === "admitted";
  });
  expect(admitted).toEqual([false, false, true, true, false, false]);
});

test("shows at the exit that the second bank was not written", () => {
  const door = make({ twoBanks: true });
  // Written over the bus into bank 0 alone, since put would fill both banks. The exit looks in
  // bank 1.
  run(door, "03 00A00800C0 3C2B1A00000020FF");
  expect(door.badge("1A2B3C", "in")).toBe("admitted");
  expect(door.badge("1A2B3C", "out")).toBe("unknown");
  run(door, "03 01A00800C0 3C2B1A00000020FF");
  expect(door.badge("1A2B3C", "out")).toBe("admitted");
});

test("raises the card write pointer to the highest card and never lowers it", () => {
  const pointer = (door: Controller) => run(door, "02 00A00200BE");
  const door = make();
  expect(pointer(door)).toBe("00C0");
  // Two cells from 00D0: a card and a free cell full of 55. The pointer goes to the end of the
  // card, 00D8, and not to the end of the write.
  run(door, `03 00A01000D0 3C2B1A00000020FF ${"55".repeat(8)}`);
  expect(pointer(door)).toBe("00D8");
  run(door, `03 00A01800C0 ${"55".repeat(24)}`);
  expect(pointer(door)).toBe("00D8");

  const large = make({ cells: 8192 });
  // The last of 8192 cells ends at 10000, which two bytes can't hold, so the pointer stops at
  // FFFF.
  run(large, "03 00A008FFF8 3C2B1A00000020FF");
  expect(pointer(large)).toBe("FFFF");
});

test("writes only what the map allows", () => {
  const door = make();
  const data = "01".repeat(96);
  expect(run(door, `03 00A06000C0 ${data}`)).toBe("55");
  expect(run(door, `02 00A06000C0`)).toBe(data);
  // Four bytes from 0008 set both event pointers, which a server may write.
  expect(run(door, "03 00D0040008 00000000")).toBe("55");
  expect(complaints).toEqual([]);

  const refused = [
    `03 00A06100C0 ${data}01`, // too long
    `03 00A06000C0 ${data}01`, // another length than it says
    "03 00A00200BE 0100", // the card write pointer
    "03 00A0040000 01010101", // past the lock times
    "03 00A00810F9 0101010101010101", // past the end
    "03 01A00800C0 0101010101010101", // a bank that is not there
    "03 02A0080000 0101010101010101", // the event ring
    "03 00D0010007 08", // the mode byte
    "03 00D0010015 73", // the fire byte of another type
    "03 00B0010000 01",
  ];
  const before = ["A0 0", "A0 2", "D0 0"].map((name) => {
    const [block = "", bank] = name.split(" ");
    return door.memory(Number.parseInt(block, 16), Number(bank));
  });
  // The banks are live views of the memory, so only copies taken beforehand can show that nothing
  // was changed.
  const copies = before.map((bank) => Buffer.from(bank));
  expect(refused.map((command) => run(door, command))).toEqual(refused.map(() => "00"));
  expect(before).toEqual(copies);
  expect(complaints).toHaveLength(refused.length);
});

test("runs its clock from local time, or from what was written", () => {
  const door = make();
  expect(run(door, "02 00D0070000")).toBe("09050801180324");
  // Tuesday, 31 December 2024, 23:59:58. Three seconds later the minute, hour, weekday, day, month
  // and year all have to roll over.
  run(door, "03 00D0070000 58592302311224");
  now += 3000;
  expect(run(door, "02 00D0070000")).toBe("01000003010125");
  run(door, "07 0100");
  expect(records(door)).toEqual(["0900000101000001"]);
});

test("lets a test set the clock and the pointers, to nonsense too", () => {
  const door = make();
  // FF is no BCD, so the clock stands still and the bytes stay as they are, in the stamp of a
  // record, too. The next record goes to where the write pointer was set, 0148.
  door.memory(0xd0, 0).fill(0xff, 0, 7).writeUInt16BE(0x0148, 8);
  now += 3000;
  expect(run(door, "02 00D00A0000")).toBe("FFFFFFFFFFFFFF000148");
  door.fire(true);
  expect(door.events()).toEqual([{ address: 0x148, raw: "260303FFFFFFFFFF" }]);
});

test("wraps the event ring", () => {
  const door = make();
  // One record more than the ring holds. It overwrites the first, so the pointer ends at 0008,
  // where the oldest record now is, and the newest stands at 0.
  for (let count = 0; count < 513; count++) run(door, `07 0${count % 2}00`);
  expect(run(door, "02 00D0020008")).toBe("0008");
  const events = door.events();
  expect(events).toHaveLength(512);
  expect([events[0]?.address, events.at(-1)?.address]).toEqual([8, 0]);
});

test("writes one record for each way into evacuation and out of it", () => {
  const door = make();
  const flags = (of: Controller) => records(of).map((raw) => raw.slice(0, 6));
  run(door, "12 01010101");
  run(door, "12 01010101");
  run(door, "12 00000000");
  door.fire(true);
  // The input still senses fire, so ending the commanded mode leaves no record; evacuation ends
  // only when both are off.
  run(door, "12 00000000");
  door.fire(false);
  door.fire(false);
  expect(flags(door)).toEqual(["260901", "260000", "260303", "260002"]);

  run(door, "12 01010101");
  // A commanded evacuation is forgotten without a record of its end. After the second restart the
  // input is still on and is recorded anew.
  door.restart();
  door.fire(true);
  door.restart();
  expect(flags(door).slice(4)).toEqual(["260901", "140000", "260303", "140000", "260303"]);

  // This type is switched by a byte in its memory, 73 for on and 00 for off, and refuses the
  // command.
  const byMemory = make({ type: 0x27 });
  expect(run(byMemory, "12 01010101")).toBe("00");
  run(byMemory, "03 00D0010015 73");
  run(byMemory, "03 00D0010015 00");
  expect(flags(byMemory)).toEqual(["260901", "260000"]);
});

test("shows its modes and the released lock in the mode byte", () => {
  const door = make();
  const mode = () => run(door, "02 00D0010007");
  expect(run(door, "16 000002")).toBe("02");
  expect(run(door, "14 000001")).toBe("55");
  // Block mode 2 gives 20 and security gives 08. The released lock adds 40 below.
  expect(mode()).toBe("28");
  // Lock times count in tenths of a second, so 05 releases the lock for the 500 ms that pass
  // below.
  run(door, "03 00A0030000 050A0A");
  run(door, "07 0000");
  expect(mode()).toBe("68");
  now += 500;
  expect(mode()).toBe("28");

  const simple = make({ modes: false });
  expect(["12 01010101", "14 000001", "16 000001"].map((command) => run(simple, command))).toEqual([
    "00",
    "00",
    "00",
  ]);
  // Commands for modes that a controller doesn't have are refused quietly.
  expect(complaints).toEqual([]);
});

test("changes its mode when a mode zone begins and ends", () => {
  const door = make();
  const mode = () => run(door, "02 00D0010007");
  run(door, "03 00A0080068 7F22000600010084"); // every day, 22:00 to 6:00: block
  run(door, "03 00A0080070 7F08000900020000"); // 8:00 to 9:00: free, with a wrong checksum
  expect(mode()).toBe("00");
  now = new Date(2024, 2, 18, 22).getTime();
  expect(mode()).toBe("10");
  // A mode set by command replaces that of the zone, but only until the zone ends at 6:00.
  run(door, "16 000003");
  expect(mode()).toBe("30");
  now = new Date(2024, 2, 19, 6, 1).getTime();
  expect(mode()).toBe("00");
});

// The serial number starts with its low bytes: 4682 is 124A and gives 4A12. In the last row,
// 77,881 is what remains above 40,000,000; it is 013039, so 3930 opens the passport and 01 closes
// it.
test.each<[string, Partial<ControllerOptions>, string]>([
  ["of an ordinary controller", {}, "4A122507030700000000000024100000"],
  ["with two banks", { type: 0x2f, cells: 8192, twoBanks: true }, "4A122F46030700000000000024500000"],
  ["without modes", { type: 0x24, cells: 1024, modes: false }, "4A122407030700000000000000200000"],
  ["with Wiegand in x2 mode", { cells: 2048, wiegand: true, x2: true }, "4A122508030700000000001126300000"],
  ["with a long serial number", { type: 0x28, serial: 40_077_881 }, "39302807030700000000000024180001"],
])("has a passport %s", (_, options, bytes) => {
  expect(make(options).passport().toString("hex").toUpperCase()).toBe(bytes);
});

test("tells in its passport of new events", () => {
  const door = make();
  run(door, "07 0000");
  // The top bit of the first byte, 87 instead of 07, is set while the write pointer 0008 and the
  // read pointer 0000 differ. Moving the read pointer up to 0008 clears it.
  expect(door.passport().toString("hex", 3, 11)).toBe("8703070008000000");
  run(door, "03 00D002000A 0008");
  expect(door.passport().toString("hex", 3, 11)).toBe("0703070008000800");
});
