import { describe, expect, test } from "vitest";
import type { FullEmployee } from "../models/employee.ts";
import { accessRules, singleReading, wholeReading } from "./accessRules.ts";

/* Rules are written as "ever", "never", "department" or the mask of the hours; the rule of all zones has the zone 0. */

type Rule = string | number;
type Rules = Record<number, Rule>;
type Group = { source: "allow" | "entity"; rules: Rules };

const ZONES = [1, 2, 3];

const isHours = (rule: Rule) => typeof rule === "number";

const rowOf = ([zone, rule]: [string, Rule], departmentId: number | null = null) => ({
  accessTypeSource: isHours(rule) ? "schedule" : rule,
  activePeriodMask: isHours(rule) ? rule : null,
  departmentId,
  entityId: Number(zone) || null,
});

/** The rules that a person gets, as they are written here. */
function rulesOf(source: string, own: Rules, groups: Group[], reading: typeof wholeReading) {
  const departmentsInfo = groups.map(({ source, rules }, index) => {
    const rows = Object.entries(rules).map((rule) => rowOf(rule, index + 1));
    return {
      props: { accessTypeSource: source },
      entities: rows
        .filter(({ entityId }) => entityId)
        .map((row) => ({ parameters: row, props: { id: row.entityId } })),
      parameters: rows.filter(({ entityId }) => !entityId),
    };
  });
  const person = {
    accessTypeSource: source,
    parameters: Object.entries(own).map((rule) => rowOf(rule)),
    departmentsInfo,
  };
  const rules = accessRules(person as unknown as FullEmployee, ZONES, reading);
  return (
    rules &&
    Object.fromEntries(
      Array.from(rules, ([zone, rule]) => [zone, rule.activePeriodMask ?? rule.accessTypeSource]),
    )
  );
}

const everywhere = (rule: Rule) => ({ 1: rule, 2: rule, 3: rule });
const allow = (rule: Rule): Group => ({ source: "allow", rules: { 0: rule } });
const single = (rules: Rules): Group => ({ source: "entity", rules });

describe("whose rules count, in the lists of all cards and for single cards", () => {
  test.each<[string, string, Rules, Group[], Rules | undefined, (Rules | undefined)?]>([
    ["one rule for all zones", "allow", { 0: 5 }, [allow("never")], everywhere(5)],
    ["one rule, whatever zone it names", "allow", { 2: "ever" }, [], everywhere("ever")],
    ["no rule", "allow", {}, [allow("ever")], {}],
    ["an unknown source", "nobody", { 0: "ever" }, [], undefined],
    ["zones without a rule", "entity", { 1: "ever", 3: 6 }, [allow("ever")], { 1: "ever", 3: 6 }],
    ["the department's rule", "department", {}, [allow(3)], everywhere(3)],
    ["the department's, by way of the own rule", "allow", { 0: "department" }, [allow(3)], everywhere(3)],
    ["the department's for one zone", "entity", { 1: "department", 2: 1 }, [allow(3)], { 1: 3, 2: 1 }],
    ["a zone that the department leaves out", "entity", { 1: "department" }, [single({ 2: "ever" })], {}],
    ["a department without rules", "department", {}, [single({})], {}],
    ["no department", "department", {}, [], {}, everywhere("never")],
    ["no department for one zone", "entity", { 1: "department" }, [], {}, { 1: "never" }],
    ["hours of two departments", "department", {}, [allow(3), allow(4)], everywhere(7), everywhere(3)],
    [
      "one always, one by hours",
      "department",
      {},
      [allow(3), allow("ever")],
      everywhere("ever"),
      everywhere(3),
    ],
    [
      "one never, one always",
      "department",
      {},
      [allow("ever"), single({ 2: "never" })],
      { 1: "ever", 2: "never", 3: "ever" },
      everywhere("ever"),
    ],
    [
      "rules for single zones that a department has given up",
      "department",
      {},
      [{ source: "allow", rules: { 0: "ever", 2: 1 } }],
      everywhere("ever"),
      { 2: 1 },
    ],
  ])("%s", (_, source, own, groups, whole, ofOneCard = whole) => {
    expect(rulesOf(source, own, groups, wholeReading)).toEqual(whole);
    expect(rulesOf(source, own, groups, singleReading)).toEqual(ofOneCard);
  });
});
