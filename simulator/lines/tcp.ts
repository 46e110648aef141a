import type { Line, Serve } from "./line.ts";
import { Listener } from "./listener.ts";

/** The converter's own network port. */
export class TcpLine extends Listener implements Line {
  readonly kind = "tcp";

  constructor(serve: Serve, host: string, port: number) {
    super(host, port, (socket) => serve(socket, socket, () => socket.destroy()));
  }

  /** The address of who is connected, if anybody is. */
  get client(): string | undefined {
    const [socket] = this.sockets;
    return socket?.remoteAddress;
  }
}
