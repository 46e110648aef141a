export const ROM_SIZE = 0x10000;
/** Bounds of serial numbers in a controller's file: the first pair admits all, the others none. */
const ANY_SERIAL = [1, 0xffff, 0, 0, 0, 0, 0, 0];

/**
 * A file with new firmware. At its end stands how long the data area is, which begins with the device and the version,
 * closed by a zero. Before that end a converter's file names the device once more; a controller's has a descriptor
 * before the data area.
 */
export function converterRom(device: string, version: string, size: number): Buffer {
  const name = Buffer.from(`${device} ${version}\0`);
  const end = Buffer.alloc(8);
  end.writeUInt32LE(name.length, 0);
  end.writeUInt32LE(size, 4);
  return Buffer.concat([dataArea(name, size - name.length - end.length), name, end]);
}

export function controllerRom(type: number, version: string, size: number): Buffer {
  const [major = 0, minor = 0] = version.split(".").map(Number);
  const descriptor = Buffer.alloc(24);
  descriptor.set([type, major, minor]);
  ANY_SERIAL.forEach((bound, index) => {
    descriptor.writeUInt16LE(bound, 8 + 2 * index);
  });
  const areaSize = size - descriptor.length;
  const end = Buffer.alloc(4);
  end.writeUInt32LE(areaSize);
  const name = Buffer.from(`${typeName(type)} ${version}\0`);
  return Buffer.concat([descriptor, dataArea(name, areaSize - end.length), end]);
}

/** Filled with bytes of every value. */
function dataArea(name: Buffer, size: number): Buffer {
  const area = Buffer.from(Array.from({ length: size }, (_, index) => index * 31 + (index >> 8)));
  area.set(name);
  return area;
}

export function typeName(type: number): string {
  return type.toString(16).toUpperCase();
}

/** The device and the version that a data area is for. */
export function nameOf(area: Buffer): string[] {
  return area.toString("latin1", 0, area.indexOf(0)).split(" ");
}

/** Where the data area ends, once its last four bytes have come: they hold its length. */
export function endOfArea(received: Buffer, lastBlock: number): number | undefined {
  for (let end = received.length; end > received.length - lastBlock && end >= 4; end--)
    if (received.readUInt32LE(end - 4) === end) return end;
  return undefined;
}

/** The one that a new file brings. */
export function nextVersion(version: string): string {
  return version.replace(/\d+$/, (last) => String(Number(last) + 1));
}
