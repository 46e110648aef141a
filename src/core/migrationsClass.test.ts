/*
 * Follows schema versions through the three stages: ordering the steps, planning a direction and
 * target, and running what lies between. The steps here just note their name and direction in an
 * array, which stands in for the schema, so the order of the calls can be compared. The planning
 * and running tests share one ordered list.
 */
import { expect, test } from "vitest";
import { CheckSettings, CreateConfiguration, type Migration, MigrationsClass } from "./migrationsClass.ts";

type Calls = string[];

function step(name: string): Migration<Calls> {
  return {
    up: async (calls) => void calls.push(`${name} up`),
    down: async (calls) => void calls.push(`${name} down`),
  };
}

async function versionsOf(...names: string[]) {
  const steps = Object.fromEntries(names.map((name) => [name, step(name)]));
  const { data } = await new CreateConfiguration(steps).run();
  return data as { name: string; step?: Migration<Calls> }[];
}

/**
 * Given out of order, and with v_2_10 beside v_2_9, which sorting as text would put the wrong way
 * round.
 */
const versions = await versionsOf("v_2_10", "v_1_0", "v_2_9", "v_1_1", "v_2_0");

test("orders the versions by their numbers", () => {
  expect(versions.map(({ name }) => name)).toEqual(["base", "v_1_0", "v_1_1", "v_2_0", "v_2_9", "v_2_10"]);
});

// Columns: direction, wanted version, stored version, plan. "last" means the newest version
// upwards, but the third entry of the list downwards, here v_1_1. An unknown direction is replaced
// by the one that leads to the wanted version.
test.each([
  ["up", "last", "v_2_0", "up to v_2_10"],
  ["up", "last", "base", "up to v_2_10"],
  ["UP", "V_2_9", "v_2_0", "up to v_2_9"],
  ["up", "v_9_9", "v_2_0", "up to v_2_10"],
  ["up", "last", "v_2_10", "no run"],
  ["up", "v_1_1", "v_2_10", "no run"],
  ["up", "last", "v_3_0", "no run"],
  ["down", "v_2_0", "v_2_10", "down to v_2_0"],
  ["down", "last", "v_2_10", "down to v_1_1"],
  ["down", "base", "v_2_10", "down to base"],
  ["down", "v_2_10", "v_2_0", "no run"],
  ["sideways", "v_2_0", "v_2_10", "down to v_2_0"],
  ["sideways", "v_2_0", "v_1_0", "up to v_2_0"],
  ["sideways", "last", "v_2_0", "up to v_2_10"],
  ["sideways", "v_9_9", "v_2_10", "no run"],
])("%s, %s from %s: %s", async (direction, version, current, expected) => {
  const { data } = await new CheckSettings(direction, version, current).run(versions);
  const plan = data as { direction: string; version: string; startMigration: boolean };
  // Without a run the direction and version of the plan don't matter, so they are left out of the
  // comparison.
  expect(plan.startMigration ? `${plan.direction} to ${plan.version}` : "no run").toBe(expected);
});

// Going up leaves out the step of the starting version, which is in place already; going down
// undoes it but leaves the target's.
test.each([
  ["v_1_1", "v_2_9", "up", ["v_2_0 up", "v_2_9 up"]],
  ["base", "v_1_0", "up", ["v_1_0 up"]],
  ["v_2_9", "v_1_1", "down", ["v_2_9 down", "v_2_0 down"]],
  ["v_1_0", "base", "down", ["v_1_0 down"]],
] as const)("from %s to %s it runs the steps between", async (current, target, direction, expected) => {
  const calls: Calls = [];
  const result = await new MigrationsClass(versions).run(current, target, direction, calls);
  expect(result).toMatchObject({ status: "OK", message: "Migrations done " });
  expect(calls).toEqual(expected);
});

// An unknown start has index -1; taken as a position, it would let the run begin at the front of
// the list.
test("a version that it doesn't know ends the run before the first step", async () => {
  const calls: Calls = [];
  expect(await new MigrationsClass(versions).run("v_1_5", "v_2_9", "up", calls)).not.toMatchObject({
    status: "OK",
  });
  expect(calls).toEqual([]);
});

// v_1_1 has run when v_2_0 rejects: its call stays noted, and v_2_9 isn't reached.
test("a failing step ends the run", async () => {
  const calls: Calls = [];
  const failing = versions.map((version) =>
    version.name === "v_2_0"
      ? { ...version, step: { ...step(""), up: () => Promise.reject(new Error("full")) } }
      : version,
  );
  const result = await new MigrationsClass(failing).run("v_1_0", "v_2_9", "up", calls);
  expect(result).toMatchObject({ status: "UNEXPTED_ERROR", message: "full" });
  expect(calls).toEqual(["v_1_1 up"]);
});
