import type { NewEmployee } from "../../models/employee.ts";
import type { NewIdentifier } from "../../models/identifier.ts";

/** Somebody out of a file. It can hold anything: the tables look at the values. */
export interface WorkerRecord extends Partial<NewEmployee> {
  identifiers?: CardRecord | CardRecord[];
  /** It is found by its name, or else made. A text is its name. */
  department?: NewDepartment | string;
  /** The only card, which the file gives to somebody before. */
  doubledCard?: string;
}

/** A department can stand by itself: nobody may be in it. So does the title of a filled column that nobody gets. */
export type FileRecord = WorkerRecord | { newDepartment: string } | { columnLeftOut: string };

export type CardRecord = NewIdentifier;

export interface NewDepartment {
  name: string;
  accessTypeSource?: string;
}

const EM_MARINE_TYPE = 1;
const ONE_YEAR = 365 * 24 * 60 * 60 * 1000;

/** A card of which a file tells no more than the number. */
export function newCard(number: string): CardRecord {
  const validFrom = Date.now();
  const validTo = validFrom + ONE_YEAR;
  return { number, validFrom, validTo, active: 1, isGuest: false, identifierTypeId: EM_MARINE_TYPE };
}
