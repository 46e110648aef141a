import type { ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readFileSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Line, Serve } from "./line.ts";
import { openTerminal } from "./terminal.ts";

/** What a computer tells of a port, as far as the search for converters goes by it. */
export interface UsbPort {
  readonly path: string;
  readonly vendorId: string;
  readonly productId: string;
  readonly serialNumber?: string;
}

export interface Adapter {
  /** Its serial number. Some adapters have none. */
  readonly adapter?: string;
  /** The port that it is plugged into: a new one unless given. */
  readonly path?: string;
}

/** A serial adapter: a pseudo-terminal. A link keeps its path the same when it is pulled and comes back. */
export class SerialLine implements Line {
  readonly kind = "serial";
  readonly place: string;
  readonly #adapter: string | undefined;
  readonly #serve: Serve;
  #carrier?: ChildProcess;

  constructor(serve: Serve, { adapter, path = newPath() }: Adapter = {}) {
    this.#serve = serve;
    this.#adapter = adapter;
    this.place = path;
  }

  /** A pseudo-terminal has no identity on the USB: this is the one of converters. None while it is pulled. */
  get port(): UsbPort | undefined {
    if (!this.#carrier) return undefined;
    return { path: this.place, vendorId: "0403", productId: "6001", serialNumber: this.#adapter };
  }

  open(): Promise<void> {
    const carrier = openTerminal();
    const leave = () => {
      carrier.kill("SIGKILL");
      rmSync(this.place, { force: true });
    };
    this.#carrier = carrier;
    process.once("exit", leave);
    carrier.once("exit", () => {
      process.off("exit", leave);
      if (this.#carrier === carrier) this.open().catch(() => {});
    });
    carrier.stdin.on("error", () => {});
    return new Promise((resolve, reject) => {
      carrier.once("error", () => reject(new Error("A serial line needs the program script of Linux.")));
      carrier.stdout.once("data", (path: Buffer) => {
        this.#serve(carrier.stdout, carrier.stdin, () => this.#pull(carrier));
        rmSync(this.place, { force: true });
        symlinkSync(path.toString().trim(), this.place);
        resolve();
      });
    });
  }

  close(): Promise<void> {
    const carrier = this.#carrier;
    this.#carrier = undefined;
    return new Promise((resolve) => {
      if (!carrier || carrier.exitCode !== null || carrier.signalCode !== null) return resolve();
      carrier.once("exit", () => resolve());
      this.#pull(carrier);
    });
  }

  /**
   * Falls silent at once and is gone a moment later. A terminal ends in several steps, an adapter in one: a reader in
   * this process that wakes between them takes the end for silence and never hears of it. So it gets time to finish
   * its last read, and then sleeps until the carrier is dead. The next terminal may get the same path, and must not be
   * opened before it is ready.
   */
  #pull(carrier: ChildProcess): void {
    rmSync(this.place, { force: true });
    carrier.stdout?.removeAllListeners("data");
    setTimeout(() => {
      if (!carrier.kill("SIGKILL")) return;
      const deadline = Date.now() + 50;
      while (!isDead(carrier) && Date.now() < deadline);
    }, 20);
  }
}

function newPath(): string {
  return join(tmpdir(), `converter-${randomUUID().slice(0, 8)}`);
}

/** Dead, though its exit is not reported yet. */
function isDead({ pid }: ChildProcess): boolean {
  return readFileSync(`/proc/${pid}/stat`, "utf8").includes(") Z ");
}
