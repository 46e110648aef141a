import { LONGEST_LIST } from "./fileFault.ts";

/** Each has a text in the pages. */
type Reason = "noName" | "namesake" | "knownCard" | "wrongCard" | "invalid";

/** Somebody who doesn't come in, or a card that somebody doesn't get. */
export interface LeftOut {
  name: string;
  card?: string;
  reason: Reason;
  /** What the database says, in English. */
  details?: string;
}

/** What became of the people of a file, for whoever has sent it. */
export class ImportReport {
  imported = 0;
  refused = 0;
  /** Cards that have come with them. */
  cards = 0;
  /** Columns of the file that nobody got. */
  readonly columnsLeftOut: string[] = [];
  /** New departments whose people may pass everywhere. */
  readonly openDepartments: string[] = [];
  /** Whoever was refused, and cards of the others. */
  readonly leftOut: LeftOut[] = [];
  /** How many more there are. */
  more = 0;
  /** Why the others weren't looked at. */
  error?: string;

  /** Names something once. */
  tell(list: "columnsLeftOut" | "openDepartments", name: string): void {
    if (this[list].length < LONGEST_LIST && !this[list].includes(name)) this[list].push(name);
  }

  leaveOut(left: LeftOut): void {
    if (this.leftOut.length < LONGEST_LIST) this.leftOut.push(left);
    else this.more++;
  }
}
