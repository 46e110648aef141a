import { once } from "node:events";
import { Agent, get } from "node:http";
import { Worker } from "node:worker_threads";
import { TestServer } from "../test/support/server.ts";
import type { Figure } from "./figure.ts";
import { least, timeOf } from "./support/timing.ts";

const ROUNDS = 100;
const REQUESTS = 100;
const CONNECTIONS = 10;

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

/** Asks on many connections at once, so that the time is that of the server and not of this client. */
async function answers(origin: string, path: string, cookie: string): Promise<void> {
  const agent = new Agent({ keepAlive: true, maxSockets: CONNECTIONS });
  const ask = () =>
    new Promise((resolve, reject) => {
      const request = get(origin + path, { agent, headers: { cookie } }, (reply) => {
        if (reply.statusCode === 200) reply.resume().on("end", resolve);
        else reject(new Error(`The answer is ${reply.statusCode}`));
      });
      request.on("error", reject);
    });
  await Promise.all(Array.from({ length: REQUESTS }, ask));
  agent.destroy();
}
