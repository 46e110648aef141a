/*
 * Each row lists both ends of a connection, the forwarding header and the address that must come
 * out.
 */
import type { IncomingMessage } from "node:http";
import { expect, test } from "vitest";
import { clientAddress } from "./clientAddress.ts";

test.each([
  ["10.0.0.9", "10.0.0.1", undefined, "10.0.0.9"],
  ["10.0.0.9", "10.0.0.1", "6.6.6.6", "10.0.0.9"],
  ["127.0.0.1", "127.0.0.1", "6.6.6.6, 10.0.0.9", "10.0.0.9"],
  ["::ffff:10.0.0.1", "::ffff:10.0.0.1", "10.0.0.9", "10.0.0.9"],
  ["::1", "::1", " ", "::1"],
  [undefined, undefined, "6.6.6.6", null],
])("from %s to %s, forwarded for %s: %s", (remoteAddress, localAddress, forwarded, expected) => {
  const request = { socket: { remoteAddress, localAddress }, headers: { "x-forwarded-for": forwarded } };
  expect(clientAddress(request as unknown as IncomingMessage)).toBe(expected);
});
