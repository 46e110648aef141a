import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { expect, it } from "vitest";
import { TcpServerClient } from "./tcpServerClient.ts";

it("waits for the converter again when it is opened over a socket that has ended", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const converter = connect((server.address() as AddressInfo).port, "127.0.0.1");
  const [socket] = (await once(server, "connection")) as [Socket];
  const line = new TcpServerClient({ type: "SERVER" }, socket);
  await line.start();
  await line.close();

  expect(await line.start()).toMatchObject({ status: "ERROR" });
  expect(line).toMatchObject({ connState: "WAITING_FOR_CONNECT", _client: socket });
  converter.destroy();
  server.close();
});
