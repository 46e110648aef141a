import { EventEmitter } from "node:events";
import type { ResultStatus } from "../../core/genericTypes.ts";
import {
  type ConverterState,
  ConverterStatus,
  getConverterState,
  type LineType,
} from "../../core/vantelTypes.ts";
import { positiveInteger } from "../numbers.ts";

/** How a converter is reached. */
export interface LineProps {
  type: LineType;
  /** A host, or the path of a serial port. */
  address?: string;
  /** A TCP port, or a baud rate. */
  port?: number;
  speed?: number;
  /** Our own address on a network line. */
  client?: string;
  /** Opens a proxy line. It is a secret. */
  authKey?: string;
}

export interface LineResult {
  status: ResultStatus;
  message: string;
}

export type WriteResult =
  | { status: "OK"; message: string; payload: Uint8Array | null }
  | { status: Exclude<ResultStatus, "OK">; message: string; payload?: unknown };

/** Gets the bytes received since the request was sent, and gives the reply once it is there. */
type FindReply = (received: Uint8Array) => Uint8Array | undefined;

/** What may come in between two writes. A host that dials in, or noise on a wire, must not fill the memory. */
const MAX_RECEIVED = 1024 * 1024;

/** A write that hasn't got its result yet. */
export interface Exchange {
  readonly withResp: boolean;
  readonly timeout: number;
  readonly findReply: FindReply | undefined;
  readonly resolve: (result: WriteResult) => void;
}

/**
 * A converter's line, whatever it runs over. It carries one exchange at a time: each caller awaits its result
 * before the next write. No operation throws.
 */
export abstract class VantelClient {
  props: LineProps;
  connState: ConverterStatus = ConverterStatus.DISCONNECTED;
  /** Whether the opening sequence has run since the line was opened. */
  isStarted = false;
  /** All that has come in since the last write began. */
  reciveBuffer: Buffer | null = null;
  /** The last failure of the transport, until the line opens again. */
  error: unknown = null;
  /** Whether a serial port couldn't be opened or was lost. */
  transportFailed = false;
  /** When something came in last, by `performance.now()`. */
  heardAt = 0;
  /** How many replies in a row didn't come in time. Network lines count them. */
  tmQty = 0;
  /** Tells of every "close". */
  readonly emitter = new EventEmitter();

  private state: ConverterState | undefined;
  private exchange: Exchange | undefined;
  /** Runs while a write waits for something, and belongs to that write alone. */
  private timer: NodeJS.Timeout | undefined;

  constructor(line: LineProps) {
    this.props = { ...line };
  }

  abstract connect(timeout?: number): Promise<LineResult>;
  abstract close(): Promise<LineResult>;

  /** Opens the line for frames. A proxy line needs the converter's serial number and the key. */
  async start(_serial?: string, _authKey?: string): Promise<LineResult> {
    const connected = await this.connect();
    if (connected.status !== "OK") return connected;
    const greeted = await this.greet();
    this.isStarted = true;
    return greeted;
  }

  /** Sends data. The reply is what `findReply` takes for it; without it, each kind of line has a rule of its own. */
  write(
    data: Uint8Array | string,
    withResp = true,
    timeout?: number,
    findReply?: FindReply,
  ): Promise<WriteResult> {
    this.end({ status: "ERROR_BUSY", message: "Another write took over the line" });
    this.reciveBuffer = null;
    return new Promise((resolve) => {
      const exchange = {
        withResp,
        timeout: positiveInteger(timeout) ?? this.defaultTimeout,
        findReply,
        resolve,
      };
      this.exchange = exchange;
      this.send(data, (refusal) => {
        if (this.exchange !== exchange) return;
        if (refusal) this.end(refusal);
        else if (withResp) this.startTimer(exchange.timeout, () => this.onTimeout(exchange));
        else this.end({ status: "OK", message: "Write successfully", payload: null });
      });
    });
  }

  /** Whether a request is under way. */
  get isBusy(): boolean {
    return this.exchange !== undefined;
  }

  setConnState(state: ConverterStatus): void {
    this.connState = state;
  }

  getState(): ConverterState | undefined {
    return this.state;
  }

  setState(text: string): LineResult {
    const state = getConverterState(text);
    if (!state) return { status: "ERROR", message: "Wrong state value." };
    this.state = state;
    return { status: "OK", message: "Set state successfully" };
  }

  protected abstract readonly defaultTimeout: number;

  /** The first exchange on an open line. */
  protected abstract greet(): Promise<LineResult>;

  /** Hands data to the transport, and reports that they are sent or why not. */
  protected abstract send(data: Uint8Array | string, report: (refusal?: WriteResult) => void): void;

  /** What counts as a reply when the caller leaves it to the line. */
  protected abstract firstReply(received: Uint8Array): Uint8Array | undefined;

  protected abstract onTimeout(exchange: Exchange): void;

  /** Closes the line for a failure of its transport. */
  protected abstract fail(error: Error): void | Promise<void>;

  protected receive(chunk: Buffer): void {
    this.heardAt = performance.now();
    const received = Buffer.concat([this.reciveBuffer ?? Buffer.alloc(0), chunk]);
    if (received.length > MAX_RECEIVED) {
      void this.fail(new Error("Too much data between two requests"));
      return;
    }
    this.reciveBuffer = received;
    if (!this.exchange?.withResp) return;
    const { findReply = this.firstReply } = this.exchange;
    const reply = findReply(received);
    if (reply) this.endWithReply(reply);
  }

  protected startTimer(ms: number, onTimeout: () => void): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(onTimeout, ms);
  }

  /** Lets the time run from now on. */
  protected restartTimer(): void {
    this.timer?.refresh();
  }

  protected endWithReply(payload: Uint8Array | null): void {
    this.end({ status: "OK", message: "Get data from server", payload });
  }

  /** Gives the waiting write its result. Whatever else happens to that write afterwards changes nothing. */
  protected end(result: WriteResult): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.exchange?.resolve(result);
    this.exchange = undefined;
  }

  protected onConnected(): void {
    this.connState = ConverterStatus.CONNECTED;
    this.error = null;
  }

  /** Ends the waiting write of a line that closes. */
  protected endByHost(reason: unknown = null): void {
    this.end({ status: "ERROR_WRITE_FAULT", message: "Connection set close by host.", payload: reason });
  }

  /** Every line that has closed comes by here, whoever closed it. */
  protected onClose(state: ConverterStatus): void {
    this.endByHost();
    this.connState = state;
    this.isStarted = false;
    this.emitter.emit("close", true);
  }
}
