import { expect, test } from "vitest";
import { roleRoutesRulesList } from "./systemUser/roleRoutesRulesList.ts";
import { SystemUserClass } from "./systemUserClass.ts";

const { routeList } = new SystemUserClass();

test("each role has its rules, and nothing is granted before they are loaded", () => {
  const sizes = [...roleRoutesRulesList].map(([role, rules]) => [role, rules.length]);
  expect(Object.fromEntries(sizes)).toEqual({
    administrator: 183,
    security: 31,
    accountant: 69,
    accountantReports: 44,
    hrManager: 49,
    headOfDepartments: 45,
  });
  expect(routeList.checkAccess("administrator", "GET", "/user")).toMatchObject({
    message: "Role:[administrator] doenst found in system.",
  });
});

test.each([
  ["security", "POST", "/mode", "OK"],
  ["accountant", "POST", "/mode", "ERROR_ACCESS_DENIED"],
  ["security", "GET", "/controllers/events", "OK"],
  ["security", "PUT", "/system-settings", "ERROR_INVALID_DATA"],
  ["hrManager", "GET", "/system-settings/", "OK"],
  ["hrManager", "GET", "/system-settings//", "ERROR_INVALID_DATA"],
  ["hrManager", "GET", "/System-settings", "ERROR_INVALID_DATA"],
  ["hrManager", "get", "/system-settings", "ERROR_INVALID_DATA"],
  ["hrManager", "GET", "/worker/17", "OK"],
  ["hrManager", "GET", "/worker/17/x", "ERROR_INVALID_DATA"],
  ["hrManager", "GET", "/worker//", "ERROR_INVALID_DATA"],
  ["hrManager", "GET", "/", "ERROR_INVALID_DATA"],
  ["constructor", "GET", "/user", "ERROR_INVALID_DATA"],
  [null, "GET", "/user", "ERROR_INVALID_DATA"],
])("%s: %s %s gives %s", (role, method, path, status) => {
  routeList.init();
  expect(routeList.checkAccess(role, method, path)).toMatchObject({ status });
});

test("a refusal names the route, the method and the role", () => {
  expect(routeList.checkAccess("accountant", "POST", "/mode/").message).toBe(
    "Route:[/mode], Methods:[POST], Role:[accountant] access denied.",
  );
});
