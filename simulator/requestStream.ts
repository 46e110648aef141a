/**
 * Turns a byte stream that arrives in arbitrary chunks into whole requests, keeping the unfinished
 * tail between calls, so that each connection needs an instance of its own.
 */
const PACKET_START = Buffer.of(0xff, 0xfa);
const PACKET_END = Buffer.of(0xff, 0xf0);

/** Cuts what a line delivers into requests, each ended by `0D`, and takes the baud-rate packets out of it. */
export class RequestStream {
  #rest: Buffer = Buffer.alloc(0);

  push(chunk: Buffer): Buffer[] {
    const requests: Buffer[] = [];
    let rest = this.#rest.length > 0 ? Buffer.concat([this.#rest, chunk]) : chunk;
    for (;;) {
      const start = rest.indexOf(PACKET_START);
      const end = rest.indexOf(0x0d) + 1;
      if (start !== -1 && (end === 0 || start < end)) {
        const packetEnd = rest.indexOf(PACKET_END, start) + PACKET_END.length;
        // A missing end gives -1 + 2 = 1, so the unfinished packet waits for the next chunk.
        if (packetEnd < PACKET_END.length) break;
        requests.push(rest.subarray(start, packetEnd));
        // A request that the packet interrupted is joined again.
        rest = Buffer.concat([rest.subarray(0, start), rest.subarray(packetEnd)]);
      } else if (end > 0) {
        requests.push(rest.subarray(0, end));
        rest = rest.subarray(end);
      } else break;
    }
    this.#rest = rest;
    return requests;
  }
}

export function isBaudRatePacket(bytes: Buffer): boolean {
  return bytes.subarray(0, PACKET_START.length).equals(PACKET_START);
}
