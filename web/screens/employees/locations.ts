import type { AccessMapEntry } from "../../../src/routes/accessGateway.ts";
import { Poll } from "../../runtime/polls.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import type { PagedTable } from "../../widgets/table.ts";
import type { ShownPerson } from "./columns.ts";

const PAUSE_MS = 1000;

/** Where the doors have seen the shown people last, asked for every second. */
export class Locations {
  #entries = new Map<number | null, AccessMapEntry>();

  /** Keeps the shown people up to date. A person without an entry stays where the list has them. */
  follow(people: PagedTable<ShownPerson>): void {
    const poll = new Poll(
      async () => {
        if (!people.rows.length) return true;
        const { ok, reply } = await QueryAjax<AccessMapEntry[]>({
          url: `accessGateway/map?employees=${people.rows.map(({ id }) => id)}`,
          method: "GET",
          isPoll: true,
        });
        if (ok) this.#entries = new Map((reply.data ?? []).map((entry) => [entry.employeeId, entry]));
        if (ok) this.showIn(people);
        return ok;
      },
      () => PAUSE_MS,
    );
    void poll.start();
  }

  showIn(people: PagedTable<ShownPerson>): void {
    people.change((person) => located(person, this.#entries.get(person.id)));
  }
}

/** The same record when there are no news, so that its row isn't drawn again. */
function located(person: ShownPerson, entry: AccessMapEntry | undefined): ShownPerson {
  if (!entry) return person.seen ? { ...person, seen: undefined } : person;
  const { direction, entityName, entityColor, time } = entry;
  const location = {
    direction,
    entityName: entityName ?? "",
    entityColor: entityColor ?? "",
    time: time ?? "",
  };
  const isNews =
    person.seen !== direction ||
    Object.entries(location).some(
      ([name, value]) => person.location[name as keyof typeof location] !== value,
    );
  return isNews ? { ...person, seen: direction, location: { ...person.location, ...location } } : person;
}
