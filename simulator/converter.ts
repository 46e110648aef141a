import { Controller, type ControllerOptions, Operation } from "./controller.ts";
import { Firmware } from "./firmware/firmware.ts";
import { NetworkLoader } from "./firmware/networkLoader.ts";
import { converterRom, nextVersion, ROM_SIZE } from "./firmware/rom.ts";
import { isKnock, SerialLoader } from "./firmware/serialLoader.ts";
import { type Frame, type Request, readFrame, replyFrame } from "./frame.ts";

const Command = {
  firmware: 0x1d,
  controller: 0x1f,
  converter: 0x20,
  fullInfo: 0x69,
  shortInfo: 0xc8,
} as const;
const FRAMED: readonly number[] = [Command.firmware, Command.controller, Command.converter];
const FIRMWARE_OPERATION = 0xfe;
const ADVANCED = 1;
/** What files with firmware call a converter. */
const DEVICE_NAMES: Readonly<Record<string, string>> = { "K480-Vantel": "K480V2", "K480-WEB": "K480IPV2" };
const LOWEST_ADDRESS = 2;

const SERIAL = 214;
const FIRST_CONTROLLER_SERIAL = 4682;
const MOST_CONTROLLERS = 104;
/** Controllers have numbers of two bytes. */
const MOST_SITES = 580;

const WRONG_FRAME = Buffer.from("\x02HH\r");
const WRONG_COMMAND = Buffer.from("\x02HJ\r");
const UNKNOWN_CONTROLLER = Buffer.from("\x02HC\r");
const FAILED = Buffer.from("\x02HE\r");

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
  readonly model: string;
  readonly serial: number;
  readonly firmware: Firmware;
  readonly serialLoader: SerialLoader;
  readonly #networkLoader: NetworkLoader;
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
    this.mode = mode;
    const complain = (what: string) => this.complaints.push(what);
    this.firmware = new Firmware(this.#deviceName, version, complain);
    this.serialLoader = new SerialLoader(this.firmware, complain);
    this.#networkLoader = new NetworkLoader(this.firmware);
    this.controllers = controllers.map((options) => new Controller(options, now, complain));
  }

  /** The number as the device itself writes it. */
  get serialText(): string {
    return String(this.serial).padStart(5, "0");
  }

  /** A file that its loader takes, with the next version. */
  rom(size = ROM_SIZE): Buffer {
    return converterRom(this.#deviceName, nextVersion(this.firmware.version), size);
  }

  read(bytes: Buffer): Request {
    const command = bytes.readUInt8(0);
    if (!FRAMED.includes(command)) return { bytes, command };
    try {
      return readFrame(bytes);
    } catch (error) {
      this.complaints.push(`${(error as Error).message}: ${bytes.toString("hex")}`);
      return { bytes, command };
    }
  }

  /** The answer, if there is any. A refused order is not carried out. */
  answer(request: Request, isRefused: boolean): Buffer | undefined {
    const { state } = this.firmware;
    if (state === "starting") return undefined;
    const isForLoader = request.command === Command.firmware;
    if (state === "loading" && !isForLoader) {
      this.complaints.push(`a request to the loader: ${request.bytes.toString("hex")}`);
      return undefined;
    }
    const knocked = this.serialLoader.knock(isKnock(request.bytes));
    if (knocked || isKnock(request.bytes)) return knocked;
    if (request.command === Command.shortInfo)
      return Buffer.from(`${this.model} S/N:${this.serialText},Mode:${this.mode}\r`);
    if (this.mode !== ADVANCED) return undefined;
    if (isFrame(request) && this.#listed(request.address)?.absence === "silent") return undefined;
    switch (request.command) {
      case Command.fullInfo:
        return this.#introduce();
      case Command.converter:
        return isFrame(request) ? this.#describe(request) : WRONG_FRAME;
      case Command.controller:
        return isFrame(request) ? this.#forward(request, isRefused) : WRONG_FRAME;
      case Command.firmware:
        if (this.model !== "K480-WEB") return WRONG_COMMAND;
        return isFrame(request) ? this.#networkLoader.answer(request, isRefused) : WRONG_FRAME;
      default:
        this.complaints.push(`unknown command: ${request.bytes.toString("hex")}`);
        return WRONG_COMMAND;
    }
  }

  /** Whether the request makes a controller do something, rather than only tell. */
  isOrder(request: Request): boolean {
    if (isForLoader(request)) return true;
    if (!isFrame(request) || request.command !== Command.controller) return false;
    const controller = this.#listed(request.address);
    return controller !== undefined && !controller.absence && request.operation !== Operation.read;
  }

  get #deviceName(): string {
    return DEVICE_NAMES[this.model] ?? this.model;
  }

  #introduce(): Buffer {
    const title = `${this.model} converter S/N:${this.serialText}`;
    return Buffer.from(`${title}\r\nVersion ${this.firmware.version}\r\nCurrent mode is Advanced\r\n`);
  }

  /** The list of controllers, or what one of them tells of itself. */
  #describe(frame: Frame): Buffer {
    const echo = frame.payload.subarray(0, 2);
    if (frame.address === 0) return replyFrame(frame, Buffer.concat([echo, this.#list()]));
    const controller = this.#listed(frame.address);
    if (!controller) return UNKNOWN_CONTROLLER;
    return replyFrame(frame, this.#isAway(controller) ? echo : controller.passport());
  }

  #forward(frame: Frame, isRefused: boolean): Buffer {
    const echo = frame.payload.subarray(0, 2);
    if (frame.operation === FIRMWARE_OPERATION) {
      // Loaders know their serial number and no address.
      const serial = echo.readUInt16LE();
      const receiver = this.controllers.find((one) => (one.serial & 0xffff) === serial && !one.absence);
      const answer = receiver?.load(frame.payload.subarray(2), isRefused);
      return replyFrame(frame, answer ? Buffer.concat([echo, answer]) : echo);
    }
    const controller = this.#listed(frame.address);
    if (!controller) return UNKNOWN_CONTROLLER;
    if (this.#isAway(controller)) return replyFrame(frame, echo);
    if (controller.isImpossible(frame.operation, frame.payload)) return FAILED;
    const answer = isRefused ? refusal(frame) : controller.execute(frame.operation, frame.payload);
    return replyFrame(frame, Buffer.concat([echo, answer]));
  }

  #isAway({ absence, address, firmware }: Controller): boolean {
    if (firmware.state === "loading")
      this.complaints.push(`a request to the loader of controller ${address}`);
    return absence !== undefined || firmware.state !== "running";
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

/** Makes as many controllers as wanted, of four kinds that take turns. Those of each converter have numbers of their own. */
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

/** Whether a loader gets it. One needs a moment for every block. */
export function isForLoader({ command, operation }: Request): boolean {
  return command === Command.firmware || (command === Command.controller && operation === FIRMWARE_OPERATION);
}

function isFrame(request: Request): request is Frame {
  return request.payload !== undefined;
}

/** A refused block mode is answered with the mode that has no bit in common with the one asked for. */
function refusal({ operation, payload }: Frame): Buffer {
  return Buffer.of(operation === Operation.block ? 3 - ((payload[2] ?? 0) & 3) : 0);
}
