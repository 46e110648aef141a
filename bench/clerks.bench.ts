/*
 * Compares how long a page takes for 30 signed-in people when they share one address and when each
 * has their own. Each person loads the page, its scripts and styles and some data over a separate
 * set of connections, and all of them start together. Both ways are repeated in turn, and the
 * figure is the ratio of the least times.
 */
import { Agent, get } from "node:http";
import { type Browser, TestServer } from "../test/support/server.ts";
import type { Figure } from "./figure.ts";
import { least, timeOf } from "./support/timing.ts";

const CLERKS = 30;
const ROUNDS = 5;

/** What a browser opens to one host. */
const CONNECTIONS = 6;

/** Many people open a page at the same moment, behind one router or on a terminal server. */
export default async function measure(): Promise<Figure[]> {
  const server = await TestServer.start();
  try {
    const clerks: Browser[] = [];
    // Signed in one by one and before any timing, so that each clerk has a cookie and logins don't
    // count.
    while (clerks.length < CLERKS) clerks.push(await server.asRoot());
    const paths = await pathsOf(clerks[0] as Browser);
    const openAll = (addressOf: (clerk: number) => string) =>
      timeOf(() =>
        Promise.all(clerks.map(({ cookie }, clerk) => open(server.url, paths, cookie, addressOf(clerk)))),
      );
    const together: number[] = [];
    const apart: number[] = [];
    // The two ways alternate, so that a slow spell of the machine is likely to touch both and not
    // just one.
    for (let round = 0; round < ROUNDS; round++) {
      // The last byte runs from 100 to 129, all of it on the loopback network, so each clerk comes
      // from a different address.
      apart.push(await openAll((clerk) => `127.0.0.${100 + clerk}`));
      together.push(await openAll(() => "127.0.0.2"));
    }
    const value = least(together) / least(apart);
    const unit = "times as long as with an address for each";
    return [{ name: `a page for ${CLERKS} people behind one address`, value, limit: 2, unit }];
  } finally {
    await server.remove();
  }
}

async function pathsOf(browser: Browser): Promise<string[]> {
  const page = "/employees.html";
  const { body } = await browser.get(page);
  // Finds double-quoted references that end in .js or .css. They must begin with a slash, because
  // open puts them straight behind the origin.
  const files = [...String(body).matchAll(/(?:src|href)="([^"]+\.(?:js|css))"/g)];
  return [
    page,
    ...files.map(([, path = ""]) => path),
    "/langs/en",
    "/system-settings",
    "/mode",
    "/departments",
  ];
}

async function open(origin: string, paths: string[], cookie: string, localAddress: string): Promise<void> {
  // One agent for each clerk, so that connections aren't shared between people. Requests beyond
  // the sixth wait for a free socket, as in a browser.
  const agent = new Agent({ keepAlive: true, maxSockets: CONNECTIONS, localAddress } as object);
  const load = (path: string) =>
    new Promise((resolve, reject) => {
      // The body has to be read, even if nobody needs it: otherwise the end never comes and the
      // socket isn't free for the next path.
      const request = get(origin + path, { agent, headers: { cookie } }, (reply) =>
        reply.resume().on("end", resolve).on("error", reject),
      );
      request.on("error", reject);
    });
  await Promise.all(paths.map(load));
  // The kept sockets would stay open otherwise, and each round is to begin with new connections.
  agent.destroy();
}
