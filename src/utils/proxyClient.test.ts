/*
 * Runs the client against a server on the loopback address that plays the proxy. Each piece of
 * data it receives goes into `requests` and takes the next entry out of `answers`, so a test fills
 * `answers` before it calls the client. The console is silenced and recorded, and the end of each
 * test also demands that something was told and that the key isn't in it.
 */
import { once } from "node:events";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { afterEach, beforeEach, expect, it, type MockInstance, test, vi } from "vitest";
import { ProxyClient } from "./proxyClient.ts";

const KEY = "secret-key";

let server: Server;
let client: ProxyClient;
let requests: string[];
/** What the proxy answers to each request in turn. */
let answers: string[];
let log: MockInstance<typeof console.log>;

beforeEach(async () => {
  log = vi.spyOn(console, "log").mockImplementation(() => {});
  requests = [];
  server = createServer((socket: Socket) => {
    // "END" closes the connection instead of answering. Once the answers are used up, the server
    // stays silent.
    socket.on("data", (data) => {
      requests.push(data.toString("latin1"));
      const answer = answers.shift();
      if (answer === "END") socket.end();
      else if (answer) socket.write(answer);
    });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  // Told failures are remembered by operation, address and port, beyond the life of one client. A
  // new port for each test keeps an equal failure from being swallowed as old news.
  client = new ProxyClient({
    type: "PROXY",
    address: "127.0.0.1",
    port: (server.address() as AddressInfo).port,
  });
});

afterEach(async () => {
  await client.close();
  server.close();
  const lines = log.mock.calls.join("\n");
  expect(lines).not.toBe("");
  expect(lines).not.toContain(KEY);
  vi.restoreAllMocks();
});

/**
 * Cuts the head off each line, up to the last bracket that three spaces follow. The bracket after
 * a serial number stays.
 */
const logged = () => log.mock.calls.map((call) => String(call.at(-1)).replace(/^.*\] {3}/, ""));

it("connects to the converter that the proxy holds", async () => {
  answers = ["LIST 1A2B  3C4D", "ok"];
  expect(await client.start("1a2b", KEY)).toMatchObject({ status: "OK", message: "Done" });
  expect(client).toMatchObject({ connState: "CONNECTED", isStarted: true });
  // No answer is left for the third request, and the start succeeds without one. It may reach the
  // server a moment later, hence the poll.
  await expect.poll(() => requests).toHaveLength(3);
  expect(requests.slice(0, 2)).toEqual([`LIST ${KEY}`, `CONN 1A2B ${KEY}`]);
  // Latin-1 keeps each byte as one character, so the bytes come back unchanged.
  expect(Buffer.from(requests[2] ?? "", "latin1").toString("hex")).toBe("fffa2c0100038400fff0");
  // The serial number is told in decimal: 0x1A2B is 6699.
  expect(logged()).toEqual(["Connection to the PROXY server was successful  S/N: [6699]"]);
});

it("lists the converters under a key, and leaves the connection open", async () => {
  answers = ["1A2B LIST  3C4D", "END"];
  expect((await client.chekConverter(KEY)).data).toEqual(["1A2B", "3C4D"]);
  expect(client).toMatchObject({ connState: "CONNECTING", isStarted: false });
  await client.close();
  expect((await client.chekConverter(KEY)).message).toBe("Connection set close by server.");
});

test.each([
  [["LIST"], "ERROR_NOT_FOUND", "Converter not found on proxy server"],
  [["LIST 1A2B\r\n"], "ERROR_NOT_FOUND", "Converter not found on proxy server"],
  [["1a2b"], "ERROR_NOT_FOUND", "Converter not found on proxy server"],
  [["1A2B", "BUSY"], "ERROR_BUSY", "Converter is busy with other client"],
  [["1A2B", "NONE"], "ERROR_NOT_FOUND", "Converter not found"],
  [["1A2B", `UNKNOWN ${KEY}`], "ERROR_INVALID_DATA", "Unknown answer of the proxy server"],
  [["1A2B", "END"], "UNEXPTED_ERROR", "Connection set close by server."],
])("after the answers %j the line is closed", async (given, status, message) => {
  // The server takes answers out of the array, so it gets a copy and the table stays whole.
  answers = [...given];
  expect(await client.start("1A2B", KEY)).toMatchObject({ status, message });
  expect(client).toMatchObject({ connState: "DISCONNECTED", isStarted: false });
  // A failed write is thrown as a plain result and gets wrapped, and the wrapper prints the
  // message before the status.
  const text = status === "UNEXPTED_ERROR" ? `${message}::${status}` : `${status}::${message}`;
  expect(logged().at(-1)).toBe(
    `Error occurred while connecting to the PROXY server  MESSAGE: [${text}] S/N: [6699]`,
  );
});
