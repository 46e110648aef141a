/*
 * Sends 255 requests over one line and expects as many different ids: each id is the last one plus
 * one, modulo 255, so whatever the random start, none recurs.
 */
import { expect, test } from "vitest";
import { lineAnswering } from "../../test/support/bus.ts";
import { lineRequest } from "./lineRequest.ts";
import { CMD_TYPE, HEADER_BYTE } from "./vantelProtocol.ts";

test("gives the requests of a line different ids, so that a late reply fits none of the next", async () => {
  const line = lineAnswering("55");
  const fields = { headerByte: HEADER_BYTE, opCode: 2, addr: 2, payload: [0, 0] };
  for (let count = 0; count < 255; count++) await lineRequest(line, CMD_TYPE.CONTROLLER_CUSTOM, fields);
  expect(new Set(line.requests.map(({ id }) => id)).size).toBe(255);
});
