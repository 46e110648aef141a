import { setTimeout as delay } from "node:timers/promises";
import { failure } from "../../utils/response.ts";
import { blockOf } from "../firmwareFile.ts";
import { nextId } from "../lineRequest.ts";
import type { VantelClient } from "../vantelClient.ts";
import {
  CMD_TYPE,
  deviceText,
  HEADER_BYTE,
  linesOf,
  VantelIncomingPacket,
  VantelOutgoingPacket,
} from "../vantelProtocol.ts";
import { answerOf } from "./command.ts";

const DEF_FW_CTRL_OP = 0xfe;
const FW_CTRL_PROG = Buffer.from("PROG");
const FW_CTRL_NEXT = Buffer.from("NEXT");
const BOOT = "BOOT";

/* How long an answer may take, in milliseconds. */
const DEF_FW_CTRL_COM_DELAY_MS = 300;
const DEF_FW_CTRL_DATA_DELAY_MS = 1300;
const DEF_FW_CTRL_TCP_EXTRA_MS = 2000;
const DEF_FW_CTRL_BOOT_PAUSE_MS = 300;

const DEF_FW_CTRL_PROG_TRIES = 5;
const DEF_FW_CTRL_FRAME_TRIES = 3;
const DEF_FW_CTRL_MAX_STEPS = 2000;

/** The first byte of what the loader says. */
const DATA = 0x01;
const NAME = 0x02;
const ERASED = 0x80;
const END = 0xff;

/** An answer repeats the request that it belongs to. */
const REQUEST_SIZE = 5;

/** What fits into a frame beside that, in bytes: a block, or the name of the file. */
export const LONGEST_FIRMWARE_DATA = 242;

/** Where the id of the request stands in an answer. */
const ID = 3;

/** What the controller has said, or a text of its own: then it isn't in its loader. */
type Reply = { ctrl: Uint8Array } | { text: string };

interface Order {
  tail: Uint8Array;
  ms: number;
}

const next: Order = { tail: FW_CTRL_NEXT, ms: DEF_FW_CTRL_DATA_DELAY_MS };

/**
 * Gives a controller new firmware. It is addressed by its serial number, and its loader asks for what it wants: the name
 * of the file, and one block of the data area after another. Throws why it didn't come to its end.
 */
export async function firmwareUpdateControllerK480Vantel(
  line: VantelClient,
  serial: number,
  dataArea: Uint8Array,
  fileName: string,
  onProgress: (percent: number) => void,
): Promise<void> {
  const loader = new Loader(line, serial);
  await loader.enter();
  let order = next;
  for (let steps = 0; steps < DEF_FW_CTRL_MAX_STEPS; steps++) {
    const request = await loader.insist(order);
    const [kind, code = -1] = request;
    order = next;
    if (kind === DATA && request.length >= REQUEST_SIZE) {
      const { address, block } = readBlock(request, dataArea);
      onProgress(Math.min(99, Math.floor((address * 100) / dataArea.length)));
      order = answerTo(request, block, DEF_FW_CTRL_DATA_DELAY_MS);
    } else if (kind === NAME)
      order = answerTo(request, Buffer.from(fileName, "latin1"), DEF_FW_CTRL_COM_DELAY_MS);
    else if (kind === ERASED) await delay(DEF_FW_CTRL_BOOT_PAUSE_MS);
    else if (kind === END && code === 0) return;
    else if (kind === END) throw failure("ERROR", `Загрузчик контроллера сообщил об ошибке [${code}]`);
  }
  throw failure("ERROR", "Превышен предел шагов обмена с загрузчиком контроллера");
}

function answerTo(request: Uint8Array, data: Uint8Array, ms: number): Order {
  return { tail: Buffer.concat([request.subarray(0, REQUEST_SIZE), data]), ms };
}

