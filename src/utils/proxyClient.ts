import { __ResponseAction, __SystemMessage } from "../core/global.ts";
import { RecurringFailures } from "./recurringFailures.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "./response.ts";
import { TcpClient } from "./tcpClient.ts";

/** The failures of all proxy lines: each attempt has a client of its own. */
const failures = new RecurringFailures();

/**
 * The line to a converter that a proxy server holds for us under a key. A short exchange of texts connects it;
 * from then on it is a TCP line. The key goes into the requests and nowhere else.
 */
export class ProxyClient extends TcpClient {
  /** Asks for the serial numbers of the converters under a key. The connection stays open, and stays CONNECTING. */
  async chekConverter(authKey: string): Promise<BasicResponse<string[]>> {
    const result = await attempt(async () => {
      const connected = await this.connect();
      if (connected.status !== "OK") throw connected;
      const answer = await this.ask(`LIST ${authKey}`);
      const serials = answer.split(" ").filter((piece) => piece !== "" && piece !== "LIST");
      if (serials.length === 0) return failure("ERROR_NOT_FOUND", "Converter not found on proxy server");
      return ok("Check converter on proxy server done successfully", serials);
    });
    if (isOk(result)) failures.end(this.nameOf("CHECK_CONVERTER"));
    else await this.giveUpAfter("CHECK_CONVERTER", result);
    return result;
  }

  override async start(serialHex: string, authKey: string): Promise<BasicResponse> {
    const serial = serialHex.toUpperCase();
    const details = `S/N: [${Number.parseInt(serial, 16)}]`;
    const result = await attempt(() => this.connectTo(serial, authKey));
    if (isOk(result)) {
      failures.end(this.nameOf("START", ` ${details}`));
      log("PROXY_CONNECTION_OK", "START", details);
    } else await this.giveUpAfter("START", result, ` ${details}`);
    return result;
  }

  /** Only a converter is a connection; the proxy alone is none. */
  protected override onConnected(): void {}

  private async connectTo(serial: string, authKey: string): Promise<BasicResponse> {
    const listed = await this.chekConverter(authKey);
    if (!isOk(listed)) return listed;
    if (!listed.data.includes(serial))
      return failure("ERROR_NOT_FOUND", "Converter not found on proxy server");

    const answer = await this.ask(`CONN ${serial} ${authKey}`);
    switch (answer.toUpperCase()) {
      case "OK":
        break;
      case "BUSY":
        return failure("ERROR_BUSY", "Converter is busy with other client");
      case "NONE":
        return failure("ERROR_NOT_FOUND", "Converter not found");
      default:
        // The answer itself may repeat the key.
        return failure("ERROR_INVALID_DATA", "Unknown answer of the proxy server");
    }
    const greeted = await this.greet();
    if (greeted.status !== "OK") throw greeted;
    super.onConnected();
    this.isStarted = true;
    return ok("Done");
  }

  /** Sends a text and not bytes: the trace leaves texts out. */
  private async ask(request: string): Promise<string> {
    const result = await this.write(request);
    if (result.status !== "OK") throw result;
    return Buffer.from(result.payload ?? []).toString();
  }

  private async giveUpAfter(operation: string, result: BasicResponse, details = ""): Promise<void> {
    const text = `MESSAGE: [${result}]${details}`;
    if (failures.isNews(this.nameOf(operation, details), text))
      log("PROXY_CONNECTION_ERROR", operation, text);
    await this.close();
  }

  private nameOf(operation: string, details = ""): string {
    return `${operation} ${this.props.address}:${this.props.port}${details}`;
  }
}

function log(
  key: "PROXY_CONNECTION_OK" | "PROXY_CONNECTION_ERROR",
  operation: string,
  details: string,
): void {
  const text = `${__SystemMessage[key].message}  ${details}`;
  __ResponseAction.consoleLog(key, "PROXY_CLIENT", operation, "core", text);
}
