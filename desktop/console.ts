import { CONSOLE_HISTORY, CONSOLE_LINES, type ConsoleLine } from "./bridges/messages.ts";
import { shellFile, shellPage } from "./files.ts";
import type { Runtime, ShellWindow } from "./runtime.ts";

const MAX_LINES = 2000;
const FLUSH_INTERVAL_MS = 100;
const ESCAPE = "\u001b";
const ANSI_REGEXP = new RegExp(`${ESCAPE}\\[[\\d;?]*[A-Za-z]`, "g");

/** Keeps the last lines that the process printed, and shows them in a window of their own. */
export class Console {
  private readonly lines: ConsoleLine[] = [];
  /** What the window hasn't got yet. */
  private pending: ConsoleLine[] = [];
  private consoleWindow?: ShellWindow;
  /** The window has fetched the history and takes new lines. */
  private consoleReady = false;
  private flushTimer?: NodeJS.Timeout;
  private onCloseCallback?: () => void;
  private installed = false;

  constructor(private readonly runtime: Runtime) {}

  install(): void {
    if (this.installed) return;
    this.installed = true;
    this.wrapStream(process.stdout, false);
    this.wrapStream(process.stderr, true);
    this.runtime.onRequest(CONSOLE_HISTORY, (sender) => (isLocal(sender) ? this.history() : []));
  }

  open(title: string, icon: string): void {
    if (this.consoleWindow) {
      this.consoleWindow.show();
      this.consoleWindow.focus();
      return;
    }
    const bridge = shellFile("consoleBridge.cjs");
    const window = this.runtime.openWindow({ title, icon, width: 1000, height: 600, bridge });
    this.consoleWindow = window;
    window.onClosed(() => {
      this.consoleWindow = undefined;
      this.consoleReady = false;
      this.onCloseCallback?.();
    });
    window.load(shellPage("console.html"));
  }

  close(): void {
    this.consoleWindow?.close();
  }

  isOpen(): boolean {
    return this.consoleWindow !== undefined;
  }

  setOnClose(callback: () => void): void {
    this.onCloseCallback = callback;
  }

  private wrapStream(stream: NodeJS.WriteStream, err: boolean): void {
    // A terminal that was closed must not take the server with it.
    stream.on("error", () => {});
    const write = stream.write;
    let partial = "";
    const collect = (text: string) => {
      const pieces = (partial + text.replace(ANSI_REGEXP, "")).split(/\r?\n/);
      partial = pieces.pop() ?? "";
      this.add(pieces.map((line) => ({ err, text: line })));
    };
    stream.write = (...args: unknown[]): boolean => {
      const [chunk, encoding] = args;
      try {
        collect(typeof chunk === "string" ? chunk : decode(chunk as Uint8Array, encoding));
      } catch {
        // What the window misses is printed all the same.
      }
      return Reflect.apply(write, stream, args);
    };
  }

  private add(lines: ConsoleLine[]): void {
    for (const list of [this.lines, this.pending]) {
      list.push(...lines);
      list.splice(0, list.length - MAX_LINES);
    }
    if (!this.consoleReady) this.pending = [];
    else if (this.pending.length > 0) this.flushTimer ??= setTimeout(() => this.flush(), FLUSH_INTERVAL_MS);
  }

  private flush(): void {
    this.flushTimer = undefined;
    if (this.consoleReady && this.pending.length > 0) this.consoleWindow?.send(CONSOLE_LINES, this.pending);
    this.pending = [];
  }

  /** Hands out all in one step, so that no line is lost between the history and the first batch, and none comes twice. */
  private history(): ConsoleLine[] {
    this.pending = [];
    this.consoleReady = true;
    return [...this.lines];
  }
}

function decode(bytes: Uint8Array, encoding: unknown): string {
  return Buffer.from(bytes).toString(typeof encoding === "string" ? (encoding as BufferEncoding) : "utf8");
}

/** The server's pages, and those of others, have no business with what the process prints. */
function isLocal(address: string): boolean {
  return address.startsWith("file:");
}
