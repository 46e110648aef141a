import { readCookie, writeCookie } from "../../runtime/cookies.ts";

/** Null is no restriction. The lists hold ids. */
export interface Filter {
  direction: string | null;
  employees: string[] | null;
  entitys: string[] | null;
  departments: string[] | null;
  passPoint: string[] | null;
}

/** The cookie of each member, in which the text "null" stands for no value. */
const cookies = {
  direction: "filterDirection",
  employees: "filterEmployees",
  entitys: "filterEntitys",
  departments: "filterDepartments",
  passPoint: "filterPassPoint",
} as const;

// Each window keeps its own choice, also over a new login. A new one begins with the last of all, from the cookies.
for (const name of Object.values(cookies)) sessionStorage[name] ??= readCookie(name) ?? "null";

/** What the screen shows. What is stored is ahead of it while the filter is being changed. */
export let filter = getFilterFromCockie();

export function applyFilter(): void {
  filter = getFilterFromCockie();
}

export function isFiltered(): boolean {
  const { direction, ...lists } = filter;
  return (direction ?? "all-direction") !== "all-direction" || Object.values(lists).some(Boolean);
}

export function getFilterFromCockie(): Filter {
  return {
    direction: stored("direction"),
    employees: stored("employees")?.split(",") ?? null,
    entitys: stored("entitys")?.split(",") ?? null,
    departments: stored("departments")?.split(",") ?? null,
    passPoint: stored("passPoint")?.split(",") ?? null,
  };
}

function stored(name: keyof Filter): string | null {
  const value: string = sessionStorage[cookies[name]];
  return !value || value === "null" ? null : value;
}

/** False when the browser didn't take it. */
export function storeFilter(name: keyof Filter, value: string | null): boolean {
  if (!writeCookie(cookies[name], value || "null")) return false;
  sessionStorage[cookies[name]] = value || "null";
  // Another window may have left the others there.
  for (const cookie of Object.values(cookies)) writeCookie(cookie, sessionStorage[cookie]);
  return true;
}
