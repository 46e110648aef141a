import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as delay, setImmediate as nextRound } from "node:timers/promises";
import { isOnThisMachine } from "./ownAddress.ts";
import { Turns } from "./turns.ts";

/** Up to so many connections, as a few browsers have them, requests are served as they come. */
const FEW = 20;

/** No login gets more connections than so many. */
const MOST = 100;

/**
 * Many people can share an address, and after a restart all their pages go to the login at once. It may have so many
 * connections without a login, and as many whose first request hasn't come yet.
 */
const MOST_UNKNOWN = 500;

/** How long a refused connection is held. Whoever is hung up on at once dials again at once. */
const HOLD_MS = 3000;
const MOST_HELD = 2000;

/** Who has more than a few connections leaves the server to the others for so many times as long as it had it. */
const PAUSE = 10;

/**
 * Browsers and proxies wait for each answer before they ask on. That an answer has ended can be noticed here a moment after
 * the next request has come.
 */
const MOST_UNANSWERED = 2;

/** A request may bring so many pieces of a body that are smaller than so many bytes. */
const MOST_CRUMBS = 10_000;
const CRUMB = 100;

/** Answers the login that a request belongs to, if somebody is logged in. */
export type FindLogin = (request: IncomingMessage) => string | undefined;

/**
 * Whatever one computer asks for, others are served beside it: the fire switch, and the doors. In each round of the event
 * loop a server accepts one new connection, so that with long rounds everybody would wait behind whoever dials all the time.
 * Many people can share an address, so whoever is logged in counts by the login. On this machine a proxy may stand for many
 * computers.
 */
export function shareFairly(server: Server, findLogin: FindLogin = () => undefined): void {
  const turns = new Turns();
  const owners = new Owners();
  const unanswered = new WeakMap<Socket, number>();
  let held = 0;

  intercept(server, "connection", (socket: Socket, goOn) => {
    const { remoteAddress } = socket;
    if (!remoteAddress || isOnThisMachine(socket)) return goOn();
    const connection = nameOf(socket);
    if (!owners.give(connection, `${remoteAddress}, silent`, MOST_UNKNOWN)) return refuse(socket);
    socket.once("close", () => owners.take(connection));
    goOn();
  });

  intercept(server, "request", (request: IncomingMessage, goOn, response: ServerResponse) => {
    const { socket } = request;
    const waiting = unanswered.get(socket) ?? 0;
    if (waiting >= MOST_UNANSWERED) return hangUp(socket);
    unanswered.set(socket, waiting + 1);
    response.once("close", () => unanswered.set(socket, (unanswered.get(socket) ?? 1) - 1));

    if (request.headers["transfer-encoding"]) refuseCrumbs(request, response);

    const connection = nameOf(socket);
    if (!owners.know(connection)) return goOn();
    const login = findLogin(request);
    const owner = login ?? String(socket.remoteAddress);
    if (!owners.give(connection, owner, login ? MOST : MOST_UNKNOWN)) return refuse(socket);
    if (owners.count(owner) <= FEW) return goOn();
    return turns.take(owner, async () => {
      const begin = performance.now();
      goOn();
      await nextRound();
      await delay(PAUSE * (performance.now() - begin));
    });
  });

  function refuse(socket: Socket): void {
    if (held >= MOST_HELD) return void socket.destroy();
    held++;
    socket.on("error", () => {});
    setTimeout(() => {
      held--;
      socket.destroy();
    }, HOLD_MS).unref();
  }
}

/**
 * A single packet can bring hundreds of requests. Node.js builds each of them, though its connection is closed, and an error
 * for each, unless the parser hears that the rest isn't HTTP. That is what 2 tells it.
 */
function hangUp(socket: Socket & { parser?: { onIncoming: () => number } }): void {
  if (socket.parser) socket.parser.onIncoming = () => 2;
  socket.destroy();
}

/**
 * A body without a length comes in pieces, and one of a single byte takes as long to read as a whole packet. Millions of them
 * would hold up everything else.
 */
function refuseCrumbs(request: IncomingMessage, response: ServerResponse): void {
  const push = request.push.bind(request);
  let crumbs = 0;
  request.push = (piece: Buffer | null) => {
    if (piece && piece.length < CRUMB && ++crumbs > MOST_CRUMBS) request.socket.destroy();
    return push(piece);
  };
  // Otherwise what comes after the answer would be thrown away without a push.
  response.prependOnceListener("finish", () => request.resume());
}

/** Whose each connection is, by the latest request. */
class Owners {
  private readonly owners = new Map<string, string>();
  private readonly counts = new Map<string, number>();

  know(connection: string): boolean {
    return this.owners.has(connection);
  }

  count(owner: string): number {
    return this.counts.get(owner) ?? 0;
  }

  /** Answers false when the owner has enough of them. */
  give(connection: string, owner: string, most: number): boolean {
    if (this.owners.get(connection) === owner) return true;
    const count = this.count(owner);
    if (count >= most) return false;
    this.take(connection);
    this.owners.set(connection, owner);
    this.counts.set(owner, count + 1);
    return true;
  }

  take(connection: string): void {
    const owner = this.owners.get(connection);
    if (owner === undefined) return;
    this.owners.delete(connection);
    const rest = this.count(owner) - 1;
    if (rest > 0) this.counts.set(owner, rest);
    else this.counts.delete(owner);
  }
}

/** Encrypted requests come on another socket object than their connection. */
function nameOf({ remoteAddress, remotePort }: Socket): string {
  return `${remoteAddress} ${remotePort}`;
}

/** Lets the handler decide whether and when the server's own listeners get the event. */
function intercept<T, Second>(
  server: Server,
  event: string,
  handle: (subject: T, goOn: () => void, second: Second) => unknown,
): void {
  const listeners = server.listeners(event);
  server.removeAllListeners(event).on(event, (subject: T, ...more) =>
    handle(
      subject,
      () => {
        for (const listener of listeners) listener.call(server, subject, ...more);
      },
      more[0],
    ),
  );
}
