/*
 * Wraps a TCP server so that it can be cut and reopened on one port. Opening registers each
 * connection in a shared set before handing it to the accept callback, and closing destroys
 * whatever is still in that set.
 */
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";

/** A listening port that stays the same when it is closed and opened again. */
export class Listener {
  readonly sockets = new Set<Socket>();
  readonly #host: string;
  readonly #accept: (socket: Socket) => void;
  #port: number;
  #server?: Server;

  constructor(host: string, port: number, accept: (socket: Socket) => void) {
    this.#host = host;
    this.#port = port;
    this.#accept = accept;
  }

  get port(): number {
    return this.#port;
  }

  get place(): string {
    return `${this.#host}:${this.#port}`;
  }

  open(): Promise<void> {
    const server = createServer({ noDelay: true }, (socket) => {
      this.sockets.add(socket);
      // An error event without a listener would be thrown and end the process; the close event
      // that follows does the tidying.
      socket.on("error", () => {});
      socket.on("close", () => this.sockets.delete(socket));
      this.#accept(socket);
    });
    this.#server = server;
    return new Promise((resolve, reject) => {
      server.once("error", (error) => reject(new Error(this.#explain(error), { cause: error })));
      server.listen(this.#port, this.#host, () => {
        // Port 0 lets the system choose; keeping its choice makes the next open use the same
        // number.
        this.#port = (server.address() as AddressInfo).port;
        resolve();
      });
    });
  }

  close(): Promise<void> {
    // The server reports its close only once all connections have ended, so they are destroyed
    // first.
    for (const socket of this.sockets) socket.destroy();
    return new Promise((resolve) => {
      if (this.#server) this.#server.close(() => resolve());
      else resolve();
    });
  }

  #explain({ code, message }: NodeJS.ErrnoException): string {
    if (code === "EADDRINUSE") return `Port ${this.#port} is in use by another program.`;
    if (code === "EACCES") return `Port ${this.#port} is closed to ordinary users; take one from 1024 on.`;
    return `Cannot listen on ${this.place}: ${message}.`;
  }
}
