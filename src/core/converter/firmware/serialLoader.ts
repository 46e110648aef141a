import { refusal } from "../../firmwareRefusal.ts";
import type { VantelClient } from "../../vantelClient.ts";
import { readFirmwareBlock, SERVICE_BLOCK } from "./converterFile.ts";

const END = 0xc0;
const ESCAPE = 0xdb;
const escaped = new Map([
  [END, [ESCAPE, 0xdc]],
  [ESCAPE, [ESCAPE, 0xdd]],
]);

/** Wakes the loader, after a few in a row. */
const FIRMWARE_PROG_PACKET = Uint8Array.of(...Buffer.from("PROG"), END, 0x0d);

const DEF_FIRMWARE_PROG_WINDOW_MS = 50;
const DEF_FIRMWARE_PROG_TOTAL_MS = 4000;
const DEF_FIRMWARE_BLOCK_WAIT_MS = 2500;
const DEF_FIRMWARE_MAX_BLOCK_LOOPS = 4096;

/** The loader's wish for a block: its size, and its number in blocks of that size. */
interface BlockRequest {
  size: number;
  adr: number;
}

/**
 * Gives a converter on a serial line its new firmware. Its loader asks for one block after the other, and gets them
 * without a frame or a checksum.
 */
export async function loadOverSerial(
  client: VantelClient,
  file: Buffer,
  dataArea: Buffer,
  onProgress: (percent: number) => void,
): Promise<void> {
  let request = await wake(client);
  for (let loops = 0; loops < DEF_FIRMWARE_MAX_BLOCK_LOOPS; loops++) {
    const { size, adr } = request;
    const isLast = adr === SERVICE_BLOCK;
    const block = readFirmwareBlock(file, dataArea, size, adr);
    if (!block) throw refusal(`Не удалось прочитать блок [${adr}] из файла прошивки`);
    const sent = await client.write(
      slipEncodeFrame(block),
      !isLast,
      DEF_FIRMWARE_BLOCK_WAIT_MS,
      findBlockRequest,
    );
    if (sent.status !== "OK") throw refusal(`Ошибка отправки блока [${adr}]: ${sent.message}`);
    onProgress(isLast ? 100 : Math.floor((adr * size * 100) / dataArea.length));
    if (isLast) return;
    const next = parseBootloaderAsk(sent.payload);
    if (!next) throw refusal(`Конвертер не запросил следующий блок после блока [${adr}]`);
    request = next;
  }
  throw refusal("Превышено число запросов блока - обмен с загрузчиком прерван");
}

async function wake(client: VantelClient): Promise<BlockRequest> {
  const end = performance.now() + DEF_FIRMWARE_PROG_TOTAL_MS;
  while (performance.now() < end) {
    const { payload } = await client.write(
      FIRMWARE_PROG_PACKET,
      true,
      DEF_FIRMWARE_PROG_WINDOW_MS,
      findBlockRequest,
    );
    const request = payload instanceof Uint8Array ? parseBootloaderAsk(payload) : undefined;
    if (request) return request;
  }
  throw refusal("Конвертер не отвечает загрузчику (PROG отклонён)");
}

function findBlockRequest(received: Uint8Array): Uint8Array | undefined {
  return parseBootloaderAsk(received) && received;
}

/** "ASK80 007" asks for block 7 of 128 bytes: the size in hexadecimal, the number in three decimal digits. */
export function parseBootloaderAsk(received: Uint8Array | null): BlockRequest | undefined {
  const text = Buffer.from(received ?? []).toString("latin1");
  const [, hex = "", decimal = ""] = /ASK(..)[^ ]* (...)/s.exec(text) ?? [];
  const size = Number.parseInt(hex, 16);
  const adr = Number.parseInt(decimal, 10);
  return size > 0 && adr >= 0 ? { size, adr } : undefined;
}

/** The block with every end byte in it escaped, and one behind it. */
export function slipEncodeFrame(block: Uint8Array): Uint8Array {
  return Uint8Array.from([...Array.from(block).flatMap((byte) => escaped.get(byte) ?? byte), END]);
}
