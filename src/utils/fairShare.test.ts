import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { on, once } from "node:events";
import { createServer, request, type Server } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { shareFairly } from "./fairShare.ts";

let server: Server;

beforeEach(async () => {
  // Hundreds of answers take their time.
  server = createServer({ keepAliveTimeout: 0 }, (_request, response) => response.end("done"));
  // The whole cookie header serves as the login. Requests without one count by their address.
  shareFairly(server, ({ headers }) => headers.cookie);
  await once(server.listen(0, "127.0.0.1"), "listening");
  return () => {
    server.closeAllConnections();
    server.close();
  };
});

const place = (localAddress: string) => {
  const { port } = server.address() as AddressInfo;
  return { host: "127.0.0.1", port, localAddress };
};

test("another computer gets five hundred connections, and a proxy on this one as many as it likes", async () => {
  const dial = (localAddress: string, count: number) =>
    Array.from({ length: count }, () =>
      connect(place(localAddress), function (this: Socket) {
        this.write("GET / HTTP/1.1\r\nHost: site\r\n\r\n");
      })
        .on("error", () => {})
        .resume(),
    );
  const open = () =>
    new Promise((resolve) => server.getConnections((_error, connections) => resolve(connections)));
  const soon = (count: number) => vi.waitFor(async () => expect(await open()).toBe(count), 5000);

  // Of 550 connections 500 fit. The other 50 are held for three seconds before they are closed,
  // hence the long wait.
  const others = dial("127.0.0.2", 550);
  await vi.waitFor(() => expect(others.filter(({ destroyed }) => destroyed)).toHaveLength(50), 10_000);
  dial("127.0.0.1", 150);
  // The 500 that were let in stay open beside the 150 local ones, which no limit stops.
  await soon(650);
  for (const one of others) one.destroy();
  await soon(150);
  // Closed connections give their places back, so 100 new ones fit beside the 150.
  dial("127.0.0.2", 100);
  await soon(250);
});

test("people who are logged in don't take connections from each other, though they share an address", async () => {
  const ask = (cookie: string) =>
    new Promise((resolve) => {
      const asked = request({ ...place("127.0.0.2"), headers: { cookie, connection: "keep-alive" } });
      // The connection stays open, as a browser's does.
      asked
        .on("response", ({ statusCode }) => resolve(statusCode))
        .on("error", () => resolve("refused"))
        .end();
    });
  // Five people with 30 connections each make 150 from one address, more than a single login may
  // have.
  for (let person = 0; person < 5; person++)
    expect(await Promise.all(Array.from({ length: 30 }, () => ask(`person ${person}`)))).toEqual(
      Array(30).fill(200),
    );
  // Person 1 still has 30 connections open, and 71 more would make 101, one above the limit of
  // 100. So some are answered and at least one is refused.
  expect(new Set(await Promise.all(Array.from({ length: 71 }, () => ask("person 1"))))).toEqual(
    new Set([200, "refused"]),
  );
}, 20_000);

test("who asks on without waiting for the answers is hung up on, and the rest of what came isn't read", async () => {
  const read = vi.fn();
  // This channel reports every request in the process that the parser hands on, even one that gets
  // no answer, so the listener has to be removed after the test.
  subscribe("http.server.request.start", read);
  const socket = connect(place("127.0.0.1")).resume();
  onTestFinished(() => {
    unsubscribe("http.server.request.start", read);
    socket.destroy();
  });
  socket.write("GET / HTTP/1.1\r\nHost: site\r\n\r\n".repeat(1000));
  await once(socket, "close");
  // Two requests may wait for their answers. The third causes the hang-up, and the parser then
  // drops the other 997.
  expect(read).toHaveBeenCalledTimes(3);
});

// From 26 on Node.js itself throws away what comes after an answer, and crumbs hold up nobody.
const areHarmless = Number.parseInt(process.versions.node, 10) >= 26;

test.each([
  ["crumbs are hung up on", 1, areHarmless],
  ["pieces of a usual size are read", 1000, true],
])("of a body that goes on after its answer, %s", async (_, size, isRead) => {
  // The size of a chunk is written in hexadecimal: 1000 bytes are announced as 3e8.
  const piece = `${size.toString(16)}\r\n${"a".repeat(size)}\r\n`;
  const socket = connect(place("127.0.0.1")).on("error", () => {});
  onTestFinished(() => void socket.destroy());
  const answers = on(socket, "data");
  socket.write("POST / HTTP/1.1\r\nHost: site\r\nTransfer-Encoding: chunked\r\n\r\n");
  await answers.next();
  // 20,000 pieces are twice as many as may be small. The request behind the body is answered only
  // if the body has been read to its end.
  socket.write(`${piece.repeat(20_000)}0\r\n\r\nGET / HTTP/1.1\r\nHost: site\r\n\r\n`);
  // An error on the connection makes the iterator reject, which counts as no answer.
  const isAnswered = answers.next().then(
    () => true,
    () => false,
  );
  expect(await isAnswered).toBe(isRead);
});
