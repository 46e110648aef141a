import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { listSerialPorts } from "./serialPorts.ts";

test.runIf(process.platform === "linux")("USB adapters are listed as the kernel knows them", async () => {
  const root = mkdtempSync(join(tmpdir(), "tessaro-ports-"));
  const links = join(root, "links");
  mkdirSync(links);
  const plugIn = (name: string, device: string, facts: Record<string, string>) => {
    const adapter = join(root, device, `${device}:1.0`, name);
    mkdirSync(adapter, { recursive: true });
    symlinkSync(adapter, join(links, name));
    for (const [fact, text] of Object.entries(facts)) writeFileSync(join(root, device, fact), `${text}\n`);
  };
  const usb = { idVendor: "0403", idProduct: "6001" };
  plugIn("ttyUSB0", "1-2", { ...usb, serial: "FT1" });
  plugIn("ttyUSB1", "1-3", usb);
  symlinkSync(join(root, "gone"), join(links, "ttyUSB2"));
  const known = { vendorId: "0403", productId: "6001" };
  expect(await listSerialPorts(links)).toEqual([
    { path: "/dev/ttyUSB0", ...known, serialNumber: "FT1" },
    { path: "/dev/ttyUSB1", ...known, serialNumber: undefined },
    { path: "/dev/ttyUSB2" },
  ]);
  expect(await listSerialPorts(join(root, "none"))).toEqual([]);
  rmSync(root, { recursive: true });
});
