import { once } from "node:events";
import { statSync } from "node:fs";
import { rm } from "node:fs/promises";
import type { RequestListener } from "node:http";
import { connect, createServer as createProbe } from "node:net";
import { findLogin } from "../app/logins.ts";
import { type MessageKey, SystemMessage } from "../core/systemLogMessage.ts";
import type { Log } from "../utils/logger.ts";
import { createWebServer } from "../utils/webServer.ts";

/** A port number, or the path of a local pipe. */
type Endpoint = number | string;

export function endpointFrom(port: string | undefined): Endpoint {
  const number = Number.parseInt(port ?? "", 10);
  return Number.isNaN(number) ? (port ?? "") : number;
}

export function describeEndpoint(endpoint: Endpoint): string {
  return typeof endpoint === "string" ? `Pipe ${endpoint}` : `Port ${endpoint}`;
}

/** A server that was killed leaves the file of its pipe behind, which keeps the next one from listening. */
export async function removeDeadPipe(endpoint: Endpoint): Promise<void> {
  if (typeof endpoint === "number" || !statSync(endpoint, { throwIfNoEntry: false })?.isSocket()) return;
  const client = connect(endpoint);
  const isDead = await once(client, "connect").then(
    () => false,
    ({ code }) => code === "ECONNREFUSED",
  );
  client.destroy();
  // If it stays, listening fails and says so.
  if (isDead) await rm(endpoint).catch(() => {});
}

/** Listens for a moment, to learn whether the server will be able to. */
export async function failureToListen(endpoint: Endpoint): Promise<NodeJS.ErrnoException | undefined> {
  const probe = createProbe();
  try {
    await once(probe.listen(endpoint), "listening");
    probe.close();
    await once(probe, "close");
    return undefined;
  } catch (error) {
    return error as NodeJS.ErrnoException;
  }
}

export function createServer(
  serve: RequestListener,
  log: Log,
  warn: (key: MessageKey) => void,
): ReturnType<typeof createWebServer> {
  const made = createWebServer(serve, warn, findLogin);
  const key = made.protocol === "https" ? "HTTPS_SELECT_PROTOCOL" : "HTTP_SELECT_PROTOCOL";
  log.info(SystemMessage[key].message);
  return made;
}
