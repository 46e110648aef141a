import { SerialPort } from "serialport";
import { CMD_TYPE, VantelOutgoingPacket } from "../core/vantelProtocol.ts";
import { keepAwake } from "./keepAwake.ts";
import { type Exchange, type LineResult, VantelClient, type WriteResult } from "./line/vantelClient.ts";
import { Log, Loglevel } from "./logger.ts";
import { positiveInteger } from "./numbers.ts";
import { type BasicResponse, BasicResponseFromError, failure, ok } from "./response.ts";
import * as transportError from "./transportError.ts";

const DEF_CONNECTION_TIME_OUT = 5000;
const DEF_CLOSE_WAIT_MS = 5000;
const DEF_WRITE_WAIT_MS = 5000;
const DEF_REPLY_WAIT_MS = 10_000;
const DEF_ERROR_LOG_INTERVAL_MS = 30_000;
const DEF_RTU_TIMER_MS = positiveInteger(process.env.DEF_RTU_TIMER_MS) ?? 250;
const DEF_SERIAL_WARMUP_MS = 100;

const logger = new Log("SERIAL_CLIENT", Loglevel.ERROR);

/**
 * The line to a converter on a serial port, in practice a USB adapter that comes and goes at any time. A port
 * that this process still holds refuses to be opened again, so that every way out ends with the port closed.
 */
export class SerialClient extends VantelClient {
  protected readonly defaultTimeout = DEF_RTU_TIMER_MS;

  /** The last port, also after it has closed, until the next one takes its place. */
  private port: SerialPort | undefined;
  private opening: Promise<Error | null> | undefined;
  private closing: Promise<Error | null> | undefined;
  /** How often somebody has asked for a close. That ends every opening that began before. */
  private closes = 0;
  /** Until then each piece of a reply prolongs the wait for the next. A noisy line would never fall silent. */
  private patienceEnd = 0;
  private lastErrorLog = { text: "", time: 0 };

  private readonly handlers = {
    data: (chunk: Buffer) => this.receive(chunk),
    error: (error: Error) => this.end({ status: "ERROR", message: "Write data error", payload: error }),
    close: (reason: Error | null) => {
      this.endByHost(reason);
      void this.close();
    },
  };

  async connect(timeout = DEF_CONNECTION_TIME_OUT): Promise<BasicResponse> {
    const { closes } = this;
    await this.closing;
    if (this.closes !== closes) return closedWhileOpening();
    const { connState } = this;
    const { address, speed } = this.props;
    if (connState === "CONNECTED")
      return failure("ERROR_ALREADY_ASSIGNED", "Client already connect", connState);
    if (connState === "CONNECTING" || this.opening)
      return failure("ERROR_BUSY", "Error to connect, client is busy", connState);
    if (!address || !speed) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming parameters");
    if (this.port?.isOpen) {
      this.onConnected();
      return ok("Connection already esteblished");
    }

    try {
      this.port = keepAwake(new SerialPort({ path: address, baudRate: speed, autoOpen: false }));
    } catch (error) {
      return new BasicResponseFromError(error);
    }
    this.connState = "CONNECTING";
    const outcome = this.open(this.port);
    if (await settlesWithin(outcome, timeout)) return outcome;
    logger.error("[Connect] Time out connection. Close connection.");
    void this.close();
    return failure("ERROR_TIMEOUT", "Time out connection. Connection close. Reconnect - false");
  }

  async close(): Promise<LineResult> {
    this.closes++;
    if (this.opening) await settlesWithin(this.opening, DEF_CLOSE_WAIT_MS);
    const { port } = this;
    if (!port) {
      this.connState = "DISCONNECTED";
      return { status: "OK", message: "Connection already close." };
    }
    const wasOpen = port.isOpen;
    const error = await this.release(port);
    if (!wasOpen) return { status: "ERROR", message: "Connection already close." };
    return { status: error ? "ERROR" : "OK", message: "Connection close." };
  }

