import { networkInterfaces } from "node:os";

/** Where other computers reach this one. */
export function ownAddress(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((listed) => listed ?? []);
  return addresses.find(({ family, internal }) => family === "IPv4" && !internal)?.address ?? "127.0.0.1";
}
