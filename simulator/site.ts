import type { Readable, Writable } from "node:stream";
import type { Controller } from "./controller.ts";
import { Converter, type ConverterOptions, isForLoader } from "./converter.ts";
import { type FaultKind, type FaultOptions, Faults } from "./faults.ts";
import type { Firmware } from "./firmware/firmware.ts";
import type { Request } from "./frame.ts";
import { DialLine } from "./lines/dial.ts";
import type { Line } from "./lines/line.ts";
import { ProxyLine } from "./lines/proxy.ts";
import { Announcement, SearchLine } from "./lines/search.ts";
import { type Adapter, SerialLine, type UsbPort } from "./lines/serial.ts";
import { TcpLine } from "./lines/tcp.ts";
import { isBaudRatePacket, RequestStream } from "./requestStream.ts";

/** How long a loader works on a block. */
const BLOCK_MS = 20;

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
  #lines: Line[];
  #isOnline = false;

  constructor({ host = "127.0.0.1", port = 0, ...options }: SiteOptions) {
    this.#converter = new Converter(options);
    this.#tcp = new TcpLine(this.#serve, host, port);
    this.#lines = [this.#tcp];
    const { firmware } = this.#converter;
    firmware.on("stop", () => void this.#cutNetwork());
    firmware.on("start", () => void (this.#isOnline && this.#openNetwork()));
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

  /** The firmware that the converter has. */
  get firmware(): Firmware {
    return this.#converter.firmware;
  }

  /** A file with the next firmware of the converter: 64 kB, or less for a quick update. */
  rom(size?: number): Buffer {
    return this.#converter.rom(size);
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

  /** Finds a controller by its bus address or its serial number. */
  controller(name: number): Controller {
    const found =
      this.controllers.find(({ address }) => address === name) ??
      this.controllers.find(({ serial }) => serial === name);
    if (!found) throw new Error(`There is no controller ${name}`);
    return found;
  }

  /** Spoils the answer to the next request, or to the next few. */
  fault(kind: FaultKind, options: FaultOptions = {}): void {
    this.#faults.add(kind, options);
  }

  /** From now on each answer takes its time, as on a real line: what has begun isn't over before anybody can come between. */
  slowDown(ms: number): void {
    this.fault("late", { ms, times: Number.POSITIVE_INFINITY });
  }

  /** From now on all answers come whole and in time. */
  endFaults(): void {
    this.#faults.end();
  }

  /** Opens a serial line and gives its path. */
  async openSerial(adapter?: Adapter): Promise<string> {
    const { place } = await this.#open(new SerialLine(this.#serve, adapter));
    return place;
  }

  /** Pulls the adapter out of its port for good. It can be plugged in elsewhere. */
  async pullSerial(path: string): Promise<void> {
    const pulled = this.#lines.filter(({ place }) => place === path);
    this.#lines = this.#lines.filter((line) => !pulled.includes(line));
    await Promise.all(pulled.map((line) => line.close()));
  }

  /** What a computer lists of the serial lines. */
  get usbPorts(): UsbPort[] {
    return this.#lines.flatMap((line) => (line instanceof SerialLine && line.port) || []);
  }

  /** Connects to a server that listens for converters, and again whenever the connection has ended. */
  async dial(host: string, port: number): Promise<void> {
    await this.#open(new DialLine(this.#serve, host, port));
  }

  /** Starts a proxy that holds this converter for an authorization key, and gives its port. */
  async openProxy(key: string, port = 0): Promise<number> {
    const serial = this.#converter.serial.toString(16).toUpperCase();
    const line = await this.#open(new ProxyLine(this.#serve, serial, key, port));
    return line.port;
  }

  /** Makes the network search of a server on this machine find the converter. */
  announce(): void {
    this.#open(new Announcement(this.searchAnswer));
  }

  /** Answers the network search of servers on other machines. */
  async answerSearch(): Promise<void> {
    await this.#open(new SearchLine(this.searchAnswer));
  }

  /** Cuts every line. The controllers go on and remember everything. */
  async offline(): Promise<void> {
    this.#isOnline = false;
    this.#faults.dropAnswers();
    await Promise.all(this.#lines.map((line) => line.close()));
  }

  /** Opens every line again, where it was. */
  async online(): Promise<void> {
    if (this.#isOnline) return;
    this.#isOnline = true;
    await Promise.all(this.#lines.map((line) => line.open()));
  }

  stop(): Promise<void> {
    return this.offline();
  }

  async #open<T extends Line>(line: T): Promise<T> {
    this.#lines.push(line);
    await line.open();
    return line;
  }

  /** How the converter introduces itself to a network search. */
  readonly searchAnswer = (): string => {
    const { firmware, model, serialText } = this.#converter;
    const nobody = "0.0.0.0";
    const client = this.#lines.find((line) => line.client)?.client ?? nobody;
    return `${model}-SW:${firmware.version} SN${serialText} A:${this.port} B:${this.port + 1} C:${client} D:${nobody}`;
  };

  readonly #serve = (input: Readable, output: Writable, hangUp: () => void): void => {
    const stream = new RequestStream();
    input.on("data", (chunk: Buffer) => {
      const { serialLoader } = this.#converter;
      if (!serialLoader.isOn) {
        for (const bytes of stream.push(chunk)) this.#receive(bytes, output, hangUp);
        return;
      }
      const answer = serialLoader.receive(chunk);
      if (answer)
        this.#faults.later(BLOCK_MS, () =>
          this.#faults.send(answer, this.#faults.take(false), output, hangUp),
        );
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
    if (!answer) return;
    const send = () => this.#faults.send(answer, fault, output, hangUp);
    if (isForLoader(request)) this.#faults.later(BLOCK_MS, send);
    else send();
  }

  /** A converter that starts anew keeps only the USB adapter, which has its power from the computer. */
  async #cutNetwork(): Promise<void> {
    await Promise.all(this.#networkLines.map((line) => line.close()));
  }

  async #openNetwork(): Promise<void> {
    await Promise.all(this.#networkLines.map((line) => line.open()));
  }

  get #networkLines(): Line[] {
    return this.#lines.filter(({ kind }) => kind !== "serial");
  }
}
