/*
 * Runs `lateData` behind a real server on a free port and fetches from it, while the test itself
 * decides when the promised data arrive.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import express from "express";
import { expect, test } from "vitest";
import type { SMess } from "../../core/responseAction.ts";
import { lateData } from "./lateData.ts";

test("a reply begins before its data are there", async () => {
  let end = (_data: object) => {};
  const data = new Promise<object>((resolve) => {
    end = resolve;
  });
  const message = { code: 200, message: "Begun", name: "IMPORT_DATA_START_OK", data } as SMess;
  const app = express().get("/", (_request, response) => lateData(response, message));
  const server = createServer(app).listen(0, "127.0.0.1");
  await once(server, "listening");
  const reply = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  expect(reply.status).toBe(200);
  // `fetch` resolves on the headers, so the status was read while the promise was still open. Had
  // the reply waited for its data, the test would hang before this line.
  end({ imported: 3 });
  const head = { code: 200, message: "Begun", messageCode: "IMPORT_DATA_START_OK" };
  expect(await reply.json()).toMatchObject({ ...head, data: { imported: 3 } });
  server.close();
});
