/*
 * Ties three tables to Identifiers in one optional step: a failure skips the references after it.
 */
import { addsReference, inOrder, optional } from "./changes.ts";

export const v_1_5 = optional(
  inOrder(
    addsReference("IdentifierLogs", "identifierId", "Identifiers"),
    addsReference("ControllerMemories", "identifierId", "Identifiers"),
    addsReference("ControllerActions", "identifierId", "Identifiers"),
  ),
);
