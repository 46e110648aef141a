import { unwrap } from "../../utils/response.ts";
import { EmployeeLockModeClass } from "../employeeLockModeClass.ts";
import type { ControllerServices } from "./types.ts";

interface Owned {
  employeeId?: number | null;
}

/**
 * Tells whose owner is under a lock period now. Such cards stay out of the doors; from now on the period counts as one
 * that has taken them out, so that they come back at its end.
 */
export async function findLocked(
  { models }: ControllerServices,
  cards: readonly Owned[],
): Promise<(card: Owned) => boolean> {
  const owners = new Set(cards.flatMap(({ employeeId }) => employeeId ?? []));
  if (owners.size === 0) return () => false;
  const periods = await new EmployeeLockModeClass(models).checkLockModeById([...owners]);
  if (periods.status === "ERROR_NOT_FOUND") return () => false;
  const locked = new Set<number | null | undefined>(unwrap(periods).map(({ employeeId }) => employeeId));
  return ({ employeeId }) => locked.has(employeeId);
}
