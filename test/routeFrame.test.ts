/*
 * Tries the frame around routes with small operations in place of real ones. `ask` mounts one
 * operation in a fresh Express app, sends a single request over HTTP and returns the status, the
 * body and the keys that were written to the journal. The journal is shared by the tests and
 * emptied before each, so a test sees just its own entries.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import express from "express";
import { beforeEach, expect, test } from "vitest";
import { errorHandlerMiddle } from "../src/app/replies.ts";
import { initResponseActionClass } from "../src/core/global.ts";
import type { LogEntry } from "../src/core/responseAction.ts";
import { recordOf, whole } from "../src/routes/frame/fields.ts";
import { bare, pageAnswer } from "../src/routes/frame/list.ts";
import { sameColumns, strictTableRequest } from "../src/routes/frame/read.ts";
import { route } from "../src/routes/frame/route.ts";
import { failure, ok } from "../src/utils/response.ts";

type Operation = Parameters<typeof route>[3];

const journal: LogEntry[] = [];

beforeEach(() => {
  journal.length = 0;
  initResponseActionClass({ push: () => {}, pushToDb: (entry) => journal.push(entry) });
});

/** The reply of a route that writes down whatever isn't answered with 200. */
async function ask(operation: Operation, query = "") {
  // The extended parser turns order[0][column]=0 into nested values, which the table requests
  // below rely on.
  const app = express().set("query parser", "extended");
  app.get("/", route("TRIAL", "TRY", "failures", operation));
  app.use(errorHandlerMiddle);
  // Port 0 lets the system choose a free one, which is read from `address()` once the server
  // listens.
  const server = app.listen(0, "127.0.0.1");
  await once(server, "listening");
  const reply = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/?${query}`);
  const text = await reply.text();
  server.close();
  return {
    status: reply.status,
    body: text && JSON.parse(text),
    journal: journal.map((entry) => entry.messageKey),
  };
}

test("an answer may have a status of its own", async () => {
  expect(await ask(() => ({ key: "IDENTIFIERS_FREE_GET_ERROR_NOT_FOUND", status: 204 }))).toEqual({
    status: 204,
    body: "",
    journal: ["IDENTIFIERS_FREE_GET_ERROR_NOT_FOUND"],
  });
});

test("what doesn't fit ends the request in the route's words", async () => {
  // `whole` takes the leading digits, so "12abc" gives 12. "abc" has none, and the operation ends
  // inside `recordOf` with the key and details given there.
  const operation: Operation = ({ query }) => {
    const { id } = recordOf(query, { id: whole }, { key: "NO_ARGUMENTS_ERROR", details: " No id" });
    return { key: "EMPLOYEES_GET_OK", data: { id } };
  };
  expect(await ask(operation, "id=12abc")).toMatchObject({
    status: 200,
    body: { data: { id: 12 } },
    journal: [],
  });
  expect(await ask(operation, "id=abc")).toMatchObject({
    body: { messageCode: "NO_ARGUMENTS_ERROR", message: expect.stringMatching(/ No id$/), data: {} },
    journal: ["NO_ARGUMENTS_ERROR"],
  });
});

test("a table gets the page that it asks for, with 10,000 rows at most", async () => {
  const operation: Operation = async ({ query }) =>
    bare(
      await pageAnswer(strictTableRequest(query, sameColumns("time")), {
        // Echoes the page as its single row, so that the test can see what the query was turned
        // into. The two failures stand for a broken read and for a page past the end.
        read: async (page) => {
          if (page.offset === undefined) return failure("ERROR_INVALID_PARAMETER", "No page");
          if (page.offset > 5) return failure("ERROR_NOT_FOUND", "Nothing there", []);
          return ok("", { recordsTotal: 9, recordsFiltered: 7, data: [page] });
        },
        found: "SYSTEM_LOG_GET_OK",
        failed: () => ({ key: "SYSTEM_LOG_GET_ERROR" }),
      }),
    );
  const sort = "order[0][column]=0&order[0][dir]=desc&columns[0][name]=";
  // The length of 1,000,000 is cut to 10,000, and column 0 is looked up in `columns`, which makes
  // it "time".
  const page = { limit: 10_000, offset: 0, whereLike: "x", order: [["time", "desc"]] };
  expect(await ask(operation, `draw=3&start=0&length=1000000&search[value]=x&${sort}time`)).toMatchObject({
    status: 200,
    body: { draw: "3", recordsTotal: 9, recordsFiltered: 7, data: [page] },
  });
  // Offset 6 meets the failure that carries an empty list. It is answered as an empty page, not as
  // an error.
  expect((await ask(operation, "draw=4&start=6&length=5")).body).toEqual({
    draw: "4",
    recordsTotal: 0,
    recordsFiltered: 0,
    data: [],
  });
  // Without a start the offset stays undefined, and that failure leads to the key from `failed`.
  expect(await ask(operation, "length=5")).toMatchObject({
    status: 500,
    body: { messageCode: "SYSTEM_LOG_GET_ERROR" },
    journal: ["SYSTEM_LOG_GET_ERROR"],
  });
  // Sorting by "id", which `sameColumns` wasn't given, ends in the general error and not in the
  // route's own.
  expect(await ask(operation, `start=0&length=5&${sort}id`)).toMatchObject({
    status: 500,
    body: { messageCode: "UNEXPTED_ERROR" },
  });
});
