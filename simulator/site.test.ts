import { connect, type Socket } from "node:net";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Site, startSite } from "./index.ts";

let site: Site;
let line: Socket;

beforeEach(async () => {
  site = await startSite();
  line = connect(site.port, "127.0.0.1");
});

afterEach(async () => {
  line.destroy();
  await site.stop();
});

const LOCK_TIMES = "1FC8D3C4EFCFC8CAC9EAC8CAC9CACAD4CACF64CACA0D";
const DONE = "1F52C3EFCFCEEACAC9C8CB55CACACACA0D";
const BANNER = "K480-WEB converter S/N:00214\r\nVersion 3.0.75\r\nCurrent mode is Advanced\r\n";

function ask(request: string): Promise<string> {
  const answer = new Promise<string>((resolve) => {
    line.once("data", (bytes) => resolve(bytes.toString("hex").toUpperCase()));
  });
  line.write(Buffer.from(request, "hex"));
  return answer;
}

function text(answer: string): string {
  return Buffer.from(answer, "hex").toString();
}

test.each([
  ["lock times of 3, 0.5 and 10 s", LOCK_TIMES, DONE],
  [
    "the controllers",
    "20C84EC2EFCFCACACACACA0D",
    "2031DFEFCFCECACACACACAC5CACACACACACACACACACACACACACACACACACACA0D",
  ],
  [
    "a passport",
    "20C84CC2EFCFCACACACAC80D",
    "2077DCEFCFCED84ACAC8CAEFCDC9CDCACACACACACACACAEEDACACACACACACA0D",
  ],
  ["an address that nobody has", "20C845C2EFCFCACACACAC30D", "0248430D"],
  ["a wrong checksum", "20C84DC2EFCFCACACACAC80D", "0248480D"],
  ["a wrong header byte", "20C84DC2EECFCACACACAC80D", "0248480D"],
  ["a wrong length", "20C84CC20D", "0248480D"],
  ["an unknown command", "410D", "02484A0D"],
  ["firmware for a controller", "1FC850C2EFCFCECA7ECACA0D", "02484A0D"],
])("answers %s", async (_, request, answer) => {
  expect(await ask(request)).toBe(answer);
});

test("tells its model, and outside Advanced mode no more than that", async () => {
  expect(text(await ask("690D"))).toBe(BANNER);
  site.mode = 0;
  line.write(Buffer.from(`690D${LOCK_TIMES}`, "hex"));
  expect(text(await ask("C80D"))).toBe("K480-WEB S/N:00214,Mode:0\r");
});
