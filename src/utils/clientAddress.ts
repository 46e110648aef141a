import type { IncomingMessage } from "node:http";

/**
 * Where a request comes from. A forwarded address is believed only from a proxy on this machine, and then the
 * last one, which the proxy itself added: any client could write any other into the journal.
 */
export function clientAddress({ socket, headers }: IncomingMessage): string | null {
  const { remoteAddress = null, localAddress } = socket;
  // Within one machine both ends of a connection have the same address.
  const forwarded = remoteAddress === localAddress && headers["x-forwarded-for"];
  return (forwarded && String(forwarded).split(",").at(-1)?.trim()) || remoteAddress;
}
