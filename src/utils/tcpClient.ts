import { createConnection } from "node:net";
import type { ConverterStatus } from "../core/vantelTypes.ts";
import { SocketLine } from "./line/socketLine.ts";
import type { LineResult } from "./line/vantelClient.ts";
import { positiveInteger } from "./numbers.ts";
import { describe } from "./transportError.ts";

const DEF_CONNECTION_TIME_OUT = 5000;
const DEF_TCP_CLIENT_WRITE_TIME_OUT = positiveInteger(process.env.TCP_CLIENT_WRITE_TIME_OUT) ?? 2500;

/** The line to a converter whose port we connect to. It never reconnects by itself. */
export class TcpClient extends SocketLine {
  protected readonly defaultTimeout = DEF_TCP_CLIENT_WRITE_TIME_OUT;
  protected readonly closedText = "Attempt to write after closing a socket";

  /** Gives the last `connect` its result; the first one counts. */
  private endOpening: (result: LineResult) => void = () => {};

  async connect(
    timeout = DEF_CONNECTION_TIME_OUT,
  ): Promise<LineResult & { readonly connState?: ConverterStatus }> {
    const { connState } = this;
    const { address, port } = this.props;
    if (connState === "CONNECTED")
      return { status: "ERROR", message: "Client already  connect to server", connState };
    if (connState !== "DISCONNECTED")
      return { status: "ERROR", message: "Error to connect, client is busy", connState };
    if (!address || !port) return { status: "ERROR", message: "Wrong incoming parameters" };

    this.connState = "CONNECTING";
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        this.endOpening({
          status: "ERROR",
          message: "Time out connection. Connection close. Reconnect - false",
        });
        void this.close();
      }, timeout);
      this.endOpening = (result) => {
        clearTimeout(timer);
        resolve(result);
      };
      this.dial(address, port);
    });
  }

  async close(): Promise<LineResult> {
    if (this.connState === "DISCONNECTED") return { status: "OK", message: "Connection already close." };
    this.detach();
    this.socket?.destroy();
    this.socket = undefined;
    this.endOpening({ status: "ERROR", message: "Connection closed while opening" });
    this.onClose("DISCONNECTED");
    return { status: "OK", message: "Connection close." };
  }

  private dial(host: string, port: number): void {
    try {
      const socket = createConnection({
        host,
        port,
        keepAlive: true,
        keepAliveInitialDelay: 2000,
        noDelay: true,
      });
      this.attach(socket);
      socket.once("connect", () => {
        this.onConnected();
        this.endOpening({ status: "OK", message: "Connection esteblished" });
      });
    } catch (error) {
      this.fail(error as Error);
    }
  }

  protected override fail(error: Error): void {
    this.endOpening({ status: "ERROR", message: `Get error. Connection close. ${describe(error)}` });
    super.fail(error);
  }

  protected giveUp(): void {
    void this.close();
  }
}
