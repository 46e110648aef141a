import type { IncomingMessage } from "node:http";

/**
 * Where a request comes from. A forwarded address is believed only from a proxy on this machine, and then the
 * last one, which the proxy itself added: any client could write any other into the journal.
 */
export function clientAddress({ socket, headers }: IncomingMessage): string | null {
  const peer = socket.remoteAddress ?? null;
  const forwarded = headers["x-forwarded-for"];
  if (!forwarded || !isThisMachine(peer)) return peer;
  return String(forwarded).split(",").at(-1)?.trim() || peer;
}

function isThisMachine(address: string | null): boolean {
  return address === "::1" || /^(::ffff:)?127\./.test(address ?? "");
}
