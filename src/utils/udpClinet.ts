import { createSocket, type RemoteInfo } from "node:dgram";
import { once } from "node:events";
import { Log } from "./logger.ts";

const DEF_SERCH_UDP_PORT = 9000;

const logger = new Log("UDP_CLINET", process.env.UDP_CLINET_LOG_LEVEL);

export interface UdpReply {
  info: RemoteInfo;
  data: Buffer;
}

export type SearchResult =
  | { status: "OK"; payload: UdpReply[] }
  | { status: "ERROR"; info: Record<string, never>; payload: Record<string, never> };

/** One search for converters in the network: a datagram to everybody, and all that comes back for a while. */
export class UdpClinet {
  binded = false;
  readonly payload: UdpReply[] = [];
  private readonly socket = createSocket("udp4");
  private isClosed = false;

  constructor(readonly port: number) {
    this.socket.on("message", (data, info) => this.payload.push({ info, data }));
  }

  /** Answers whether the socket could be bound to the port on which converters answer. */
  async connect(): Promise<boolean> {
    try {
      this.socket.bind(DEF_SERCH_UDP_PORT);
      await once(this.socket, "listening");
      this.socket.on("error", (error) => logger.error(error.message));
      this.socket.setBroadcast(true);
      this.binded = true;
    } catch (error) {
      logger.error((error as Error).message);
      this.close();
    }
    return this.binded;
  }

  /** Gathers all datagrams that come in during the wait. One that can't be sent ends the search at once. */
  send(address: string, data: Uint8Array, waitMs: number, autoClose: boolean): Promise<SearchResult> {
    return new Promise((resolve) => {
      if (this.binded)
        this.socket.send(data, this.port, address, (error) => {
          if (!error) return;
          logger.error(error.message);
          resolve({ status: "ERROR", info: {}, payload: {} });
        });
      setTimeout(() => {
        if (autoClose) this.close();
        resolve({ status: "OK", payload: this.payload });
      }, waitMs);
    });
  }

  close(): void {
    if (!this.isClosed) this.socket.close();
    this.isClosed = true;
    this.binded = false;
  }
}
