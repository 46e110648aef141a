import { randomBytes } from "node:crypto";
import type { Socket } from "node:net";
import { connect } from "mqtt";
import { Log } from "../../utils/logger.ts";

const PORT = 1883;
const TOPIC = "tessaro/sysinfo";
const ATTEMPT_MS = 1000;
const PAUSE_MS = 100;
const GIVE_UP_MS = 10_000;

const log = new Log("SYSTEM_INFO", process.env.SYSTEM_INFO_LOG_LEVEL);

/** Sends the snapshot to the maker, once. Nobody waits for it, and nobody is told when the maker can't be reached. */
export async function sendTelemetry(
  host: string,
  snapshot: object,
  errorinfo: string,
  port = PORT,
): Promise<void> {
  const end = Date.now() + GIVE_UP_MS;
  const publicIP = await getmyPublicIp(host);
  const clientId = `tessaro_${randomBytes(6).toString("hex")}`;
  const client = connect({
    host,
    port,
    protocol: "mqtt",
    clean: true,
    clientId,
    username: "tessaro",
    password: process.env.TELEMETRY_PASSWORD,
    connectTimeout: ATTEMPT_MS,
    reconnectPeriod: PAUSE_MS,
  });
  // Left alone, the client reconnects for ever.
  const deadline = setTimeout(() => client.end(true), end - Date.now());
  client.on("error", (error) => log.debug(error));
  client.once("connect", () => {
    client.options.reconnectPeriod = 0;
    const { remoteAddress, localAddress } = client.stream as Socket;
    const ext = {
      clientID: clientId,
      remoteIP: remoteAddress,
      localIP: localAddress,
      publicIP,
      time: String(Date.now()),
      errorinfo,
    };
    client.publish(TOPIC, JSON.stringify({ ...snapshot, ext }), () => {
      clearTimeout(deadline);
      client.end();
    });
  });
}

async function getmyPublicIp(host: string): Promise<string> {
  try {
    const reply = await fetch(`http://${host}/ipts/`, { signal: AbortSignal.timeout(ATTEMPT_MS) });
    const { ip } = (await reply.json()) as { ip?: string };
    return ip ?? "undefined";
  } catch {
    return "undefined";
  }
}
