import type { Socket } from "node:net";
import { fillNVTpacket, INIT_MODEM_PAYLOAD } from "../../core/vantelProtocol.ts";
import { Log } from "../logger.ts";
import { naturalNumber } from "../numbers.ts";
import { type LineResult, VantelClient, type WriteResult } from "./vantelClient.ts";

const log = new Log("SOCKET_LINE", undefined);

const DEF_RETRY_QTY_AFTER_TIMEOUT = 3;

const ignoreError = () => {};

/** What lines over a TCP socket have in common, whoever dialled. */
export abstract class SocketLine extends VantelClient {
  protected socket: Socket | undefined;

  private readonly handlers = {
    data: (chunk: Buffer) => this.receive(chunk),
    error: (error: Error) => this.fail(error),
    end: () => this.lose({ status: "ERROR_WRITE_FAULT", message: "Connection set close by server." }),
  };

  /** What a write answers when there is no socket to take it. */
  protected abstract readonly closedText: string;

  /** The converter has left too many requests in a row unanswered. */
  protected abstract giveUp(): void;

  protected attach(socket: Socket): void {
    this.detach();
    this.socket = socket;
    for (const [event, handler] of Object.entries(this.handlers)) socket.on(event, handler);
  }

  /** An error that nobody listens to would end the process: one listener stays for the rest of the socket's life. */
  protected detach(): void {
    for (const [event, handler] of Object.entries(this.handlers)) this.socket?.off(event, handler);
    this.socket?.off("error", ignoreError).on("error", ignoreError);
  }

  protected greet(): Promise<LineResult> {
    return this.write(fillNVTpacket(INIT_MODEM_PAYLOAD), false);
  }

  protected send(data: Uint8Array | string, report: (refusal?: WriteResult) => void): void {
    const { socket } = this;
    if (!socket) {
      report({ status: "ERROR", message: this.closedText, payload: new Error("No connection") });
      return;
    }
    socket.write(data, (error?: NodeJS.ErrnoException | null) => {
      if (!error) return report();
      report({ status: "ERROR", message: `${error.code} ${error.name} ${error.message}`, payload: error });
      // A destroyed socket tells nobody else that it takes no data.
      if (this.socket === socket && this.connState === "CONNECTED") void this.close();
    });
  }

  protected firstReply(received: Uint8Array): Uint8Array {
    return received;
  }

  protected override receive(chunk: Buffer): void {
    this.tmQty = 0;
    super.receive(chunk);
  }

  protected onTimeout(): void {
    const isDead = this.tmQty > timeoutLimit();
    this.tmQty = isDead ? 0 : this.tmQty + 1;
    this.end({ status: "ERROR_TIMEOUT", message: "Write data timeout", payload: null });
    if (isDead) this.giveUp();
  }

  protected fail(error: Error): void {
    this.lose({ status: "ERROR", message: "Write data error", payload: error });
  }

  /** The waiting write gets its result first: closing has another one for it. */
  protected lose(result: WriteResult): void {
    if (this.connState !== "CONNECTED" && this.connState !== "CONNECTING")
      log.warn(`Unknow state! ${this.connState}`);
    this.tmQty = 0;
    this.end(result);
    void this.close();
  }
}

function timeoutLimit(): number {
  return naturalNumber(process.env.TCP_TIMEOUTS_BEFORE_CLOSE) ?? DEF_RETRY_QTY_AFTER_TIMEOUT;
}
