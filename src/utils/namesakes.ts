import { groupBy } from "./groupBy.ts";
import { withoutDots } from "./withoutDots.ts";

interface Named {
  fullName?: string | null;
}

/** Those of these people who share a name with another one of them. */
export function namesakesAmong<Person extends Named>(people: readonly Person[]): Set<Person> {
  const sharing = groupBy(people, ({ fullName }) => withoutDots(fullName?.trim().toLowerCase() ?? ""));
  return new Set([...sharing.values()].filter(({ length }) => length > 1).flat());
}
