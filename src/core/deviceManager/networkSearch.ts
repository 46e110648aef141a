import { UdpClinet } from "../../utils/udpClinet.ts";
import type { LineRecord } from "../converterClass.ts";
import { ModuleLog } from "../moduleLog.ts";
import { type ConverterInfo, deviceText, SERCH_CMD } from "../vantelProtocol.ts";
import { failures } from "./log.ts";

const SUB_MODULE = "SCAN_IP_DEVICE";

/** Its lines have a level of their own. */
const log = new ModuleLog("UDP_CLINET");

const DEF_SERCH_UDP_PORT = 9000;
const EVERYBODY = "255.255.255.255";
const ANSWER_WAIT_MS = 1000;
const LAST_PORT = 65_535;

/** A converter that has answered, and where. */
export interface FoundConverter {
  readonly info: Partial<ConverterInfo>;
  readonly line: LineRecord;
}

/** Asks the whole network which converters there are. */
export class NetworkSearch {
  private client: UdpClinet | undefined;

  async scanIPdevice(): Promise<FoundConverter[]> {
    const client = new UdpClinet(DEF_SERCH_UDP_PORT);
    this.client = client;
    if (await client.connect()) await client.send(EVERYBODY, Buffer.from(SERCH_CMD), ANSWER_WAIT_MS);
    if (!client.error) failures.end(SUB_MODULE);
    else if (failures.isNews(SUB_MODULE, client.error.message))
      log.console(SUB_MODULE, "SCAN_IP_DEVICE_ERROR", `  MESSAGE: [${client.error.message}]`);
    return client.payload.flatMap(({ data, info }) => parseScanIpRawData(data, info.address) ?? []);
  }

  stop(): void {
    this.client?.close();
  }
}

/**
 * Reads the answer of a converter: `K480-WEB-SW:3.0.75 SN00214 A:11000 B:11001 C:0.0.0.0 D:0.0.0.0`. After its type,
 * version and number come the ports of its two lines and who is on them. We use the first line. Whatever else comes in,
 * our own question too, is no answer.
 */
export function parseScanIpRawData(answer: Buffer, address: string): FoundConverter | undefined {
  const fields = deviceText(answer.toString()).split(" ");
  const [device = "", number = "", portOfLine = "", , clientOfLine = ""] = fields;
  const port = Number(afterColon(portOfLine));
  if (fields.length < 6 || !Number.isInteger(port) || port < 1 || port > LAST_PORT) return undefined;
  const [type, firmwareVersion] = device.split("-SW:");
  return {
    info: { type, firmwareVersion, serial: number.replace("SN", ""), mode: undefined },
    line: { num: 1, type: "TCP", address, port, client: afterColon(clientOfLine) },
  };
}

function afterColon(field: string): string {
  return field.split(":")[1] ?? "";
}
