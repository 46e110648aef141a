import { createServer, type Server, type Socket } from "node:net";
import { isOk } from "../../utils/response.ts";
import { Turns } from "../../utils/turns.ts";
import type { ControllerServices } from "../controllerClass.ts";
import { ConvertorClass } from "../converterClass.ts";
import { setting } from "../settings.ts";
import type { ConverterInfo } from "../vantelProtocol.ts";
import { ConverterType, getTypeNum } from "../vantelTypes.ts";
import { failures, log } from "./log.ts";
import type { Merge } from "./merge.ts";
import type { ConverterPool } from "./pool.ts";
import { mayReplace } from "./rivals.ts";

const SUB_MODULE = "CREATE_TCP_SERVER";

const socketOptions = { keepAlive: true, keepAliveInitialDelay: 2000, noDelay: true };

/** The port for converters that are set up to open the line themselves. */
export class DialIns {
  private server: Server | undefined;
  /** Converters that haven't told yet who they are. */
  private readonly callers = new Map<ConvertorClass, Promise<void>>();
  private readonly turns = new Turns();

  constructor(
    private readonly services: ControllerServices,
    private readonly pool: ConverterPool,
    private readonly merge: Merge,
  ) {}

  /** Begins to listen or ends it, as the settings want it now. Whoever has called before stays on the line. */
  tcpServerHandler(): void {
    if (!setting("tcp_server_state")) this.close();
    else if (!this.server) this.listen(Number(setting("tcp_server_port")));
  }

  async stop(): Promise<void> {
    this.close();
    const welcomes = [...this.callers.values()];
    for (const { client } of this.callers.keys()) void client?.close();
    await Promise.all(welcomes);
  }

  private listen(port: number): void {
    const server = createServer(socketOptions, (socket) => this.answer(socket));
    const fail = ({ message }: Error) => {
      if (failures.isNews(SUB_MODULE, message)) log.reportFault(SUB_MODULE, message);
      if (this.server === server) this.close();
    };
    this.server = server;
    server.on("error", fail);
    server.on("listening", () => {
      failures.end(SUB_MODULE);
      log.console(SUB_MODULE, "CREATE_TCP_SERVER_OK", `  PORT: ${port}`);
    });
    try {
      server.listen(port);
    } catch (error) {
      fail(error as Error);
    }
  }

  private close(): void {
    this.server?.close();
    this.server = undefined;
  }

  private answer(socket: Socket): void {
    const { remoteAddress, remotePort = 0, localAddress } = socket;
    const place = {
      address: plainAddress(remoteAddress),
      port: remotePort,
      client: plainAddress(localAddress),
    };
    const caller = new ConvertorClass(this.services, { num: 1, type: "SERVER", ...place }, {}, socket);
    const welcome = this.welcome(caller)
      .catch((error) => log.fault(SUB_MODULE, error))
      .finally(() => this.callers.delete(caller));
    this.callers.set(caller, welcome);
  }

  /** Anybody can call. Who doesn't say that he is a converter has to hang up. */
  private async welcome(caller: ConvertorClass): Promise<void> {
    const info = await caller.assaignClient();
    if (isOk(info) && getTypeNum(info.data.type) !== ConverterType.Undefined)
      await this.admit(caller, info.data);
    else await caller.client?.close();
  }

  /** Anybody can name the number of a converter, too. Meanwhile the line may come to somebody else, and is asked again. */
  private async admit(caller: ConvertorClass, info: ConverterInfo): Promise<void> {
    const { serial } = info;
    const holder = this.pool.getConverter(serial);
    const line = holder?.client;
    if (holder && !(await mayReplace(holder, caller))) return void (await caller.client?.close());
    const isAdmitted = await this.turns.take(serial, async () => {
      if (this.pool.getConverter(serial)?.client !== line) return false;
      await line?.close();
      await this.merge.admit(caller, info);
      return true;
    });
    if (!isAdmitted) await this.admit(caller, info);
  }
}

/** A server that listens for both kinds of addresses gets those of the old kind as `::ffff:10.0.0.5`. */
function plainAddress(address = ""): string {
  return address.replace(/^::ffff:(?=[\d.]+$)/, "");
}
