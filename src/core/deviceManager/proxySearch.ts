/*
 * Asks a proxy server, key by key, for the numbers of the converters it holds, and connects to
 * those that the pool doesn't have in use already. Each converter that then identifies itself goes
 * to the merge, which decides about its place. Searches never overlap, and everything within one
 * runs in sequence, so a single client field is enough for stopping whatever is open at the
 * moment.
 */
import { ownAddress } from "../../utils/ownAddress.ts";
import { ProxyClient } from "../../utils/proxyClient.ts";
import { isOk } from "../../utils/response.ts";
import type { ControllerServices } from "../controllerClass.ts";
import { ConvertorClass, isSameNumber, type LineRecord } from "../converterClass.ts";
import { setting } from "../settings.ts";
import type { VantelClient } from "../vantelClient.ts";
import { log } from "./log.ts";
import { isAnswering, type Merge } from "./merge.ts";
import type { ConverterPool } from "./pool.ts";

const SUB_MODULE = "CREATE_PROXY_CONVERETR";

/** Looks for converters that a proxy server holds for us. It names those of one authorization key at a time. */
export class ProxySearch {
  private running: Promise<void> | undefined;
  private client: VantelClient | undefined;
  private isStopped = false;

  constructor(
    private readonly services: ControllerServices,
    private readonly pool: ConverterPool,
    private readonly merge: Merge,
  ) {}

  /** Passes while the last search is still under way. */
  async proxyHandler(keys: readonly string[]): Promise<void> {
    // No await lies between this check and the assignment below, so two calls can't both get
    // through. The keys of a call that is turned away are not kept for later.
    if (this.running || !setting("tcp_proxi_state")) return;
    this.running = this.searchAll(keys);
    await this.running.finally(() => {
      this.running = undefined;
    });
  }

  async stop(): Promise<void> {
    // Set before the first await, so that the loops start no further key or number while the
    // client is being closed.
    this.isStopped = true;
    await this.client?.close();
    // The caller of proxyHandler gets the failure of a search; here only its end matters.
    await this.running?.catch(() => {});
  }

  private async searchAll(keys: readonly string[]): Promise<void> {
    for (const key of keys) if (!this.isStopped) await this.search(key);
  }

  private async search(authKey: string): Promise<void> {
    const address = String(setting("tcp_proxi_ip"));
    const port = Number(setting("tcp_proxi_port"));
    const line = { num: 1, type: "PROXY", address, port, client: ownAddress(), authKey } as const;
    const client = new ProxyClient(line);
    this.client = client;
    const listed = await client.chekConverter(authKey);
    await client.close();
    if (!isOk(listed)) return;
    // The proxy names its numbers in hexadecimal: `d6` becomes 214. Text that is no number gives
    // NaN, which fails `serial > 0`. The pool is asked anew before each join, as the joins before
    // it may have changed it.
    for (const serial of listed.data.map((hex) => Number.parseInt(hex, 16)))
      if (serial > 0 && !this.isStopped && !this.isServed(serial)) await this.join(line, serial);
  }

  /** To connect to a converter through the proxy would take its line from whoever is on it. */
  private isServed(serial: number): boolean {
    // An entry that came through a proxy counts even while it is silent. One on another line
    // counts only while it answers or its line is locked.
    return [...this.pool.workList.values()].some(
      (one) =>
        isSameNumber(one.props.serial, serial) &&
        (one.line.type === "PROXY" || isAnswering(one) || one.checkLineLock()),
    );
  }

  private async join(line: LineRecord, serial: number): Promise<void> {
    const found = new ConvertorClass(this.services, { ...line });
    this.client = found.client;
    // Back to hexadecimal for the proxy, 214 as `d6`, under the same key that listed it.
    const started = await found.client?.start(serial.toString(16), line.authKey);
    if (started?.status !== "OK") return;
    log.console(SUB_MODULE, "PROXY_CONVERTER_FOUND", `  S/N: [${serial}]`);
    const info = await found.assaignClient(true);
    if (isOk(info)) await this.merge.admit(found, info.data);
    else await found.client?.close();
  }
}
