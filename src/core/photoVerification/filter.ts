import { failure } from "../../utils/response.ts";
import { EventSource } from "../vantel_event_info.ts";

const { EVENT_SOURCE_INSIDE: ENTRY, EVENT_SOURCE_OUTSIDE: EXIT } = EventSource;

/** What is looked at. Null is no condition, and nothing is in an empty list. */
export interface Filter {
  direction: typeof ENTRY | typeof EXIT | null;
  employees: ReadonlySet<unknown> | null;
  entitys: ReadonlySet<unknown> | null;
  departments: ReadonlySet<unknown> | null;
  passPoint: ReadonlySet<unknown> | null;
}

export const everything: Filter = {
  direction: null,
  employees: null,
  entitys: null,
  departments: null,
  passPoint: null,
};

/** Who passed, and where. Of several departments, the first counts. */
interface Passage {
  direction: number;
  employeeId?: number | null;
  entityId?: number | null;
  departmentId?: number | null;
  passPointId?: number | null;
}

/** Reads what a screen sends. A text in place of a list is thrown, as a refusal. */
export function readFilter(sent: Partial<Record<keyof Filter, unknown>>): Filter {
  return {
    direction: directionOf(sent.direction),
    employees: idsOf(sent.employees),
    entitys: idsOf(sent.entitys),
    departments: idsOf(sent.departments),
    passPoint: idsOf(sent.passPoint),
  };
}

function directionOf(sent: unknown): Filter["direction"] {
  if (!sent || sent === "all-direction") return null;
  return sent === "inside" ? ENTRY : EXIT;
}

function idsOf(sent: unknown): ReadonlySet<unknown> | null {
  if (!sent) return null;
  if (!Array.isArray(sent)) throw failure("ERROR_INVALID_DATA", "incoming filters have to be is array");
  return new Set(sent.map((id) => Number.parseInt(String(id), 10)));
}

export function isSeen(filter: Filter, passage: Passage): boolean {
  return (
    (filter.direction === null || filter.direction === passage.direction) &&
    (filter.employees?.has(passage.employeeId) ?? true) &&
    (filter.entitys?.has(passage.entityId) ?? true) &&
    (filter.departments?.has(passage.departmentId) ?? true) &&
    (filter.passPoint?.has(passage.passPointId) ?? true)
  );
}
