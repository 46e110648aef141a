import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Server, type Socket } from "node:net";
import { afterEach, beforeEach, expect, it } from "vitest";
import { TcpServerClient } from "./tcpServerClient.ts";

let server: Server;
let converter: Socket;
let socket: Socket;
let line: TcpServerClient;

beforeEach(async () => {
  server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  converter = connect((server.address() as AddressInfo).port, "127.0.0.1");
  [socket] = await once(server, "connection");
  line = new TcpServerClient({ type: "SERVER" }, socket);
});

afterEach(() => {
  converter.destroy();
  server.close();
});

it("waits for the converter again when it is opened over a socket that has ended", async () => {
  await line.start();
  await line.close();
  expect(await line.start()).toMatchObject({ status: "ERROR" });
  expect(line).toMatchObject({ connState: "WAITING_FOR_CONNECT", _client: socket });
});

it("outlives a socket that breaks before it is opened", async () => {
  converter.resetAndDestroy();
  await new Promise((resolve) => socket.once("close", resolve));
  expect(await line.start()).toMatchObject({ status: "ERROR" });
  expect(line.connState).toBe("WAITING_FOR_CONNECT");
});
