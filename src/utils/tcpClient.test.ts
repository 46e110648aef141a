import { once } from "node:events";
import { type AddressInfo, createServer, type Server } from "node:net";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { freePort } from "../../test/support/freePort.ts";
import { TcpClient } from "./tcpClient.ts";

const line = (port: number, address = "127.0.0.1") => new TcpClient({ type: "TCP", address, port });

it("tells why it can't connect, and can try again", async () => {
  const client = line(await freePort());
  let closes = 0;
  client.emitter.on("close", () => closes++);
  for (const attempt of [1, 2]) {
    const { status, message } = await client.connect();
    expect(status).toBe("ERROR");
    expect(message).toMatch(/^Get error\. Connection close\. connect ECONNREFUSED/);
    expect(client.connState).toBe("DISCONNECTED");
    expect(closes).toBe(attempt);
  }
  expect(await client.close()).toEqual({ status: "OK", message: "Connection already close." });
  expect(closes).toBe(2);
});

it("refuses an address that is none", async () => {
  expect(await line(0).connect()).toEqual({ status: "ERROR", message: "Wrong incoming parameters" });
  expect((await line(99_999).connect()).message).toMatch(/^Get error\. Connection close\. /);
});

describe("with a server that takes connections", () => {
  let server: Server;
  let client: TcpClient;

  beforeEach(async () => {
    server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    client = line((server.address() as AddressInfo).port);
  });

  afterEach(async () => {
    vi.useRealTimers();
    await client.close();
    server.close();
  });

  it("leaves a connection alone when it is asked to connect again", async () => {
    const connected = client.connect();
    expect(await client.connect()).toMatchObject({ message: "Error to connect, client is busy" });
    expect(await connected).toEqual({ status: "OK", message: "Connection esteblished" });
    expect(await client.connect()).toMatchObject({ message: "Client already  connect to server" });
    expect(client.connState).toBe("CONNECTED");
  });

  it("stops connecting when it is closed, and the next connection lives on", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const connected = client.connect();
    await client.close();
    expect(await connected).toEqual({ status: "ERROR", message: "Connection closed while opening" });
    await client.connect();
    vi.advanceTimersByTime(60_000);
    expect(client.connState).toBe("CONNECTED");
  });

  it("stops connecting when the time is over", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const connected = client.connect();
    vi.advanceTimersByTime(5000);
    expect(await connected).toEqual({
      status: "ERROR",
      message: "Time out connection. Connection close. Reconnect - false",
    });
    expect(client.connState).toBe("DISCONNECTED");
  });
});
