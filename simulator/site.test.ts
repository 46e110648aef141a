/*
 * Drives a simulated converter over a real TCP socket and compares its answers byte for byte,
 * written as hex. Each test gets a fresh site on a free port and one connection to it. Requests go
 * through the socket, while the site object is used directly to cause faults, move controllers and
 * look into their memory.
 */
import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Site, startSite } from "./index.ts";

let site: Site;
let line: Socket;

beforeEach(async () => {
  site = await startSite();
  line = connect(site.port, "127.0.0.1");
  await once(line, "connect");
});

afterEach(async () => {
  line.destroy();
  await site.stop();
});

const LOCK_TIMES = "1FC8D3C4EFCFC8CAC9EAC8CAC9CACAD4CACF64CACA0D";
const DONE = "1F52C3EFCFCEEACAC9C8CB55CACACACA0D";
const UNKNOWN_CONTROLLER = "0248430D";
const BANNER = "K480-WEB converter S/N:00214\r\nVersion 3.0.75\r\nCurrent mode is Advanced\r\n";
const SHORT_BANNER = "K480-WEB S/N:00214,Mode:1\r";

/**
 * Listens before it writes: a chunk that arrives while nobody listens is lost. It gives the first
 * chunk only, so an answer in pieces needs `nextChunk` for the rest.
 */
async function ask(request: string): Promise<string> {
  const answer = nextChunk();
  line.write(Buffer.from(request, "hex"));
  return answer;
}

async function nextChunk(): Promise<string> {
  const [bytes] = await once(line, "data");
  return bytes.toString("hex").toUpperCase();
}

function text(answer: string): string {
  return Buffer.from(answer, "hex").toString();
}

// Malformed requests get a short error answer, not silence. The wrong checksum, for example, is
// the passport request with its third byte changed from 4C to 4D.
test.each([
  ["lock times of 3, 0.5 and 10 s", LOCK_TIMES, DONE],
  ["a read past the end", "1FC83AC1EFCDC8CAC8EAC8C860C57CCA0D", "1FEDC6EFCDCFEACAC8C8CB7F7F7F7FC50D"],
  [
    "the list of controllers",
    "20C84EC2EFCFCACACACACA0D",
    "2031DFEFCFCECACACACACAC5CACACACACACACACACACACACACACACACACACACA0D",
  ],
  [
    "a passport",
    "20C84CC2EFCFCACACACAC80D",
    "2077DCEFCFCED84ACAC8CAEFCDC9CDCACACACACACACACAEEDACACACACACACA0D",
  ],
  ["an address that nobody has", "20C845C2EFCFCACACACAC30D", UNKNOWN_CONTROLLER],
  ["a wrong checksum", "20C84DC2EFCFCACACACAC80D", "0248480D"],
  ["a wrong header byte", "20C84DC2EECFCACACACAC80D", "0248480D"],
  ["a wrong length", "20C84CC20D", "0248480D"],
  ["an unknown command", "410D", "02484A0D"],
])("answers %s", async (_, request, answer) => {
  expect(await ask(request)).toBe(answer);
});

test("tells its model, and outside Advanced mode no more than that", async () => {
  expect(text(await ask("690D"))).toBe(BANNER);
  site.mode = 0;
  // All three requests go out in one write, so an answer to the lock times ahead of the banner, or
  // joined to it, would fail the comparison.
  expect(text(await ask(`690D${LOCK_TIMES}C80D`))).toBe("K480-WEB S/N:00214,Mode:0\r");
});

