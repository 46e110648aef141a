import type { EmployeeRow } from "../../models/employee.ts";

/** Who has just passed a door, for a screen on which somebody compares the photo with the person. */
export interface FVSnaphot
  extends Pick<
    EmployeeRow,
    "fullName" | "shortName" | "sex" | "personalNumber" | "description" | "comment" | "imgDist" | "position"
  > {
  department?: string | null;
  workZone: string | null;
  /** The card in upper-case hexadecimal digits. */
  identifier: string | null;
  /** The site's wall clock, written as if it were UTC. */
  time: number | null;
  /** The same time in epoch milliseconds: the doors' clocks can show those of several zones. */
  instant: number;
  /** 0 to come in, 1 to go out. */
  direction: number;
  /** A number of `EventType`. */
  directionType: number;
}

type Passage = Omit<FVSnaphot, keyof EmployeeRow | "directionType"> & {
  type: number;
};

export function snapshotOf(employee: EmployeeRow, passage: Passage): FVSnaphot {
  const { fullName, shortName, sex, personalNumber, description, comment, imgDist, position } = employee;
  const { department, workZone, identifier, time, instant, direction, type: directionType } = passage;
  return {
    fullName,
    shortName,
    sex,
    personalNumber,
    description,
    comment,
    imgDist,
    department,
    workZone,
    position,
    identifier,
    time,
    instant,
    direction,
    directionType,
  };
}
