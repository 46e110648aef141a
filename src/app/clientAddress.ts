import type { IncomingMessage } from "node:http";
import { isOnThisMachine } from "../utils/ownAddress.ts";

/** Where a request comes from: the address that a proxy names, or else the other end of the connection. */
export function clientAddress(request: IncomingMessage): string | null {
  return forwardedFor(request) ?? request.socket.remoteAddress ?? null;
}

/**
 * The address that a proxy on this machine serves. Nobody else is believed, and of several addresses only the last one, which the
 * proxy itself added: any client could write any other.
 */
export function forwardedFor({ socket, headers }: IncomingMessage): string | undefined {
  if (!isOnThisMachine(socket)) return undefined;
  return (
    String(headers["x-forwarded-for"] ?? "")
      .split(",")
      .at(-1)
      ?.trim() || undefined
  );
}
