import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { expect, test, vi } from "vitest";
import { shareFairly } from "./fairShare.ts";

test("another computer gets a hundred connections, and a proxy on this one as many as it likes", async ({
  onTestFinished,
}) => {
  const server = createServer().listen(0, "127.0.0.1");
  shareFairly(server);
  await once(server, "listening");
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const dial = (localAddress: string, count: number) =>
    Array.from({ length: count }, () => {
      const { port } = server.address() as AddressInfo;
      return connect({ host: "127.0.0.1", port, localAddress })
        .on("error", () => {})
        .resume();
    });
  const open = () =>
    new Promise((resolve) => server.getConnections((_error, connections) => resolve(connections)));
  const soon = (count: number) => vi.waitFor(async () => expect(await open()).toBe(count), 5000);

  const others = dial("127.0.0.2", 150);
  await vi.waitFor(() => expect(others.filter(({ destroyed }) => destroyed)).toHaveLength(50), 10_000);
  dial("127.0.0.1", 150);
  await soon(250);
  for (const one of others) one.destroy();
  await soon(150);
  dial("127.0.0.2", 100);
  await soon(250);
});
