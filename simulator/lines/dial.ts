import { connect, type Socket } from "node:net";
import type { Line, Serve } from "./line.ts";

const REDIAL_MS = 5000;

/** The converter as a caller: it connects to a server, and again some time after each connection has ended. */
export class DialLine implements Line {
  readonly kind = "dial";
  readonly #serve: Serve;
  readonly #host: string;
  readonly #port: number;
  #socket?: Socket;
  #redial?: NodeJS.Timeout;

  constructor(serve: Serve, host: string, port: number) {
    this.#serve = serve;
    this.#host = host;
    this.#port = port;
  }

  get place(): string {
    return `${this.#host}:${this.#port}`;
  }

  /** The server, while it is connected. */
  get client(): string | undefined {
    return this.#socket?.destroyed ? undefined : this.#socket?.remoteAddress;
  }

  /** Done after the first try, whether anybody listens there yet or not. */
  open(): Promise<void> {
    const socket = connect({ host: this.#host, port: this.#port, noDelay: true });
    this.#socket = socket;
    this.#serve(socket, socket, () => socket.destroy());
    socket.on("error", () => {});
    return new Promise((resolve) => {
      socket.once("connect", resolve);
      socket.once("close", () => {
        if (this.#socket === socket) this.#redial = setTimeout(() => this.open(), REDIAL_MS);
        resolve();
      });
    });
  }

  close(): Promise<void> {
    clearTimeout(this.#redial);
    const socket = this.#socket;
    this.#socket = undefined;
    return new Promise((resolve) => {
      if (!socket || socket.closed) return resolve();
      socket.once("close", () => resolve());
      socket.destroy();
    });
  }
}
