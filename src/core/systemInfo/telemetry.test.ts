import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { sendTelemetry } from "./telemetry.ts";

const CONNECT = 1;
const PUBLISH = 3;
const CONNACK = Buffer.from([0x20, 2, 0, 0]);

/** Answers like a broker and notes the packets that it gets: their kind and their text. */
async function openBroker() {
  const packets: { kind: number; text: string }[] = [];
  const sockets: Socket[] = [];
  const server = createServer((socket) => {
    sockets.push(socket);
    socket.on("error", () => {});
    socket.on("data", (bytes) => {
      const kind = bytes.readUInt8() >> 4;
      packets.push({ kind, text: bytes.toString("latin1") });
      if (kind === CONNECT) socket.write(CONNACK);
    });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  return { port: (server.address() as AddressInfo).port, packets, sockets };
}

test("publishes one message and leaves", async () => {
  vi.stubEnv("TELEMETRY_PASSWORD", "secret");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { port, packets, sockets } = await openBroker();
  await sendTelemetry("127.0.0.1", { id: 5 }, "undefined", port);
  await vi.waitFor(() => expect(sockets[0]?.closed).toBe(true), 5000);

  expect(packets[0]?.text).toMatch(/tessaro_[0-9a-f]{1,12}.*tessaro.*secret/s);
  const published = packets.filter(({ kind }) => kind === PUBLISH);
  expect(published).toHaveLength(1);
  const message = JSON.parse(/tessaro\/sysinfo(\{.*\}\})/.exec(published[0]?.text ?? "")?.[1] ?? "");
  expect(message).toMatchObject({
    id: 5,
    ext: { remoteIP: "127.0.0.1", localIP: "127.0.0.1", publicIP: "undefined", errorinfo: "undefined" },
  });
  expect(sockets).toHaveLength(1);
});
