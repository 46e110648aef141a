/*
 * Holds the table of rights, `granted`, against the mounted routes and against fixed expectations.
 * The first test walks the router's stack and asks the rule list about each route it finds, with
 * every role in turn. The other two read `granted` directly: its keys are routes and its values
 * are the roles that hold them.
 */
import { expect, test } from "vitest";
import { granted } from "../src/core/systemUser/roleRoutesRulesList.ts";
import { SystemUserClass } from "../src/core/systemUserClass.ts";
import { UserRole } from "../src/core/userRole.ts";
import { Routes } from "../src/routes/index.ts";

/** These are there before anybody has logged in. */
const open = ["POST /login", "GET /login/:link", "GET /langs", "GET /langs/:langName", "GET /version"];

interface Layer {
  handle: { stack?: Layer[] };
  route?: { path: string | string[]; methods: Record<string, boolean> };
}

/**
 * A layer without a route is descended into through its stack, and one without a stack yields
 * nothing. The path is the one given to the route itself, without the prefix of a surrounding
 * router. Two methods on two paths give four strings.
 */
function mounted({ handle, route }: Layer): string[] {
  if (!route) return (handle.stack ?? []).flatMap(mounted);
  const methods = Object.keys(route.methods).map((method) => method.toUpperCase());
  return methods.flatMap((method) => [route.path].flat().map((path) => `${method} ${path}`));
}

test("every route is granted to somebody", () => {
  const { routeList } = new SystemUserClass();
  routeList.init();
  const isGranted = (route: string) => {
    // Parameters are filled in, so "GET /login/:link" is checked as "GET" and "/login/7".
    const [method = "", path = ""] = route.replace(/:\w+/g, "7").split(" ");
    return Object.values(UserRole).some((role) => routeList.checkAccess(role, method, path).status === "OK");
  };
  const routes = (Routes.stack as unknown as Layer[]).flatMap(mounted);
  // Without this, a walk that finds nothing would pass the next expectation.
  expect(routes.length).toBeGreaterThan(50);
  expect(routes.filter((route) => !open.includes(route) && !isGranted(route))).toEqual([]);
});

test("no role may do more than it is meant to", () => {
  const roles = Object.values(UserRole);
  const rightsOf = (role: UserRole) =>
    Object.values(granted).filter((holders) => holders.includes(role)).length;
  expect(Object.fromEntries(roles.map((role) => [role, rightsOf(role)]))).toEqual({
    administrator: 183,
    // One of them, to read the events of controllers, comes with the page for guards.
    security: 31,
    accountant: 68,
    accountantReports: 43,
    hrManager: 48,
    headOfDepartments: 44,
  });
});

test.each<[what: string, routes: RegExp, roles: string[]]>([
  ["takes data out or brings it in", /^\w+ \/(export|import)(\/|$)/, ["administrator", "accountant"]],
  ["deletes people", /^DELETE \/worker/, ["administrator", "accountant", "hrManager"]],
  ["changes accounts", /^(POST \/user|(PUT|DELETE) \/user\/:id)$/, ["administrator"]],
])("who %s", (_what, routes, roles) => {
  const found = Object.entries(granted).filter(([route]) => routes.test(route));
  expect(found.length).toBeGreaterThan(0);
  // The route stands on both sides so that a failure names it. The order of the holders counts
  // too.
  for (const [route, holders] of found) expect([route, ...holders]).toEqual([route, ...roles]);
});
