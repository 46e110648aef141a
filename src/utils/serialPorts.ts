import { readdir, readFile, realpath } from "node:fs/promises";
import { join } from "node:path";
import { SerialPort } from "serialport";

/** A serial port, with what is known of the USB adapter behind it. */
export interface SerialPortInfo {
  readonly path: string;
  readonly vendorId?: string | undefined;
  readonly productId?: string | undefined;
  /** Some adapters have none. */
  readonly serialNumber?: string | undefined;
}

/**
 * On Linux the library starts a program to list the ports, which would hold up the doors for a moment. The kernel tells
 * the same in files: each adapter has a link there, and two folders above its end lies the USB device.
 */
export async function listSerialPorts(
  adapters = "/sys/bus/usb-serial/devices",
): Promise<readonly SerialPortInfo[]> {
  if (process.platform !== "linux") return SerialPort.list();
  const names = await readdir(adapters).catch(() => []);
  return Promise.all(names.map((name) => describe(`/dev/${name}`, join(adapters, name))));
}

/** Of an adapter that is pulled out meanwhile nothing but the path is known. */
async function describe(path: string, link: string): Promise<SerialPortInfo> {
  const adapter = await realpath(link).catch(() => link);
  const read = (name: string) =>
    readFile(join(adapter, "../..", name), "utf8").then(
      (text) => text.trim(),
      () => undefined,
    );
  return {
    path,
    vendorId: await read("idVendor"),
    productId: await read("idProduct"),
    serialNumber: await read("serial"),
  };
}
