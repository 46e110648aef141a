import type { IncomingMessage, Server } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as delay, setImmediate as nextRound } from "node:timers/promises";
import { isOnThisMachine } from "./ownAddress.ts";
import { Turns } from "./turns.ts";

/** Up to so many connections, as a few browsers have them, the requests of an address are served as they come. */
const FEW = 20;

/** An address gets no more connections than so many. */
const MOST = 100;

/** How long a refused connection is held. Whoever is hung up on at once dials again at once. */
const HOLD_MS = 3000;
const MOST_HELD = 2000;

/** An address with more than a few connections leaves the server to the others for so many times as long as it had it. */
const PAUSE = 10;

/**
 * Whatever one computer asks for, others are served beside it: the fire switch, and the doors. In each round of the event
 * loop a server accepts one new connection, so that with long rounds everybody would wait behind whoever dials all the time.
 * On this machine a proxy may stand for many computers.
 */
export function shareFairly(server: Server): void {
  const open = new Map<string, number>();
  const turns = new Turns();
  let held = 0;

  intercept(server, "connection", (socket: Socket, goOn) => {
    const { remoteAddress: address } = socket;
    if (!address || isOnThisMachine(socket)) return goOn();
    const count = open.get(address) ?? 0;
    if (count >= MOST) return refuse(socket);
    open.set(address, count + 1);
    socket.once("close", () => leave(address));
    goOn();
  });

  intercept(server, "request", ({ socket }: IncomingMessage, goOn) => {
    const { remoteAddress: address = "" } = socket;
    if ((open.get(address) ?? 0) <= FEW) return goOn();
    return turns.take(address, async () => {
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

  function leave(address: string): void {
    const rest = (open.get(address) ?? 0) - 1;
    if (rest > 0) open.set(address, rest);
    else open.delete(address);
  }
}

/** Lets the handler decide whether and when the server's own listeners get the event. */
function intercept<T>(
  server: Server,
  event: string,
  handle: (subject: T, goOn: () => void) => unknown,
): void {
  const listeners = server.listeners(event);
  server.removeAllListeners(event).on(event, (subject: T, ...more) =>
    handle(subject, () => {
      for (const listener of listeners) listener.call(server, subject, ...more);
    }),
  );
}
