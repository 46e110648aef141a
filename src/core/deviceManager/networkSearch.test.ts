/*
 * Feeds made-up answers to the parser of the network search and checks both outcomes: a found
 * converter with its line, or undefined.
 */
import { expect, test } from "vitest";
import { parseScanIpRawData } from "./networkSearch.ts";

const read = (answer: string) => parseScanIpRawData(Buffer.from(answer), "10.0.0.5");

// In the third row the line break within the type is gone from the result, and `A:11000:1` still
// gives port 11000, because whatever follows a second colon is dropped.
test.each([
  ["K480-WEB-SW:3.0.75 SN00214 A:11000 B:11001 C:0.0.0.0 D:0.0.0.0\r\n", "K480-WEB", "3.0.75", "00214"],
  ["K480-IP SNSN7 A:11000 B: C:0.0.0.0 D: more", "K480-IP", undefined, "SN7"],
  ["K480\n-WEB-SW:1-SW:2 9 A:11000:1 B:1 C:0.0.0.0 D:1", "K480-WEB", "1", "9"],
])("reads %j", (answer, type, firmwareVersion, serial) => {
  const line = { num: 1, type: "TCP", address: "10.0.0.5", port: 11000, client: "0.0.0.0" };
  expect(read(answer)).toEqual({ info: { type, firmwareVersion, serial, mode: undefined }, line });
});

test.each([
  "",
  "SEEK K480IP",
  "K480-WEB-SW:3 SN1 A:11000 B:1 C:0.0.0.0",
  "K480-WEB-SW:3 SN1 11000 B:1 C:0 D:0",
  "K480-WEB-SW:3 SN1 A:70000 B:1 C:0 D:0",
  `K480-WEB-SW:${"3".repeat(300)} SN1 A:11000 B:1 C:0 D:0`,
])("passes over %j", (answer) => {
  expect(read(answer)).toBeUndefined();
});
