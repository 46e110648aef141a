import type { ScreenConnection } from "../../../src/routes/fotoVerificationController.ts";
import { markBack, markLost, pause } from "../../runtime/connection.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { QueryAjax, type RequestResult } from "../../runtime/requests.ts";
import { filter } from "./filter.ts";
import { DrawEvent, startOver } from "./passages.ts";

const SOCKET = "socket";
const LEAST_PAUSE_MS = 2000;
const CONNECTING_MS = 10_000;
const SIGN_OF_LIFE_MS = 10_000;
/** For how long the page may be without a socket and not say so. */
const A_MOMENT_MS = 3000;

/** What there is to tell of a lost connection: the code of a message. */
type Loss = [type: "success" | "error", code: string | number];

/** The connection over which the server tells who passes. Whatever happens to it, it's opened again. */
export class WSCLientClass {
  #socket?: WebSocket;
  #silence = 0;
  #isTold = false;
  /** Looks for a new socket. Until that is open the one before may still tell of somebody. */
  #renew?: () => void;

  /** Ends only when the role of the user may not see who passes. */
  async start(): Promise<void> {
    // A browser may take a dead socket for an open one for hours.
    document.addEventListener("connection-back", () => this.#renew?.());
    for (;;) {
      this.#expectSocket();
      const { ok, reply } = await this.getConnectionProps();
      if (reply?.code === 403) {
        markLost(SOCKET);
        ShowMessage("error", reply.messageCode, "error", { isUrgent: true });
        return;
      }
      const { port = null, reconnectTimeMs = 0 } = reply?.data ?? {};
      const refusal: Loss = ["error", (!ok && reply?.messageCode) || "Invalid connsection props"];
      const loss = port ? await this.#listen(port) : refusal;
      if (!loss) continue;
      this.#tell(loss);
      await pause(Math.max(Number(reconnectTimeMs) || 0, LEAST_PAUSE_MS));
    }
  }

  getConnectionProps(): Promise<RequestResult<ScreenConnection>> {
    return QueryAjax({ url: "fotoverification/connection", method: "GET", isPoll: true });
  }

  sendStart(): void {
    this.#send("start");
  }

  sendUpdateFilter(): void {
    this.#send("upd_filter");
  }

  messageHandler(text: string): void {
    try {
      DrawEvent(JSON.parse(text));
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
    }
  }

  #send(cmd: string): void {
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify({ cmd, data: filter }));
  }

  /** A screen that nobody comes to looks like a quiet door. */
  #expectSocket(): void {
    const since = Date.now();
    this.#silence ||= window.setTimeout(() => markLost(SOCKET, since), A_MOMENT_MS);
  }

  #noteSocket(): void {
    clearTimeout(this.#silence);
    this.#silence = 0;
    this.#isTold = false;
    markBack(SOCKET);
  }

  /** Shows who passes until the socket is lost, or a new one is wanted. */
  async #listen(port: number): Promise<Loss | undefined> {
    const scheme = location.protocol === "https:" ? "wss" : "ws";
    const socket = new WebSocket(`${scheme}://${location.hostname}:${port}/fotoverification`);
    const connecting = setTimeout(() => socket.close(), CONNECTING_MS);
    let asking = 0;
    const loss = await new Promise<Loss | undefined>((resolve) => {
      this.#renew = () => resolve(undefined);
      socket.onopen = () => {
        clearTimeout(connecting);
        this.#socket?.close();
        this.#socket = socket;
        this.sendStart();
        asking = this.#expectAnswers(socket, () => resolve(undefined));
      };
      socket.onclose = ({ wasClean }) =>
        resolve(wasClean ? ["success", "Connection closed"] : ["error", "Disconnection"]);
    });
    clearTimeout(connecting);
    clearInterval(asking);
    if (this.#socket !== socket) {
      socket.onopen = null;
      socket.close();
    }
    return loss;
  }

  /** The server answers each command. When it doesn't, something on the way drops what the socket sends, and tells nobody. */
  #expectAnswers(socket: WebSocket, onSilence: () => void): number {
    let heardAt = Date.now();
    let isAsked = true;
    let isStarted = false;
    socket.onmessage = ({ data }) => {
      heardAt = Date.now();
      isAsked = false;
      if (!isStarted) {
        isStarted = true;
        this.#noteSocket();
        // Whoever passed before the server has begun to tell is in the list.
        startOver();
      }
      this.messageHandler(data);
    };
    return window.setInterval(() => {
      if (isAsked) {
        markLost(SOCKET, heardAt);
        return onSilence();
      }
      isAsked = true;
      this.sendUpdateFilter();
    }, SIGN_OF_LIFE_MS);
  }

  /** A loss is told once, not with every attempt to mend it. */
  #tell([type, code]: Loss): void {
    markLost(SOCKET);
    if (!this.#isTold) ShowMessage(type, code, type === "success" ? "ok" : "error");
    this.#isTold = true;
  }
}
