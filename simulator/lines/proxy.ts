import type { Socket } from "node:net";
import type { Line, Serve } from "./line.ts";
import { Listener } from "./listener.ts";

/** A proxy server that holds the converter for one authorization key and relays it to one client at a time. */
export class ProxyLine extends Listener implements Line {
  readonly kind = "proxy";
  /** The proxy server itself, which holds the converter's line the whole time. */
  readonly client = "127.0.0.1";
  #client?: Socket;

  constructor(serve: Serve, serial: string, key: string, port: number) {
    const accept = (socket: Socket) => {
      socket.once("data", (request) => {
        const answer = this.#answer(request.toString(), serial, key);
        socket.write(answer);
        if (answer !== "OK") return accept(socket);
        this.#client = socket;
        serve(socket, socket, () => socket.destroy());
      });
    };
    super("127.0.0.1", port, accept);
  }

  #answer(request: string, serial: string, key: string): string {
    if (request.startsWith("LIST ")) return request === `LIST ${key}` ? `LIST ${serial}` : "LIST";
    if (request !== `CONN ${serial} ${key}`) return "NONE";
    return this.#client && !this.#client.destroyed ? "BUSY" : "OK";
  }
}
