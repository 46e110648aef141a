import { readFileSync } from "node:fs";
import { createServer as createHttpServer, type RequestListener, type Server } from "node:http";
import { createServer as createHttpsServer } from "node:https";
import { createSecureContext } from "node:tls";
import type { MessageKey } from "../core/systemLogMessage.ts";
import { type FindLogin, shareFairly } from "./fairShare.ts";

/** A table page sends the whole state of its table in the address of each request. */
const maxHeaderSize = 64 * 1024;

/** Makes an HTTP server, or an HTTPS server where `PROTOCOL` asks for it and its two files can be used. */
export function createWebServer(
  serve: RequestListener,
  warn: (key: MessageKey) => void = () => {},
  findLogin?: FindLogin,
): { server: Server; protocol: "http" | "https" } {
  const certificate = readCertificate(warn);
  const server = certificate
    ? createHttpsServer({ ...certificate, maxHeaderSize }, serve)
    : createHttpServer({ maxHeaderSize }, serve);
  shareFairly(server, findLogin);
  return { server, protocol: certificate ? "https" : "http" };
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
