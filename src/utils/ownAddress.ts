import type { Socket } from "node:net";
import { networkInterfaces } from "node:os";

/** Where other computers reach this one. */
export function ownAddress(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((listed) => listed ?? []);
  return addresses.find(({ family, internal }) => family === "IPv4" && !internal)?.address ?? "127.0.0.1";
}

/** Whether a connection comes from this computer: both its ends have the same address then. A closed one has none. */
export function isOnThisMachine({ remoteAddress, localAddress }: Socket): boolean {
  return remoteAddress !== undefined && remoteAddress === localAddress;
}
