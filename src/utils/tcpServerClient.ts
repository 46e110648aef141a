import type { Socket } from "node:net";
import { SocketLine } from "./line/socketLine.ts";
import type { LineProps, LineResult } from "./line/vantelClient.ts";
import { positiveInteger } from "./numbers.ts";

const DEF_TCP_SERVER_WRITE_TIME_OUT = positiveInteger(process.env.TCP_SERVER_WRITE_TIME_OUT) ?? 2500;

/** The line over a socket that the converter opened to us. Once closed, it waits for the converter to dial in again. */
export class TcpServerClient extends SocketLine {
  protected readonly defaultTimeout = DEF_TCP_SERVER_WRITE_TIME_OUT;
  protected readonly closedText = "Attempt to write when socket is already closed";

  constructor(line: LineProps, socket?: Socket) {
    super(line);
    this.socket = socket;
    // The connection can break before anybody takes it over.
    this.detach();
  }

  /** The accepted socket; none before a known converter has dialled in. */
  get _client(): Socket | undefined {
    return this.socket;
  }

  async connect(): Promise<LineResult> {
    if (!this.socket) return { status: "ERROR_NOT_FOUND", message: "Client not found" };
    this.attach(this.socket);
    this.onConnected();
    return { status: "OK", message: "Connection esteblished" };
  }

  async close(): Promise<LineResult> {
    const { socket } = this;
    this.detach();
    this.onClose("WAITING_FOR_CONNECT");
    if (!socket) return { status: "ERROR_NOT_FOUND", message: "Client not found" };
    await new Promise<void>((resolve) => socket.end(() => resolve()));
    socket.destroy();
    return { status: "OK", message: "Connection close." };
  }

  /** Ends our side alone. The line closes when the converter ends its own, or refuses the next write. */
  protected giveUp(): void {
    this.socket?.end();
  }
}
