/*
 * Posts forms to a small app with `uploads(2)` and a limit of one megabyte per file. The route
 * returns what it was given, and the error handler returns the code of a refusal.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import express, { type ErrorRequestHandler } from "express";
import { beforeAll, expect, test, vi } from "vitest";

const MEGABYTE = 1024 * 1024;
let url = "";

beforeAll(async () => {
  // The limit is computed when `uploads.ts` loads, so the variable must be set before the import,
  // which is why that is dynamic.
  vi.stubEnv("UPLOAD_MAX_FILE_SIZE_MB", "1");
  const { uploads } = await import("./uploads.ts");
  const client = new AsyncLocalStorage<string>();
  const app = express();
  // The store stands for the context of a request; the route must still find "guard" in it after
  // the body has been read.
  app.use((_request, _response, next) => client.run("guard", next));
  app.post("/", uploads(2), ({ files, body }, response) => {
    const names = (files as Express.Multer.File[]).map(({ originalname, size }) => [originalname, size]);
    response.json({ names, body, client: client.getStore() });
  });
  app.use(((error, _request, response, _next) => {
    response.status(400).json(error.code);
  }) satisfies ErrorRequestHandler);
  const server = app.listen(0, "127.0.0.1");
  await once(server, "listening");
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Vitest runs the function returned here after the tests.
  return () => server.close();
});

async function upload(sizes: number[], fields = 1): Promise<unknown> {
  const form = new FormData();
  for (let field = 0; field < fields; field++) form.append(`field${field}`, "text");
  for (const size of sizes) form.append("file", new Blob([new Uint8Array(size)]), "прошивка.bin");
  return (await fetch(url, { method: "POST", body: form })).json();
}

test("reads as many files as the route takes, for the client who sends them", async () => {
  expect(await upload([5, MEGABYTE])).toEqual({
    names: [
      ["прошивка.bin", 5],
      ["прошивка.bin", MEGABYTE],
    ],
    body: { field0: "text" },
    client: "guard",
  });
});

// Each case breaks one limit: three files against two, one byte over a megabyte, 30 fields against
// 20.
test.each([
  ["LIMIT_FILE_COUNT", [1, 1, 1], 0],
  ["LIMIT_FILE_SIZE", [MEGABYTE + 1], 0],
  ["LIMIT_FIELD_COUNT", [], 30],
])("refuses more: %s", async (code, sizes, fields) => {
  expect(await upload(sizes, fields)).toBe(code);
});
