import { type Adapter, SerialLine } from "./lines/serial.ts";

/* What else hangs on adapters like those of converters. */

/** A desktop reader: at the letter I it says what it is. */
export function plugInReader(adapter: Adapter): Promise<SerialLine> {
  return plugIn((request) => (request.includes("I") ? "R-8_USB-MF-I v1.2\r\n" : undefined), adapter);
}

/** A device that never answers. */
export function plugInStranger(adapter: Adapter): Promise<SerialLine> {
  return plugIn(() => undefined, adapter);
}

async function plugIn(
  answer: (request: Buffer) => string | undefined,
  adapter: Adapter,
): Promise<SerialLine> {
  const line = new SerialLine((input, output) => {
    input.on("data", (request: Buffer) => {
      const text = answer(request);
      if (text) output.write(text);
    });
  }, adapter);
  await line.open();
  return line;
}