test("cuts a stream into requests and takes the baud-rate packet out of it", async () => {
  const baudRate = "FFFA2C0100038400FFF0";
  line.write(Buffer.from(`${baudRate}${LOCK_TIMES.slice(0, 12)}`, "hex"));
  // Waits until the packet is taken out while six bytes of the next request are still held back.
  // Without this the two writes could arrive as one chunk.
  await expect.poll(() => site.requests.length).toBe(1);
  expect(await ask(LOCK_TIMES.slice(12))).toBe(DONE);
  expect(site.requests.map(({ bytes }) => bytes.toString("hex").toUpperCase())).toEqual([
    baudRate,
    LOCK_TIMES,
  ]);
  expect(site.requests[1]).toMatchObject({ command: 0x1f, id: 5, operation: 3, address: 2 });
  expect(site.complaints).toEqual([]);
});

test("leaves the bus in two ways, and moves on it", async () => {
  // No controller has 4682 as its address, so it is found by its serial number.
  const door = site.controller(4682);
  door.offline("mute");
  expect(await ask(LOCK_TIMES)).toBe("1FE2C2EFCFCFEACAC9C8CB0D");
  door.offline();
  expect(await ask(LOCK_TIMES)).toBe(UNKNOWN_CONTROLLER);
  door.online();
  expect(await ask(LOCK_TIMES)).toBe(DONE);
  door.address = 7;
  expect(await ask(LOCK_TIMES)).toBe(UNKNOWN_CONTROLLER);
  expect(site.controller(7)).toBe(door);
});

test("spoils answers as asked, and then answers again", async () => {
  const lockTimes = () => site.controller(2).memory(0xa0, 0).toString("hex", 0, 3);
  site.fault("refused", { times: 2 });
  // The banner request is answered as usual and uses up neither of the two refusals, which meet
  // the two orders after it.
  expect(text(await ask("C80D"))).toBe(SHORT_BANNER);
  expect(await ask(LOCK_TIMES)).toBe("1FEDC3EFCFCFEACAC9C8CBCACACACACA0D");
  expect(lockTimes()).toBe("1e1e1e");
  const blockModeTwo = "1FC8E5C3EFC3CACADCCAC8CAC8CACACA0D";
  expect(await ask(blockModeTwo)).toBe("1FE5C3EFC3CECACADCC8CACBCACACACA0D");

  site.fault("broken");
  expect(await ask(LOCK_TIMES)).toBe("1F53C3EFCFCEEACAC9C8CB55CACACACA0D");
  site.fault("split", { ms: 200 });
  // The pause of 200 ms leaves time to listen for the second piece.
  expect((await ask(LOCK_TIMES)) + (await nextChunk())).toBe(DONE);
  site.fault("silent");
  expect(text(await ask(`${LOCK_TIMES}C80D`))).toBe(SHORT_BANNER);
  site.fault("late", { ms: 200 });
  // The banner overtakes the delayed answer, which comes as a chunk of its own.
  expect(text(await ask(`${LOCK_TIMES}C80D`))).toBe(SHORT_BANNER);
  expect(await nextChunk()).toBe(DONE);
  // Tenths of a second: 0x1e is 30, or 3 s, 0x05 is 0.5 s and 0x64 is 10 s. Before the first
  // accepted order all three were 30.
  expect(lockTimes()).toBe("1e0564");

  site.fault("drop");
  // Written without `ask`, which would wait for data that never comes.
  line.write(Buffer.from(LOCK_TIMES, "hex"));
  await once(line, "close");
  line = connect(site.port, "127.0.0.1");
  expect(await ask(LOCK_TIMES)).toBe(DONE);
});

test("comes back on the same port and remembers everything", async () => {
  const { port } = site;
  site.controller(2).put("1A2B3C");
  // Not awaited, so that the next line listens for the close before it can happen.
  site.offline();
  await once(line, "close");
  line = connect(port, "127.0.0.1");
  // When asked for "error" itself, `once` resolves with the error and doesn't reject.
  expect(await once(line, "error")).toMatchObject([{ code: "ECONNREFUSED" }]);
  await site.online();
  line = connect(port, "127.0.0.1");
  expect(text(await ask("C80D"))).toBe(SHORT_BANNER);
  expect(site.controller(2).cards()).toHaveLength(1);
});
