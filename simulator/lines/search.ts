import { createSocket, type Socket } from "node:dgram";
import type { Line } from "./line.ts";

const SEARCH_PORT = 9000;
const QUESTION = "SEEK K480IP";
const ANNOUNCE_MS = 700;

/**
 * Makes the network search find the converter. On the server's own machine the server holds the port of the
 * search, so the answer goes there unasked, again and again.
 */
export class Announcement implements Line {
  readonly kind = "announcement";
  readonly #answer: () => string;
  readonly #port: number;
  #socket?: Socket;
  #timer?: NodeJS.Timeout;

  constructor(answer: () => string, port = SEARCH_PORT) {
    this.#answer = answer;
    this.#port = port;
  }

  get place(): string {
    return `127.0.0.1:${this.#port}`;
  }

  async open(): Promise<void> {
    const socket = createSocket("udp4");
    socket.on("error", () => {});
    this.#socket = socket;
    this.#timer = setInterval(() => socket.send(this.#answer(), this.#port, "127.0.0.1"), ANNOUNCE_MS);
  }

  async close(): Promise<void> {
    clearInterval(this.#timer);
    this.#socket?.close();
    this.#socket = undefined;
  }
}

/** Answers the search of a server on another machine. */
export class SearchLine implements Line {
  readonly kind = "search";
  readonly #answer: () => string;
  readonly #port: number;
  #socket?: Socket;

  constructor(answer: () => string, port = SEARCH_PORT) {
    this.#answer = answer;
    this.#port = port;
  }

  get place(): string {
    return `0.0.0.0:${this.#port}`;
  }

  open(): Promise<void> {
    const socket = createSocket("udp4");
    this.#socket = socket;
    socket.on("message", (question, { address, port }) => {
      if (question.toString() === QUESTION) socket.send(this.#answer(), port, address);
    });
    return new Promise((resolve, reject) => {
      socket.on("error", () => reject(new Error(`UDP port ${this.#port} is in use by another program.`)));
      socket.bind(this.#port, resolve);
    });
  }

  async close(): Promise<void> {
    this.#socket?.close();
    this.#socket = undefined;
  }
}
