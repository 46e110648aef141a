/*
 * Runs memory and door commands through a Connection and a TCP client against a simulated site
 * that loses, damages or delays answers. Each test gets its own site, client and record of silent
 * addresses. The tests check the results, the time they took, and whom the connection holds for
 * silent.
 */
import { beforeEach, expect, test } from "vitest";
import { type Site, startSite } from "../../../simulator/index.ts";
import { dataOf } from "../../../test/support/results.ts";
import { TcpClient } from "../../utils/tcpClient.ts";
import { readMemory, writeMemory } from "../controller/memory.ts";
import { setDoorState } from "../controller/registers.ts";
import { HEADER_BYTE } from "../vantelProtocol.ts";
import { Connection } from "./connection.ts";
import { Silence } from "./silence.ts";

const CARDS = [0xa0, 0, 0xc0] as const;

let site: Site;
let silence: Silence;
let connection: Connection;

beforeEach(async () => {
  site = await startSite();
  const client = new TcpClient({ type: "TCP", address: "127.0.0.1", port: site.port });
  await client.connect();
  silence = new Silence();
  connection = new Connection(client, silence, () => {});
  // Vitest runs the returned function after each test, so a complaint of the site fails whichever
  // test caused it.
  return async () => {
    await client.close();
    await site.stop();
    expect(site.complaints).toEqual([]);
  };
});

test("a lost or damaged answer costs no more than the line usually needs", async () => {
  const read = async () =>
    dataOf(await readMemory(2, HEADER_BYTE, ...CARDS, 8, connection)).dataPacketRaw.subarray(8);
  // Answered reads teach the connection how long answers take here, and its quick tries wait no
  // longer than that.
  for (let exchange = 0; exchange < 30; exchange++) await read();
  const begin = performance.now();
  // Two lost answers use up both quick tries, so the write succeeds only with the request after
  // them.
  site.fault("silent", { times: 2 });
  const cell = [1, 2, 3, 4, 5, 6, 7, 8];
  expect(await writeMemory(2, HEADER_BYTE, ...CARDS, cell, connection)).toMatchObject({ status: "OK" });
  for (const kind of ["broken", "silent", "misleading", "broken"] as const) {
    site.fault(kind);
    expect(await read()).toEqual(Uint8Array.from(cell));
  }
  expect(performance.now() - begin).toBeLessThan(1000);
  expect(silence.has(2)).toBe(false);
});

test("a door isn't opened again when the answer is lost", async () => {
  site.fault("silent");
  expect(await setDoorState(2, HEADER_BYTE, 0, connection)).toMatchObject({ status: "ERROR_TIMEOUT" });
  // The door did open although its answer was lost; a second event would mean that the command was
  // repeated.
  expect(site.controller(2).events()).toHaveLength(1);
});

test("a line that is always slow is waited for", async () => {
  site.fault("late", { times: 3, ms: 600 });
  for (let exchange = 0; exchange < 3; exchange++)
    expect(await readMemory(2, HEADER_BYTE, ...CARDS, 8, connection)).toMatchObject({ status: "OK" });
  // Late answers may cost quick tries, but the last request has the client's own time-out, and an
  // answer clears the address.
  expect(silence.has(2)).toBe(false);
});

test("when several doors fall silent together, only the first is waited for, and a slow one isn't taken for gone", async () => {
  const read = async (address: number) => {
    const begin = performance.now();
    const { status } = await readMemory(address, HEADER_BYTE, ...CARDS, 8, connection);
    return { status, time: performance.now() - begin };
  };
  for (const address of [2, 3]) site.controller(address).offline("silent");
  expect(await read(2)).toMatchObject({ status: "ERROR_TIMEOUT" });
  // The first fall makes the connection expect more of them for 15 s. Meanwhile a door gets short
  // waits only, provided that the converter itself still answers in time.
  for (const address of [3, 2, 3, 2]) expect((await read(address)).time).toBeLessThan(1200);
  expect([2, 3, 4].map((address) => silence.has(address))).toEqual([true, true, false]);
  // Now the converter is late as well, so the short wait isn't applied to the last request and
  // door 4 is heard.
  site.fault("late", { times: 20, ms: 1500 });
  expect(await read(4)).toMatchObject({ status: "OK" });
});
