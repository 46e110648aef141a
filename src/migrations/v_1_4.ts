/*
 * Adds a rate, 0 by default, to Entities and then Employees, as one optional step.
 */
import { real } from "../models/database/columns.ts";
import { addsColumns, inOrder, optional } from "./changes.ts";

export const v_1_4 = optional(
  inOrder(
    addsColumns("Entities", { rate: real({ default: 0 }) }),
    addsColumns("Employees", { personalRate: real({ default: 0 }) }),
  ),
);
