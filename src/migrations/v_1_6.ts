/*
 * Creates UsersAuthLinks, whose rows go with their user. Where Users doesn't stand yet, the step
 * makes nothing and reports no failure.
 */
import { primaryKey, reference, stamps, string } from "../models/database/columns.ts";
import { createsTable, optional } from "./changes.ts";

export const v_1_6 = optional(
  createsTable("UsersAuthLinks", {
    id: primaryKey(),
    userId: reference("Users", { required: true, onDelete: "CASCADE" }),
    urlLink: string(),
    cookie: string(),
    name: string(),
    redirectPage: string(),
    userAgentInfo: string(),
    ...stamps,
  }),
);
