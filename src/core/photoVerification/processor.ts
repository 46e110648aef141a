import type { WebSocket } from "ws";
import { everything, type Filter, isSeen, readFilter } from "./filter.ts";
import { log } from "./log.ts";

const MESSAGE_CMD = { START: "start", STOP: "stop", UPD_FILTER: "upd_filter" };

const SIGN_OF_LIFE_MS = 30_000;

/** Messages in a second. Nobody changes a filter so often. */
const MOST_MESSAGES = 10;

/** One open screen: what it asks to see. */
export class FVProcessorClass {
  private filter: Filter = everything;
  private isStarted = false;
  private isAlive = true;
  /** When the latest messages have come. */
  private readonly received: number[] = [];

  constructor(
    private readonly socket: WebSocket,
    private readonly id: string,
    onClose: () => void,
  ) {
    const asking = setInterval(() => this.askForLife(), SIGN_OF_LIFE_MS);
    socket.on("message", (message) => {
      if (this.isTooBusy()) socket.terminate();
      else this.messageHandler(String(message));
    });
    socket.on("pong", () => {
      this.isAlive = true;
    });
    socket.on("close", () => {
      clearInterval(asking);
      onClose();
    });
    // The end of the connection follows.
    socket.on("error", (error) =>
      log.console("SOCKET", "FOTOVERIFICATION_RECIVE_ERROR", ` ID: [${this.id}] ERROR: [${error}]`),
    );
  }

  sees(passage: Parameters<typeof isSeen>[1]): boolean {
    return this.isStarted && isSeen(this.filter, passage);
  }

  send(snapshot: string): void {
    if (this.isStarted) this.socket.send(snapshot);
  }

  destroy(): void {
    this.isStarted = false;
    this.socket.close();
  }

  /**
   * A computer that sleeps or has lost its network closes nothing. What it doesn't take any more would wait for it here all
   * night.
   */
  private askForLife(): void {
    if (this.isAlive) this.socket.ping();
    else this.socket.terminate();
    this.isAlive = false;
  }

  /** Reading a filter holds up the doors for a moment. */
  private isTooBusy(): boolean {
    const now = performance.now();
    this.received.push(now);
    const former = this.received.length > MOST_MESSAGES ? this.received.shift() : undefined;
    return former !== undefined && now - former < 1000;
  }

  private messageHandler(text: string): void {
    try {
      const message: unknown = JSON.parse(text);
      if (typeof message !== "object") throw new Error("The message is no record");
      const { cmd, data } = message as { cmd?: unknown; data?: unknown };
      if (cmd === MESSAGE_CMD.START) {
        this.startCmdHandler(data);
        this.answer();
      } else if (cmd === MESSAGE_CMD.STOP) this.destroy();
      else if (cmd === MESSAGE_CMD.UPD_FILTER) {
        this.updateFilterCmdHandler(data);
        this.answer();
      } else log.console("MESSAGE", "FOTOVERIFICATION_ERROR_CMD", ` UNKNOWN CMD: [${cmd}] `);
    } catch (error) {
      log.fault("MESSAGE", error);
      this.destroy();
    }
  }

  /** No snapshot, only a sign that the line carries some. */
  private answer(): void {
    this.socket.send("");
  }

  private startCmdHandler(filter: unknown): void {
    if (this.isStarted) log.fault("START", "Listener already started");
    else if (filter) this.updateFilterCmdHandler(filter);
    this.isStarted = true;
  }

  private updateFilterCmdHandler(sent: unknown): void {
    try {
      const filter = readFilter(sent as object);
      // The screen sends an empty list of departments, or one with an empty text, when none is chosen.
      const isChosen = [...(filter.departments ?? [])].some((id) => !Number.isNaN(id));
      this.filter = isChosen ? filter : { ...filter, departments: null };
    } catch (error) {
      log.fault("FILTER", error);
    }
  }
}
