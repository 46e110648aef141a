import { createSocket } from "node:dgram";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { UdpClinet } from "./udpClinet.ts";

let client: UdpClinet;

/** Other tests search too. */
beforeEach(async () => {
  await vi.waitUntil(
    () => {
      client = new UdpClinet(9000);
      return client.connect();
    },
    { timeout: 10_000 },
  );
});

afterEach(() => client.close());

it("gathers whatever comes in while the search lasts", async () => {
  const converter = createSocket("udp4");
  const search = client.send("127.0.0.1", Buffer.from("SEEK K480IP"), 100);
  for (const answer of ["first", "second"]) converter.send(answer, 9000, "127.0.0.1");
  const result = await search;
  converter.close();
  expect(result.status).toBe("OK");
  const texts = client.payload.map(({ data }) => data.toString());
  expect(texts).toEqual(expect.arrayContaining(["SEEK K480IP", "first", "second"]));
  expect(client.binded).toBe(false);
});

it("tells when the port is taken", async () => {
  const second = new UdpClinet(9000);
  expect(await second.connect()).toBe(false);
  expect(second.error?.message).toContain("EADDRINUSE");
  expect(await second.send("127.0.0.1", Buffer.from("x"), 1)).toEqual({ status: "ERROR", payload: [] });
});

it("hears converters on this machine although the search can't be sent", async () => {
  const tooLong = Buffer.alloc(70_000);
  const search = client.send("127.0.0.1", tooLong, 100);
  const converter = createSocket("udp4");
  converter.send("here", 9000, "127.0.0.1");
  expect(await search).toMatchObject({ status: "ERROR", payload: [{ data: Buffer.from("here") }] });
  converter.close();
});
