import { expect, test } from "vitest";
import { SystemUserClass } from "../src/core/systemUserClass.ts";
import { UserRole } from "../src/core/userRole.ts";
import { Routes } from "../src/routes/index.ts";

/** These are there before anybody has logged in. */
const open = ["POST /login", "GET /login/:link", "GET /langs", "GET /langs/:langName", "GET /version"];

interface Layer {
  handle: { stack?: Layer[] };
  route?: { path: string | string[]; methods: Record<string, boolean> };
}

function mounted({ handle, route }: Layer): string[] {
  if (!route) return (handle.stack ?? []).flatMap(mounted);
  const methods = Object.keys(route.methods).map((method) => method.toUpperCase());
  return methods.flatMap((method) => [route.path].flat().map((path) => `${method} ${path}`));
}

test("every route is granted to somebody", () => {
  const { routeList } = new SystemUserClass();
  routeList.init();
  const isGranted = (route: string) => {
    const [method = "", path = ""] = route.replace(/:\w+/g, "7").split(" ");
    return Object.values(UserRole).some((role) => routeList.checkAccess(role, method, path).status === "OK");
  };
  const routes = (Routes.stack as unknown as Layer[]).flatMap(mounted);
  expect(routes.length).toBeGreaterThan(50);
  expect(routes.filter((route) => !open.includes(route) && !isGranted(route))).toEqual([]);
});
