import { createSocket, type RemoteInfo } from "node:dgram";
import { once } from "node:events";

const DEF_SERCH_UDP_PORT = 9000;

interface UdpReply {
  info: RemoteInfo;
  data: Buffer;
}

interface SearchResult {
  status: "OK" | "ERROR";
  payload: UdpReply[];
}

/** One search for converters in the network: a datagram to everybody, and all that comes back for a while. */
export class UdpClinet {
  binded = false;
  error: Error | undefined;
  readonly payload: UdpReply[] = [];
  private readonly socket = createSocket("udp4");
  private isClosed = false;
  private end = () => {};

  constructor(readonly port: number) {
    this.socket.on("message", (data, info) => this.payload.push({ info, data }));
  }

  /** Answers whether the socket could be bound to the port on which converters answer. */
  async connect(): Promise<boolean> {
    try {
      this.socket.bind(DEF_SERCH_UDP_PORT);
      await once(this.socket, "listening");
      this.socket.on("error", (error) => {
        this.error = error;
      });
      this.socket.setBroadcast(true);
      this.binded = true;
    } catch (error) {
      this.error = error as Error;
      this.close();
    }
    return this.binded;
  }

  /**
   * Gathers all datagrams that come in during the wait, or until somebody closes the socket. Where the question can't be
   * sent, because there is no network, converters on this machine are still heard.
   */
  send(address: string, data: Uint8Array, waitMs: number): Promise<SearchResult> {
    return new Promise((resolve) => {
      const timer = setTimeout(() => this.close(), waitMs);
      this.end = () => {
        clearTimeout(timer);
        resolve({ status: this.error ? "ERROR" : "OK", payload: this.payload });
      };
      if (!this.binded) return this.end();
      this.socket.send(data, this.port, address, (error) => {
        if (error) this.error = error;
      });
    });
  }

  close(): void {
    if (!this.isClosed) this.socket.close();
    this.isClosed = true;
    this.binded = false;
    this.end();
  }
}
