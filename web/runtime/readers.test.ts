import { expect, test } from "vitest";
import english from "../../lang/en.json" with { type: "json" };
import { type Field, type Reader, Refusal } from "./forms.ts";
import { LANG_FILE } from "./language.ts";
import { filled, ipAddress, optional, shortText, validateEmail, wholeNumber } from "./readers.ts";

Object.assign(LANG_FILE, english);

const port = wholeNumber(1, 65_535);
const refused = (reason: string) => new Refusal(reason);
const noPort = refused("A whole number from 1 to 65535");
const noAddress = refused("Four numbers from 0 to 255, such as 192.168.0.10");

test.each<[string, string, Reader, unknown]>([
  ["a port", " 8080 ", port, 8080],
  ["a port", "0", port, noPort],
  ["a port", "65536", port, noPort],
  ["a port", "42a", port, noPort],
  ["a port", "", port, noPort],
  ["an optional port", " ", optional(port), undefined],
  ["an optional port", "1.5", optional(port), noPort],
  ["an address", " 192.168.1.25 ", ipAddress, "192.168.1.25"],
  ["an address", "192.168.1.256", ipAddress, noAddress],
  ["an address", "192.168.1", ipAddress, noAddress],
  ["an address", "192.168.1.2.5", ipAddress, noAddress],
  ["a name", " Gate ", filled, "Gate"],
  ["a name", "  ", filled, refused("Fill in this field")],
  ["a short text", " ".repeat(255), shortText, " ".repeat(255)],
  ["a short text", " ".repeat(256), shortText, refused("At most 255 characters")],
])("%s out of %j", (_what, typed, read, taken) => {
  expect(read(typed, {} as Field)).toEqual(taken);
});

test.each([
  ["john.smith@example.ru", true],
  ["John@[192.168.0.1]", true],
  ['"a b"@example.com', true],
  ["john@example", false],
  ["john..smith@example.com", false],
  ["john smith@example.com", false],
  ["john@example.c", false],
])("%s is an address: %s", (text, isValid) => {
  expect(validateEmail(text)).toBe(isValid);
});
