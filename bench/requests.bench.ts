import { once } from "node:events";
import { connect } from "node:net";
import { Worker } from "node:worker_threads";
import { TestServer } from "../test/support/server.ts";
import type { Figure } from "./figure.ts";
import { least, timeOf } from "./support/timing.ts";

const ROUNDS = 100;
const REQUESTS = 100;

/** The least that a server on the same web framework can do. */
const bareServer = `
  const server = require("express")().get("/", (_request, response) => response.json({ code: 200 }));
  server.listen(0, "127.0.0.1", function () {
    require("node:worker_threads").parentPort.postMessage(this.address().port);
  });
`;

/** What the session, the role check and the headers add to a request. Each open page asks several times a second. */
export default async function measure(): Promise<Figure[]> {
  const server = await TestServer.start();
  const bare = new Worker(bareServer, { eval: true });
  try {
    const [port] = await once(bare, "message");
    const { cookie } = await server.asRoot();
    const known: number[] = [];
    const bareTimes: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      bareTimes.push(await timeOf(() => answers(`http://127.0.0.1:${port}`, "/", "")));
      known.push(await timeOf(() => answers(server.url, "/mode", cookie)));
    }
    const value = least(known) / least(bareTimes);
    return [{ name: "GET /mode with a login", value, limit: 5, unit: "times a bare request" }];
  } finally {
    await bare.terminate();
    await server.remove();
  }
}

/** Sends all requests at once, so that the time is that of the server and not of this client. */
async function answers(origin: string, path: string, cookie: string): Promise<void> {
  const { hostname, port, host } = new URL(origin);
  const socket = connect(Number(port), hostname).setEncoding("latin1");
  socket.write(`GET ${path} HTTP/1.1\r\nHost: ${host}\r\nCookie: ${cookie}\r\n\r\n`.repeat(REQUESTS));
  const head = "HTTP/1.1 200 OK";
  let count = 0;
  let rest = "";
  for await (const text of socket) {
    const parts = (rest + text).split(head);
    count += parts.length - 1;
    rest = (parts.at(-1) ?? "").slice(1 - head.length);
    if (count === REQUESTS) return;
  }
  throw new Error(`Only ${count} of ${REQUESTS} requests were answered.`);
}
