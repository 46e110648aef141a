import type { EventEmitter } from "node:events";

/** Migrations of a large database can take long. */
const SERVER_START_TIMEOUT_MS = 300_000;

interface ListeningNotice {
  protocol: string;
  port: string;
}

interface Listeners {
  listening(address: string): void;
  /** It doesn't listen yet, and perhaps never will. */
  late(): void;
}

/** The server, which runs in this process. */
export class HostedServer {
  /** Its own address, once it listens. */
  url?: string;
  private stop?: () => Promise<void>;

  /** Answers false, and starts nothing, when another server uses the data directory. */
  async start({ listening, late }: Listeners): Promise<boolean> {
    const notices: EventEmitter = process;
    notices.on("vemo:listening", ({ protocol, port }: ListeningNotice) => {
      this.url ??= `${protocol === "https" ? "https" : "http"}://localhost:${port}`;
      listening(this.url);
    });
    const { lockDataDirectory } = await import("../src/bin/dataLock.ts");
    if (!(await lockDataDirectory())) return false;
    const limit = setTimeout(() => this.url || late(), SERVER_START_TIMEOUT_MS).unref();
    try {
      const { stop } = await import("../src/bin/www.ts");
      this.stop = stop;
    } catch (error) {
      console.error(error);
      clearTimeout(limit);
      late();
    }
    return true;
  }

  /** An address of the same scheme, host and port. Nothing is the server's own before it listens. */
  isOwnPage(address: string): boolean {
    if (!this.url || !URL.canParse(address)) return false;
    const [own, other] = [new URL(this.url), new URL(address)];
    return other.protocol === own.protocol && other.host === own.host;
  }

  /** Writes out what the process would take with it. */
  async finish(): Promise<void> {
    await this.stop?.();
  }
}
