import { networkInterfaces } from "node:os";
import { route } from "./route.ts";
import { createRouter } from "./router.ts";

export const router = createRouter();

/** Where other computers reach the system. */
router.get(
  "/link",
  route("LINK", "LINK_GET", "exceptions", () => ({
    key: "LINK_GET_OK",
    data: { ip: ownAddress(), port: process.env.PORT, protocol: process.env.PROTOCOL_THREAD },
  })),
);

function ownAddress(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((listed) => listed ?? []);
  return addresses.find(({ family, internal }) => family === "IPv4" && !internal)?.address ?? "127.0.0.1";
}
