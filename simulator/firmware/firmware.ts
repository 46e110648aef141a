import { EventEmitter } from "node:events";
import { nameOf } from "./rom.ts";

const PATIENCE_MS = 10_000;
const START_MS = 2000;

/**
 * The firmware of a device. It runs, or a loader takes a new one, or the device starts anew and says nothing. Tells of
 * each "stop" and "start".
 */
export class Firmware extends EventEmitter {
  state: "running" | "loading" | "starting" = "running";
  version: string;
  /** What the loader has taken since it began, to be compared with the file. */
  received: Buffer = Buffer.alloc(0);
  readonly #device: string;
  readonly #complain: (what: string) => void;
  #timer?: NodeJS.Timeout;

  constructor(device: string, version: string, complain: (what: string) => void) {
    super();
    this.#device = device;
    this.version = version;
    this.#complain = complain;
  }

  load(): void {
    this.state = "loading";
    this.received = Buffer.alloc(0);
    this.#waitForBlock();
  }

  take(block: Buffer): void {
    this.received = Buffer.concat([this.received, block]);
    this.#waitForBlock();
  }

  /** All is there. */
  finish(): void {
    const [device, version] = nameOf(this.received);
    if (device === this.#device && version) this.version = version;
    else this.#complain(`firmware for ${device} in a device of the type ${this.#device}`);
    this.restart();
  }

  restart(): void {
    this.state = "starting";
    this.emit("stop");
    this.#after(START_MS, () => {
      this.state = "running";
      this.emit("start");
    });
  }

  #waitForBlock(): void {
    this.#after(PATIENCE_MS, () => this.restart());
  }

  #after(ms: number, action: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(action, ms).unref();
  }
}
