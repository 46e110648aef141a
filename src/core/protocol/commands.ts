/** The first byte of every frame, in both directions. */
export const CMD_TYPE = {
  /** Opens an error reply. */
  ERROR: 0x02,
  CONVERTER_FIRMWARE: 0x1d,
  /** Goes to a controller on the converter's bus. */
  CONTROLLER_CUSTOM: 0x1f,
  /** Goes to the converter itself. */
  CONVERTER_CUSTOM: 0x20,
  GET_FULL_INFO: 0x69,
  GET_SMALL_INFO: 0xc8,
} as const;

/** Operations of a controller. */
export const OP = {
  READ: 0x02,
  WRITE: 0x03,
  OPEN_DOOR: 0x07,
  GENERIC_PARAM: 0x0f,
  FIRE_MODE_SET: 0x12,
  FIRE_MODE_SET_PARAMS: 0x13,
  SECUTITY_MODE_SET: 0x14,
  SECUTITY_MODE_GET: 0x15,
  MODE_MANAGMENT: 0x16,
  BASIC_MODE_SET: 0x16,
} as const;

/** Ends every frame and every line of text. No packed byte equals it. */
export const TERMINATOR = 0x0d;

const commands: ReadonlySet<number> = new Set(Object.values(CMD_TYPE));

/** A reply that begins with any other byte is text. */
export function isCommand(byte: number | undefined): boolean {
  return byte !== undefined && commands.has(byte);
}

/** The text that a search broadcasts. */
export const SERCH_CMD = "SEEK K480IP";

/** Sets the converter's baud rate to 230400: option 44 (COM-PORT-OPTION of RFC 2217), SET-BAUDRATE, the rate. */
export const INIT_MODEM_PAYLOAD = Uint8Array.of(0x2c, 0x01, 0x00, 0x03, 0x84, 0x00);

/** Wraps an option in a Telnet sub-negotiation, which network converters take out of the stream. */
export function fillNVTpacket(payload: Uint8Array): Uint8Array {
  return Uint8Array.of(0xff, 0xfa, ...payload, 0xff, 0xf0);
}

/** A packet id. A reply repeats the id of its request. */
export function getRandomPacketIdInt(): number {
  return Math.floor(Math.random() * 255);
}
