import { once } from "node:events";
import { readFileSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer as createHttpServer, type RequestListener, type Server } from "node:http";
import { createServer as createHttpsServer } from "node:https";
import { connect, createServer as createProbe } from "node:net";
import { createSecureContext } from "node:tls";
import { type MessageKey, SystemMessage } from "../core/systemLogMessage.ts";
import type { Log } from "../utils/logger.ts";

/** A port number, or the path of a local pipe. */
export type Endpoint = number | string;

/** A table page sends the whole state of its table in the address of each request. */
const maxHeaderSize = 64 * 1024;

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

/** Tries it out. */
export function failureToListen(endpoint: Endpoint): Promise<NodeJS.ErrnoException | undefined> {
  return new Promise((resolve) => {
    const probe = createProbe();
    probe.once("error", resolve);
    probe.listen(endpoint, () => probe.close(() => resolve(undefined)));
  });
}

/** An HTTP server, or an HTTPS server where `PROTOCOL` asks for it and its two files can be used. */
export function createServer(
  serve: RequestListener,
  log: Log,
): { server: Server; protocol: "http" | "https" } {
  const certificate = readCertificate((key) => log.warn(SystemMessage[key].message));
  const protocol = certificate ? "https" : "http";
  const server = certificate
    ? createHttpsServer({ ...certificate, maxHeaderSize }, serve)
    : createHttpServer({ maxHeaderSize }, serve);
  log.info(SystemMessage[certificate ? "HTTPS_SELECT_PROTOCOL" : "HTTP_SELECT_PROTOCOL"].message);
  return { server, protocol };
}

function readCertificate(warn: (key: MessageKey) => void): { key: string; cert: string } | undefined {
  const { PROTOCOL = "", PATH_HTTPS_KEY: key = "-", PATH_HTTPS_CERTIFICATE: cert = "-" } = process.env;
  const protocol = PROTOCOL.toLowerCase();
  if (protocol === "http") return undefined;
  if (protocol !== "https") warn("PROTOCOL_TYPE_ERROR");
  else if (key === "-" || cert === "-") warn("HTTPS_GET_DIRECTION_CERTIFICATE_ERROR");
  else {
    try {
      const pair = { key: readFileSync(key, "utf8"), cert: readFileSync(cert, "utf8") };
      // Fails unless the key belongs to the certificate.
      createSecureContext(pair);
      return pair;
    } catch {
      warn("HTTPS_CERTIFICATE_ERROR");
    }
  }
  return undefined;
}
