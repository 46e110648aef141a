/*
 * What the desktop readers send: after the hello a banner with the model and its serial number, then a line for each
 * card, such as "Em-Marine[5A00] 090,12345".
 */

/** The words by which a banner tells the model, and the text that the dictionary has for it. */
const models = [
  { word: "ADAPTER", text: "extReaderR8", isMifare: false },
  { word: "R8USB-MIFARE", text: "extReaderR8MF", isMifare: true },
  { word: "R-8_USB-MF-I", text: "extReaderR8MFI", isMifare: true },
] as const;

export type ReaderModel = (typeof models)[number];

export function readBanner(unit: string): { model: ReaderModel; serial: string } | undefined {
  const model = models.find(({ word }) => unit.includes(word));
  const [, serial] = /S\/N:(.*) /.exec(unit) ?? [];
  return model && serial !== undefined ? { model, serial: serial.trim() } : undefined;
}

interface CardLine {
  /** The bytes in the brackets. */
  bytes: readonly number[];
  /** What stands behind the first blank. */
  rest: string;
  model: ReaderModel | undefined;
}

/** The three bytes of a card number, the highest first. */
type CardBytes = [number, number, number];

/** The first kind that a unit contains is taken. */
const kinds: Record<string, (line: CardLine) => CardBytes | undefined> = {
  Mifare: ({ bytes, model }) => {
    const isTurned = bytes.length === 7 && !model?.isMifare;
    const [low, middle, high] = isTurned ? bytes.slice(4) : bytes;
    return low === undefined || middle === undefined || high === undefined ? undefined : [high, middle, low];
  },
  "Em-Marine": facilityAndNumber,
  HID: ({ bytes, rest }) => {
    const [, number] = /^\s*(\d+)\s*$/.exec(rest) ?? [];
    return number ? bytesOf(bytes.at(-1) ?? 0, Number(number)) : undefined;
  },
  DALLAS: facilityAndNumber,
};

function facilityAndNumber({ rest }: CardLine): CardBytes | undefined {
  const [, facility, number] = /^\s*(\d+),(\d+)\s*$/.exec(rest) ?? [];
  return facility && number ? bytesOf(Number(facility), Number(number)) : undefined;
}

const bytesOf = (high: number, number: number): CardBytes =>
  [high, number >> 8, number].map(lowByte) as CardBytes;

const lowByte = (value: number) => value & 0xff;

/** The number of the card that a unit tells of, as six hexadecimal digits. */
export function readCard(unit: string, model?: ReaderModel): string | undefined {
  const kind = Object.keys(kinds).find((word) => unit.includes(word));
  if (!kind) return undefined;
  const line = unit.split("\r\n").find((text) => text.includes(kind)) ?? "";
  // A DALLAS line may have its brackets before the word.
  const bracketed = kind === "DALLAS" ? unit : line.slice(line.indexOf(kind));
  const [, digits] = /\[([^\]]*)\]/.exec(bracketed) ?? [];
  if (digits === undefined) return undefined;
  const pairs = digits.replaceAll(/[^\da-f]/gi, "").match(/../g) ?? [];
  const bytes = pairs.map((pair) => Number.parseInt(pair, 16));
  const rest = line.slice(line.indexOf(" ") + 1 || line.length);
  const card = kinds[kind]?.({ bytes, rest, model });
  return card
    ?.map((byte) => byte.toString(16).padStart(2, "0"))
    .join("")
    .toUpperCase();
}
