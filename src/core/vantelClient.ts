import type { Socket } from "node:net";
import type { LineProps, VantelClient } from "../utils/line/vantelClient.ts";
import { withTrace } from "../utils/protocolTrace.ts";
import { ProxyClient } from "../utils/proxyClient.ts";
import { SerialClient } from "../utils/serialClient.ts";
import { TcpClient } from "../utils/tcpClient.ts";
import { TcpServerClient } from "../utils/tcpServerClient.ts";
import { ModuleLog } from "./moduleLog.ts";
import { LineType } from "./vantelTypes.ts";

export type {
  LineProps,
  VantelClient,
  WriteResult,
} from "../utils/line/vantelClient.ts";

const log = new ModuleLog("VANTEL_CLIENT");

const clients = {
  [LineType.TCP]: withTrace(TcpClient),
  [LineType.SERVER]: withTrace(TcpServerClient),
  [LineType.SERIAL]: withTrace(SerialClient),
  [LineType.PROXY]: withTrace(ProxyClient),
};

/** Makes the client for a line. A socket is that of a converter that dialled in. */
export function build(line: LineProps, socket?: Socket): VantelClient | undefined {
  try {
    const { type } = line;
    if (type === LineType.UDP) return undefined;
    if (type === LineType.SERIAL) line.speed = line.port;
    if (type in clients) return new clients[type](line, socket);
    log.console("BUILD", "VANTEL_CLIENT_WARN", ` ${type}`);
  } catch (error) {
    log.fault("BUILD", error);
  }
  return undefined;
}
