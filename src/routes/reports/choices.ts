import { type Field, ids, whole } from "../frame/fields.ts";

/* What the reports screen sends: in a body, in a query, where all values are texts, or in a cookie. */

/** The period in the path of every report. */
export const period = { fromDate: whole, toDate: whole };

export const isTrue = (sent: unknown) => String(sent) === "true";
export const isFalse = (sent: unknown) => String(sent) === "false";

/** A list that leaves nothing out can have several forms. */
export const choice: Field<number[] | undefined> = (sent) =>
  ["undefined", "null", "all", ""].includes(String(sent)) ? undefined : ids(sent);
