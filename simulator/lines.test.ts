/*
 * Drives a simulated converter from the outside, as a client, a server or a searching host would,
 * over real sockets and pseudo-terminals. Each test gets a fresh site, so a line that was pulled,
 * dialled or occupied doesn't carry over. Most exchanges go through ask, which takes the next
 * chunk on the line as the answer. Where an event can fire during another wait, its promise is
 * made before the step that triggers it.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { SerialPort } from "serialport";
import { afterEach, beforeEach, expect, test } from "vitest";
import { keepAwake } from "../src/utils/keepAwake.ts";
import { plugInReader, plugInStranger, type Site, startSite } from "./index.ts";
import { Announcement, SearchLine } from "./lines/search.ts";

let site: Site;

beforeEach(async () => {
  site = await startSite();
});

afterEach(() => site.stop());

const SHORT_BANNER = "K480-WEB S/N:00214,Mode:1\r";

/**
 * Latin-1 gives one byte for each character, so "\xc8\r" goes out as C8 0D; UTF-8 would turn it
 * into three bytes.
 */
async function ask(line: Duplex, request: string): Promise<string> {
  line.write(Buffer.from(request, "latin1"));
  const [answer] = await once(line, "data");
  return answer.toString("latin1");
}

async function openPort(path: string): Promise<SerialPort> {
  // With autoOpen off, a failure to open reaches the callback and rejects the promise, which the
  // check of a pulled path needs.
  const port = keepAwake(new SerialPort({ path, baudRate: 230_400, autoOpen: false }));
  await new Promise<void>((resolve, reject) => {
    port.open((error) => (error ? reject(error) : resolve()));
  });
  return port;
}

test("answers on a serial line, which keeps its path when it is pulled", async () => {
  const path = await site.openSerial();
  let port = await openPort(path);
  expect(await ask(port, "\xc8\r")).toBe(SHORT_BANNER);
  port.on("data", () => {});

  // Waits from before the cut: the port may close while offline is still pending, and a later
  // listener would miss it.
  const closed = once(port, "close");
  await site.offline();
  await closed;
  // Closing a serial line removes the link at its path, so there is nothing to open until the site
  // is online again.
  await expect(openPort(path)).rejects.toThrow("No such file");
  await site.online();
  port = await openPort(path);
  expect(await ask(port, "\xc8\r")).toBe(SHORT_BANNER);
  port.close();
});

test("is listed as a USB adapter wherever it is plugged in, among devices that only look like it", async () => {
  const usb = { vendorId: "0403", productId: "6001" };
  const path = await site.openSerial({ adapter: "FT1" });
  expect(site.usbPorts).toEqual([{ ...usb, path, serialNumber: "FT1" }]);
  await site.pullSerial(path);
  expect(site.usbPorts).toEqual([]);

  // Takes over the path that the pulled adapter has left free.
  const reader = await plugInReader({ path });
  const port = await openPort(path);
  expect(await ask(port, "I")).toContain("R-8_USB-MF-I");
  port.close();
  await reader.close();
  expect(reader.port).toBeUndefined();
  const stranger = await plugInStranger({ adapter: "FT2" });
  expect(stranger.port).toEqual({ ...usb, path: stranger.place, serialNumber: "FT2" });
  await stranger.close();
});

test("dials a server, and again when the connection has ended", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  // Has to listen before dialling, since dial may settle only after the server has already
  // reported the connection.
  const accepted = once(server, "connection");
  await site.dial("127.0.0.1", (server.address() as AddressInfo).port);
  const [caller]: Socket[] = await accepted;
  if (!caller) throw new Error("nobody called");
  expect(await ask(caller, "\xc8\r")).toBe(SHORT_BANNER);

  const endedAt = Date.now();
  caller.destroy();
  const [again]: Socket[] = await once(server, "connection");
  // The dialling side waits 5000 ms from the close of its socket; 4900 leaves some slack for
  // timers.
  expect(Date.now() - endedAt).toBeGreaterThan(4900);
  again?.destroy();
  server.close();
});

test("stands behind a proxy, for one client at a time", async () => {
  const port = await site.openProxy("KEY1");
  const [first, second] = [connect(port, "127.0.0.1"), connect(port, "127.0.0.1")];
  expect(await ask(first, "LIST KEY2")).toBe("LIST");
  // D6 is 214 in hexadecimal, the serial number in the banner. A refused request leaves the socket
  // open for another try.
  expect(await ask(first, "LIST KEY1")).toBe("LIST D6");
  expect(await ask(first, "CONN D7 KEY1")).toBe("NONE");
  expect(await ask(first, "CONN D6 KEY1")).toBe("OK");
  expect(await ask(first, "\xc8\r")).toBe(SHORT_BANNER);
  expect(await ask(second, "CONN D6 KEY1")).toBe("BUSY");
  first.destroy();
  // The proxy says BUSY until its own end of the first socket is destroyed, a moment after this
  // one, so the question is repeated.
  await expect.poll(() => ask(second, "CONN D6 KEY1")).toBe("OK");
  second.destroy();
});

test("tells the search who holds its network line, also when it has dialled", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const other = await startSite({ model: "K480-Vantel", serial: 215, version: "2.1.0" });
  const answer = () => `K480-Vantel-SW:2.1.0 SN00215 A:${other.port} B:${other.port + 1}`;
  expect(other.searchAnswer()).toBe(`${answer()} C:0.0.0.0 D:0.0.0.0`);
  expect(other.controllers.map(({ serial }) => serial)).toEqual([4786, 4787, 4788, 4789]);
  await other.dial("127.0.0.1", (server.address() as AddressInfo).port);
  expect(other.searchAnswer()).toBe(`${answer()} C:127.0.0.1 D:0.0.0.0`);
  // The hook after each test stops only the shared site, so this one is stopped here.
  await other.stop();
  server.close();
});

test("is found by a network search, asked or unasked", async () => {
  const server = createSocket("udp4").bind(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address();
  const announcement = new Announcement(() => "here", port);
  await announcement.open();
  expect(String((await once(server, "message"))[0])).toBe("here");
  await announcement.close();

  // Takes the next port because the test's own socket holds the first; the answer goes back to
  // whichever port asked.
  const elsewhere = new SearchLine(() => "there", port + 1);
  await elsewhere.open();
  server.send("HELLO", port + 1, "127.0.0.1");
  server.send("SEEK K480IP", port + 1, "127.0.0.1");
  expect(String((await once(server, "message"))[0])).toBe("there");
  await elsewhere.close();
  server.close();
});
