import { expect, test } from "vitest";
import { granted } from "./systemUser/roleRoutesRulesList.ts";
import { SystemUserClass } from "./systemUserClass.ts";
import { UserRole } from "./userRole.ts";

const { routeList } = new SystemUserClass();

test("nothing is granted before the rules are loaded", () => {
  expect(routeList.checkAccess("administrator", "GET", "/user")).toMatchObject({
    message: "Role:[administrator] doenst found in system.",
  });
});

test("no rule of a role opens a route to it that the table gives to others alone", () => {
  routeList.init();
  const roles = Object.values(UserRole);
  const opened = Object.entries(granted).map(([route]) => {
    const [method = "", path = ""] = route.split(" ");
    const sent = path.replace(/:\w+/g, "7");
    return [route, roles.filter((role) => routeList.checkAccess(role, method, sent).status === "OK")];
  });
  const given = Object.entries(granted).map(([route, names]) => [
    route,
    roles.filter((role) => names.includes(role)),
  ]);
  expect(opened).toEqual(given);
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