function readBlock(request: Uint8Array, dataArea: Uint8Array) {
  const address = Buffer.from(request).readUIntLE(1, 3);
  const size = request[REQUEST_SIZE - 1] ?? 0;
  const place = `(адрес [${address}], размер [${size}])`;
  if (size > LONGEST_FIRMWARE_DATA)
    throw failure("ERROR", `Контроллер запросил слишком большой блок ${place}`);
  const block = blockOf(dataArea, address, size);
  if (!block) throw failure("ERROR", `Контроллер запросил блок за пределами файла прошивки ${place}`);
  return { address, block };
}

/** The way to the loader of one controller. */
class Loader {
  constructor(
    private readonly line: VantelClient,
    private readonly serial: number,
  ) {}

  /** The first order only makes the controller leave its work. */
  async enter(): Promise<void> {
    const order = { tail: FW_CTRL_PROG, ms: DEF_FW_CTRL_COM_DELAY_MS };
    await this.exchange(order);
    let text = "нет ответа";
    for (let tries = 0; tries < DEF_FW_CTRL_PROG_TRIES; tries++) {
      const reply = await this.exchange(order);
      if (reply) text = "text" in reply ? reply.text : textOf(reply.ctrl);
      if (text.includes(BOOT)) return;
    }
    throw failure("ERROR", `Контроллер не вошёл в режим загрузки, ответ на 'PROG': [${text}]`);
  }

  /** Gives what the loader asks for next. */
  async insist(order: Order): Promise<Uint8Array> {
    for (let tries = 0; tries < DEF_FW_CTRL_FRAME_TRIES; tries++) {
      const reply = await this.exchange(order);
      if (!reply) continue;
      if ("ctrl" in reply) return reply.ctrl;
      throw failure("ERROR", `Неожиданный текстовый ответ контроллера: [${reply.text}]`);
    }
    throw failure("ERROR", "Контроллер перестал отвечать в режиме прошивки");
  }

  private async exchange({ tail, ms }: Order): Promise<Reply | undefined> {
    const { line, serial } = this;
    const id = nextId(line);
    const timeout = line.props.type === "SERIAL" ? ms : ms + DEF_FW_CTRL_TCP_EXTRA_MS;
    const findReply = (received: Uint8Array) => parseControllerFirmwareReply(received, id) && received;
    // The line would close after a few of these, with all its doors.
    line.tmQty = 0;
    const written = await line.write(
      buildControllerFirmwareFrame(id, serial, tail),
      true,
      timeout,
      findReply,
    );
    if (written.status === "OK") return parseControllerFirmwareReply(written.payload, id);
    if (written.status === "ERROR_TIMEOUT") return undefined;
    throw failure("ERROR", `Ошибка записи в линию: ${written.message}`);
  }
}

function buildControllerFirmwareFrame(id: number, serial: number, tail: Uint8Array): Uint8Array {
  const payload = [serial & 0xff, (serial >> 8) & 0xff, ...tail];
  const fields = { headerByte: HEADER_BYTE, id, opCode: DEF_FW_CTRL_OP, addr: 0, payload };
  return new VantelOutgoingPacket(CMD_TYPE.CONTROLLER_CUSTOM, fields).getGenericFormat();
}

/** The converter also answers by itself, with nothing from the controller in it: that is passed over. */
function parseControllerFirmwareReply(received: Uint8Array | null, id: number): Reply | undefined {
  for (const line of linesOf(received ?? new Uint8Array())) {
    if (line[0] === CMD_TYPE.ERROR) return { text: textOf(line) };
    if (line[0] !== CMD_TYPE.CONTROLLER_CUSTOM) continue;
    const packet = new VantelIncomingPacket(line);
    const ctrl = answerOf(packet);
    if (ctrl.length > 0 && packet.getDataPacketRaw()[ID] === id) return { ctrl };
  }
  return undefined;
}

function textOf(bytes: Uint8Array): string {
  return deviceText(Buffer.from(bytes).toString("latin1"));
}
