import type { EventEmitter } from "node:events";
import type { SerialPort } from "serialport";

const BEAT_MS = 5;

/**
 * From Node.js 26.4 on, whoever waits for a serial port goes on only once something else happens in this process: see
 * https://github.com/serialport/node-serialport/issues/3148. So something does. On Windows nothing tells when.
 */
export function keepAwake(port: SerialPort): SerialPort {
  return port.once("open", () => {
    if (port.port && "poller" in port.port) {
      const poller = port.port.poller as EventEmitter;
      for (const event of ["readable", "writable"]) poller.on(event, () => setImmediate(() => {}));
    } else {
      const beat = setInterval(() => port.isOpen || clearInterval(beat), BEAT_MS);
    }
  });
}
