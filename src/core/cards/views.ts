/*
 * Maps the name of a view to the conditions that `Cards.list` hands to the model as its filter.
 * The conditions are shared constants, combined into a list for each view.
 */
import type { RequestedCondition } from "../../models/database/conditions.ts";
import { RowState } from "../../models/database/removal.ts";

/**
 * Keeps cards that are merely switched off, such as guest cards waiting to be lent.
 */
const current: RequestedCondition = ["active", "!=", RowState.REMOVED];
const ofGuests: RequestedCondition = ["isGuest", "=", true];
const owned: RequestedCondition = ["employeeId", "!=", null];
const free: RequestedCondition = ["employeeId", "=", null];

/** Which cards each view of their table shows. Any other shows all. */
export const tableViews = new Map<string, RequestedCondition[]>([
  ["guests", [ofGuests, current]],
  ["identifiers-guests-with-owner", [ofGuests, owned, current]],
  ["identifiers-guests-without-owner", [ofGuests, free, current]],
  ["identifiers-with-owner", [owned]],
  ["identifiers-without-owner", [free, current]],
  ["identifiers-not-active", [["active", "=", RowState.OFF]]],
  ["identifiers-active", [["active", "=", RowState.ON]]],
  ["identifiers-removed", [["active", "=", RowState.REMOVED]]],
]);