  /** The converter may refuse the first frame because of stray bytes in its receiver: this one is for them. */
  protected async greet(): Promise<LineResult> {
    const request = new VantelOutgoingPacket(CMD_TYPE.GET_SMALL_INFO);
    await this.write(request.getGenericFormat(), true, DEF_SERIAL_WARMUP_MS);
    return { status: "OK", message: "Start done successfuly" };
  }

  protected send(data: Uint8Array | string, report: (refusal?: WriteResult) => void): void {
    const { port } = this;
    if (!port?.isOpen || !port.writable) {
      const obstacle = port?.isOpen ? "writable" : "open";
      const message = `Write error: port is not ${obstacle}`;
      const refusal: WriteResult = { status: "ERROR_INVALID_ACCESS", message, payload: null };
      report(refusal);
      void this.fail(refusal);
      return;
    }
    const refuse = (error: Error) => report({ status: "ERROR", message: "Write data error", payload: error });
    this.startTimer(DEF_WRITE_WAIT_MS, () => {
      const error = new Error("The port doesn't take the data");
      refuse(error);
      void this.fail(error);
    });
    this.patienceEnd = performance.now() + DEF_REPLY_WAIT_MS;
    port.write(data, (error) => (error ? refuse(error) : report()));
  }

  /** A reply ends with silence, since it comes in pieces of any size. */
  protected firstReply(): undefined {}

  protected override receive(chunk: Buffer): void {
    super.receive(chunk);
    if (performance.now() < this.patienceEnd) this.restartTimer();
  }

  protected onTimeout({ findReply }: Exchange): void {
    this.endWithReply(findReply ? null : this.reciveBuffer);
  }

  protected override onConnected(): void {
    super.onConnected();
    this.transportFailed = false;
    this.lastErrorLog = { text: "", time: 0 };
  }

  private async open(port: SerialPort): Promise<BasicResponse> {
    const { closes } = this;
    this.opening = new Promise((resolve) => port.open(resolve));
    const error = await this.opening;
    this.opening = undefined;
    if (error) {
      await this.fail(error);
      return failure("ERROR", error.message, error);
    }
    if (this.closes !== closes) {
      await this.release(port);
      return closedWhileOpening();
    }
    for (const [event, handler] of Object.entries(this.handlers)) port.on(event, handler);
    this.onConnected();
    return ok("Connection esteblished");
  }

  /** Releases the port after a failure at once, and not when the owner gets round to it. */
  protected async fail(error: unknown): Promise<void> {
    this.connState = "FORBIDDEN";
    this.error = error;
    this.transportFailed = true;
    this.logFailure(error);
    await this.close();
  }

  /** A flapping adapter fails every few seconds with the same text. */
  protected logFailure(error: unknown): void {
    const endpoint = this.props.address ?? "SERIAL";
    const text = transportError.formatLogMessage(endpoint, error);
    const time = performance.now();
    if (text === this.lastErrorLog.text && time - this.lastErrorLog.time < DEF_ERROR_LOG_INTERVAL_MS) return;
    this.lastErrorLog = { text, time };
    transportError.log(endpoint, error);
  }

  /** Whoever else closes the port meanwhile waits for the same end. */
  private release(port: SerialPort): Promise<Error | null> {
    this.closing ??= this.shut(port).finally(() => {
      this.closing = undefined;
    });
    return this.closing;
  }

  private async shut(port: SerialPort): Promise<Error | null> {
    this.endByHost();
    for (const [event, handler] of Object.entries(this.handlers)) port.off(event, handler);
    // An error that nobody listens to would end the process.
    port.on("error", () => {});
    const error = port.isOpen ? await new Promise<Error | null>((resolve) => port.close(resolve)) : null;
    port.destroy();
    this.reciveBuffer = null;
    this.onClose("DISCONNECTED");
    return error;
  }
}

function closedWhileOpening(): BasicResponse {
  return failure("ERROR", "Connection closed while opening");
}

async function settlesWithin(promise: Promise<unknown>, ms: number): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<boolean>((resolve) => {
    timer = setTimeout(resolve, ms, false);
  });
  const inTime = await Promise.race([promise.then(() => true), late]);
  clearTimeout(timer);
  return inTime;
}
