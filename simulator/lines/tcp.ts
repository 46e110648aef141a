import type { Line, Serve } from "./line.ts";
import { Listener } from "./listener.ts";

/** The converter's own network port. */
export class TcpLine implements Line {
  readonly kind = "tcp";
  readonly #listener: Listener;

  constructor(serve: Serve, host: string, port: number) {
    this.#listener = new Listener(host, port, (socket) => serve(socket, socket, () => socket.destroy()));
  }

  get port(): number {
    return this.#listener.port;
  }

  get place(): string {
    return `${this.#listener.host}:${this.port}`;
  }

  /** The address of who is connected, if anybody is. */
  get client(): string | undefined {
    const [socket] = this.#listener.sockets;
    return socket?.remoteAddress;
  }

  open(): Promise<void> {
    return this.#listener.open();
  }

  close(): void {
    this.#listener.close();
  }
}
