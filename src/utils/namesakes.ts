import { groupBy } from "./groupBy.ts";
import { withoutDots } from "./withoutDots.ts";

interface Named {
  fullName?: string | null;
}

/** The same for names that differ only in blanks, capitals or the dots of "ё". */
export function nameKey(fullName: string): string {
  return withoutDots(fullName.replace(/\s/g, "").toLowerCase());
}

/** Those of these people who share a name with another one of them. */
export function namesakesAmong<Person extends Named>(people: readonly Person[]): Set<Person> {
  const sharing = groupBy(people, ({ fullName }) => nameKey(fullName ?? ""));
  return new Set([...sharing.values()].filter(({ length }) => length > 1).flat());
}
