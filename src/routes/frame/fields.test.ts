/*
 * Feeds values to the field readers through `recordOf` and compares what comes out, then checks
 * how a whole record is put together. One table serves the readers, with pairs of what is sent and
 * what is expected; a refusal is turned into a marker so that it can stand in the same list as
 * ordinary values.
 */
import { expect, test } from "vitest";
import { Refusal } from "../../core/outcome.ts";
import {
  chosen,
  decimal,
  type Field,
  flag,
  ids,
  listOf,
  oneOf,
  optional,
  orNull,
  part,
  recordOf,
  text,
  whole,
} from "./fields.ts";

/**
 * A symbol equals nothing but itself, so no value that was read can pass for a refusal.
 */
const refused = Symbol();

test.each<[string, Field<unknown>, [sent: unknown, value: unknown][]]>([
  [
    "text",
    text,
    [
      ["", ""],
      [" a ", " a "],
      [12.5, "12.5"],
      [null, refused],
      [{}, refused],
      [undefined, refused],
    ],
  ],
  [
    "whole",
    whole,
    [
      ["12abc", 12],
      ["-1", -1],
      [3.9, 3],
      ["", refused],
      ["abc", refused],
      [1e21, refused],
      [true, refused],
    ],
  ],
  [
    "decimal",
    decimal,
    [
      ["2.5", 2.5],
      [0, 0],
      ["", refused],
      ["2,5", refused],
      [Number.NaN, refused],
      ["1e999", refused],
    ],
  ],
  [
    "flag",
    flag,
    [
      [1, true],
      ["0", false],
      [true, true],
      ["false", false],
      [2, refused],
      ["", refused],
      [null, refused],
    ],
  ],
  [
    "ids",
    ids,
    [
      ["1,2", [1, 2]],
      [
        ["3", 4],
        [3, 4],
      ],
      [{ 0: "5" }, [5]],
      ["", []],
      [[], []],
      ["1,x", refused],
      [[-1], refused],
    ],
  ],
  [
    "one of several",
    oneOf("in", "out"),
    [
      ["in", "in"],
      ["IN", refused],
      [undefined, refused],
    ],
  ],
  [
    "a choice",
    chosen(whole),
    [
      ["", null],
      [null, null],
      ["2", 2],
      [undefined, refused],
    ],
  ],
  [
    "a list of records",
    listOf(part({ id: whole })),
    [
      [[{ id: "1", more: 2 }], [{ id: 1 }]],
      [[{}], refused],
      ["1", refused],
    ],
  ],
])("%s", (_name, field, cases) => {
  const values = cases.map(([sent]) => {
    try {
      return recordOf({ sent }, { sent: optional(field) }, "ERROR").sent;
    } catch (caught) {
      // Any other error is a fault in the reader and must fail the test instead of counting as a
      // refusal.
      if (caught instanceof Refusal) return refused;
      throw caught;
    }
  });
  // `optional` lets undefined through without asking the field, so those pairs are taken out on
  // both sides before comparing.
  const needed = cases.filter(([sent]) => sent !== undefined);
  expect(values.filter((_value, index) => cases[index]?.[0] !== undefined)).toEqual(
    needed.map(([, value]) => value),
  );
});

test("only what was sent is in the record, which can be laid over a stored one", () => {
  const fields = { name: text, comment: optional(orNull(text)), rate: optional(decimal) };
  // `id` isn't described and falls away, `comment` was sent as null and stays, and `rate` gets no
  // key at all.
  const sent = recordOf({ name: "A", comment: null, id: 7 }, fields, "ERROR");
  expect(sent).toEqual({ name: "A", comment: null });
  const stored = { name: "B", comment: "", rate: 5 };
  // The stored rate of 5 survives because the key is absent; a key holding undefined would
  // overwrite it. The written type has the compiler check the same.
  const merged: { name: string; comment: string | null; rate: number } = { ...stored, ...sent };
  expect(merged).toEqual({ name: "A", comment: null, rate: 5 });
  // `name` isn't optional, so an empty body is refused with the key that was passed in.
  expect(() => recordOf({}, fields, "NO_ARGUMENTS_ERROR")).toThrow(
    expect.objectContaining({ outcome: { key: "NO_ARGUMENTS_ERROR" } }),
  );
});
