import type { Readable, Writable } from "node:stream";
import type { Controller } from "./controller.ts";
import { Converter, type ConverterOptions } from "./converter.ts";
import { type FaultKind, Faults } from "./faults.ts";
import type { Request } from "./frame.ts";
import type { Line } from "./lines/line.ts";
import { TcpLine } from "./lines/tcp.ts";
import { isBaudRatePacket, RequestStream } from "./requestStream.ts";

/** Enough for any test; a simulator that runs for weeks must not fill the memory. */
const MOST_REQUESTS = 100_000;

export interface SiteOptions extends ConverterOptions {
  readonly host?: string;
  /** 0, unless given, takes any free port. */
  readonly port?: number;
}

/** A converter with its controllers, and the lines that lead to it. */
export class Site {
  /** All that came in, baud-rate packets included. */
  readonly requests: Request[] = [];
  readonly #converter: Converter;
  readonly #faults = new Faults();
  readonly #tcp: TcpLine;
  readonly #lines: Line[];

  constructor({ host = "127.0.0.1", port = 0, ...options }: SiteOptions) {
    this.#converter = new Converter(options);
    this.#tcp = new TcpLine(this.#serve, host, port);
    this.#lines = [this.#tcp];
  }

  get port(): number {
    return this.#tcp.port;
  }

  get mode(): number {
    return this.#converter.mode;
  }

  set mode(mode: number) {
    this.#converter.mode = mode;
  }

  get controllers(): readonly Controller[] {
    return this.#converter.controllers;
  }

  /** What a real device would not take. */
  get complaints(): string[] {
    return this.#converter.complaints;
  }

  get lines(): readonly Line[] {
    return this.#lines;
  }

  /** By bus address or serial number. */
  controller(name: number): Controller {
    const found =
      this.controllers.find(({ address }) => address === name) ??
      this.controllers.find(({ serial }) => serial === name);
    if (!found) throw new Error(`There is no controller ${name}`);
    return found;
  }

  /** Spoils the answer to the next request, or to the next few. */
  fault(kind: FaultKind, { times = 1, ms }: { times?: number; ms?: number } = {}): void {
    this.#faults.add(kind, times, ms);
  }

  /** Cuts every line. The controllers go on and remember everything. */
  offline(): void {
    this.#faults.dropAnswers();
    for (const line of this.#lines) line.close();
  }

  /** Opens every line again, where it was. */
  async online(): Promise<void> {
    await Promise.all(this.#lines.map((line) => line.open()));
  }

  async stop(): Promise<void> {
    this.offline();
  }

  readonly #serve = (input: Readable, output: Writable, hangUp: () => void): void => {
    const stream = new RequestStream();
    input.on("data", (chunk: Buffer) => {
      for (const bytes of stream.push(chunk)) this.#receive(bytes, output, hangUp);
    });
  };

  #receive(bytes: Buffer, output: Writable, hangUp: () => void): void {
    if (this.requests.length === MOST_REQUESTS) this.requests.splice(0, MOST_REQUESTS / 2);
    if (isBaudRatePacket(bytes)) {
      this.requests.push({ bytes, command: bytes.readUInt8(0) });
      return;
    }
    const request = this.#converter.read(bytes);
    this.requests.push(request);
    const fault = this.#faults.take(this.#converter.isOrder(request));
    const answer = this.#converter.answer(request, fault?.kind === "refused");
    if (answer) this.#faults.send(answer, fault, output, hangUp);
  }
}
