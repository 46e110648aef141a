import { expect, test } from "vitest";
import { cardCell, cardNumber } from "./cardCell.ts";

test.each([
  ["000000ABCDEF", "[](171,52719)"],
  ["000000000000", "[](000,00000)"],
  ["0000AABBCCDD", "[0000AABBCCDD](707,52445)"],
  // Its text is that of a short number.
  ["000003E8CDEF", "[000003E8CDEF](000,52719)"],
])("the card %s comes back from %s", (number, cell) => {
  expect(cardCell(number)).toBe(cell);
  expect(cardNumber(cell)).toBe(number);
});

test.each([
  // Other programs write something else into the square brackets.
  ["[0000AABBCCDD](171,52719)", "000000ABCDEF"],
  ["[Office (1)](171,52719)", "000000ABCDEF"],
  ["(1,2)", "000000010002"],
  ["[](256,1)", undefined],
  ["[](171,99999)", undefined],
  ["[](171)", undefined],
  ["171,52719", undefined],
])("%s is read as %s", (cell, number) => expect(cardNumber(cell)).toBe(number));
