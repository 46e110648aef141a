/** Received bytes as they may stand in a log line: whatever isn't a printable character shows as a dot. */
export function printable(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => (isPrintable(byte) ? String.fromCharCode(byte) : ".")).join("");
}

/** Frames never look like text: the top bits of a group are masked into a byte above the printable ones. */
export function isText(bytes: Uint8Array): boolean {
  return bytes.every((byte) => isPrintable(byte) || byte === 0x0d || byte === 0x0a);
}

function isPrintable(byte: number): boolean {
  return byte >= 0x20 && byte <= 0x7e;
}
