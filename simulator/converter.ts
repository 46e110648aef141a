import { Controller, type ControllerOptions, Operation } from "./controller.ts";
import { type Frame, type Request, readFrame, replyFrame } from "./frame.ts";

const Command = {
  firmware: 0x1d,
  controller: 0x1f,
  converter: 0x20,
  fullInfo: 0x69,
  shortInfo: 0xc8,
} as const;
const FIRMWARE_OPERATION = 0xfe;
const ADVANCED = 1;
const LOWEST_ADDRESS = 2;

const SERIAL = 214;
const FIRST_CONTROLLER_SERIAL = 4682;
const MOST_CONTROLLERS = 104;
/** Controllers have numbers of two bytes. */
const MOST_SITES = 580;

const WRONG_FRAME = Buffer.from("\x02HH\r");
const WRONG_COMMAND = Buffer.from("\x02HJ\r");
const UNKNOWN_CONTROLLER = Buffer.from("\x02HC\r");

export interface ConverterOptions {
  /** "K480-WEB" unless given. */
  readonly model?: string;
  /** 214 unless given. */
  readonly serial?: number;
  readonly version?: string;
  /** 1, Advanced, unless given. In any other mode it tells its name and mode and nothing else. */
  readonly mode?: number;
  readonly now?: () => number;
  /** Four of different kinds, unless given. */
  readonly controllers?: readonly ControllerOptions[];
}

/** A converter with the controllers on its bus. Whatever line a request comes in on, the answer is the same. */
export class Converter {
  mode: number;
  version: string;
  readonly model: string;
  readonly serial: number;
  readonly controllers: readonly Controller[];
  /** What a real device would not take. */
  readonly complaints: string[] = [];

  constructor({
    model = "K480-WEB",
    serial = SERIAL,
    version = "3.0.75",
    mode = ADVANCED,
    now = () => Date.now(),
    controllers = mixedControllers(4, serial),
  }: ConverterOptions) {
    this.model = model;
    this.serial = serial;
    this.version = version;
    this.mode = mode;
    this.controllers = controllers.map(
      (options) => new Controller(options, now, (complaint) => this.complaints.push(complaint)),
    );
  }

  /** As the device itself writes it. */
  get serialText(): string {
    return String(this.serial).padStart(5, "0");
  }

  read(bytes: Buffer): Request {
    const command = bytes.readUInt8(0);
    if (command !== Command.controller && command !== Command.converter) return { bytes, command };
    try {
      return readFrame(bytes);
    } catch (error) {
      this.complaints.push(`${(error as Error).message}: ${bytes.toString("hex")}`);
      return { bytes, command };
    }
  }

  /** The answer, if there is any. A refused order is not carried out. */
  answer(request: Request, isRefused: boolean): Buffer | undefined {
    if (request.command === Command.shortInfo)
      return Buffer.from(`${this.model} S/N:${this.serialText},Mode:${this.mode}\r`);
    if (this.mode !== ADVANCED) return undefined;
    switch (request.command) {
      case Command.fullInfo:
        return this.#introduce();
      case Command.converter:
        return isFrame(request) ? this.#describe(request) : WRONG_FRAME;
      case Command.controller:
        return isFrame(request) ? this.#forward(request, isRefused) : WRONG_FRAME;
      case Command.firmware:
        return WRONG_COMMAND;
      default:
        this.complaints.push(`unknown command: ${request.bytes.toString("hex")}`);
        return WRONG_COMMAND;
    }
  }

  /** Whether the request makes a controller do something, rather than only tell. */
  isOrder(request: Request): boolean {
    if (!isFrame(request) || request.command !== Command.controller) return false;
    const controller = this.#listed(request.address);
    return controller !== undefined && !controller.absence && request.operation !== Operation.read;
  }

  #introduce(): Buffer {
    const title = `${this.model} converter S/N:${this.serialText}`;
    return Buffer.from(`${title}\r\nVersion ${this.version}\r\nCurrent mode is Advanced\r\n`);
  }

  /** The list of controllers, or what one of them tells of itself. */
  #describe(frame: Frame): Buffer {
    const echo = frame.payload.subarray(0, 2);
    if (frame.address === 0) return replyFrame(frame, Buffer.concat([echo, this.#list()]));
    const controller = this.#listed(frame.address);
    if (!controller) return UNKNOWN_CONTROLLER;
    return replyFrame(frame, controller.absence ? echo : controller.passport());
  }

  #forward(frame: Frame, isRefused: boolean): Buffer {
    if (frame.operation === FIRMWARE_OPERATION) return WRONG_COMMAND;
    const controller = this.#listed(frame.address);
    if (!controller) return UNKNOWN_CONTROLLER;
    const echo = frame.payload.subarray(0, 2);
    if (controller.absence) return replyFrame(frame, echo);
    const answer = isRefused ? refusal(frame) : controller.execute(frame.operation, frame.payload);
    return replyFrame(frame, Buffer.concat([echo, answer]));
  }

  /** One bit for each address. */
  #list(): Buffer {
    const list = Buffer.alloc(13);
    for (const { address, absence } of this.controllers) {
      const place = address - LOWEST_ADDRESS;
      if (absence !== "gone") list[place >> 3] = (list[place >> 3] ?? 0) | (1 << (place & 7));
    }
    return list;
  }

  #listed(address: number): Controller | undefined {
    return this.controllers.find((one) => one.address === address && one.absence !== "gone");
  }
}

/** As many controllers as wanted, of four kinds that take turns. Those of each converter have numbers of their own. */
export function mixedControllers(count: number, converterSerial = SERIAL): ControllerOptions[] {
  const site = (converterSerial - SERIAL + MOST_SITES) % MOST_SITES;
  const firstSerial = FIRST_CONTROLLER_SERIAL + site * MOST_CONTROLLERS;
  const kinds = [
    { type: 0x25, cells: 512 },
    { type: 0x27, cells: 2048 },
    { type: 0x24, cells: 1024, modes: false },
    { type: 0x2f, cells: 8192, twoBanks: true },
  ];
  return Array.from({ length: count }, (_, index) => ({
    ...kinds[index % kinds.length],
    address: LOWEST_ADDRESS + index,
    serial: firstSerial + index,
  }));
}

function isFrame(request: Request): request is Frame {
  return request.payload !== undefined;
}

/** A refused block mode is answered with the mode that has no bit in common with the one asked for. */
function refusal({ operation, payload }: Frame): Buffer {
  return Buffer.of(operation === Operation.block ? 3 - ((payload[2] ?? 0) & 3) : 0);
}
