import type { Request, Response } from "express";
import type { SMess } from "../../core/responseAction.ts";
import type { FoundPage, PageQuery } from "../../models/database/table.ts";
import { type BasicResponse, isOk } from "../../utils/response.ts";
import type { TableRequest } from "./read.ts";
import type { Answer } from "./route.ts";

/** What a table gets. `draw` is the request's own. */
export interface TableReply<Row> extends FoundPage<Row> {
  draw: unknown;
}

interface List<Row> {
  read: (page: PageQuery) => Promise<BasicResponse<FoundPage<Row>>>;
  found: Answer["key"];
  /** What differs in the answer when there are no rows. */
  nothing?: Partial<Answer>;
  /** Gets the empty page, too, since some tables show it after a failure. */
  failed: (result: BasicResponse, empty: TableReply<Row>) => Answer;
  /** The query, for tables that get back which rows they asked for. */
  range?: Request["query"];
}

/** Reads the page that a table asks for, and answers with it. */
export async function pageAnswer<Row>(
  { draw, ...page }: TableRequest,
  { read, found, nothing, failed, range }: List<Row>,
): Promise<Answer> {
  const head = range ? { limit: range.length, offset: range.start, draw } : { draw };
  const result = await read(page);
  if (isOk(result)) return { key: found, data: { ...head, ...result.data } };
  const empty = { ...head, recordsTotal: 0, recordsFiltered: 0, data: [] };
  if (result.status !== "ERROR_NOT_FOUND") return failed(result, empty);
  // The models of some tables have counted the rows all the same.
  return { key: found, data: { ...empty, ...(result.data as object) }, ...nothing };
}

/** Serves tables that want the page alone, without the envelope, and of a failure its message. */
export function bare<Given extends Pick<Answer, "reply">>(answer: Given): Given {
  return {
    ...answer,
    reply: (response: Response, { code, message, name, data }: SMess) =>
      code === 200 ? response.json(data) : response.status(code).json({ message, messageCode: name }),
  };
}
