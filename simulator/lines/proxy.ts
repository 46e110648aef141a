import type { Socket } from "node:net";
import type { Line, Serve } from "./line.ts";
import { Listener } from "./listener.ts";

/** A proxy server that holds the converter for one authorization key and relays it to one client at a time. */
export class ProxyLine extends Listener implements Line {
  readonly kind = "proxy";
  #client?: Socket;

  constructor(serve: Serve, serial: string, key: string) {
    const accept = (socket: Socket) => {
      socket.once("data", (request) => {
        const answer = this.#answer(request.toString(), serial, key);
        socket.write(answer);
        if (answer !== "OK") return accept(socket);
        this.#client = socket;
        serve(socket, socket, () => socket.destroy());
      });
    };
    super("127.0.0.1", 0, accept);
  }

  #answer(request: string, serial: string, key: string): string {
    if (request.startsWith("LIST ")) return request === `LIST ${key}` ? `LIST ${serial}` : "LIST";
    if (request !== `CONN ${serial} ${key}`) return "NONE";
    return this.#client && !this.#client.destroyed ? "BUSY" : "OK";
  }
}
