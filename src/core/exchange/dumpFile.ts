import { isUtf8 } from "node:buffer";
import { createReadStream } from "node:fs";
import { tableImport } from "./tables.ts";

/** Bytes that are read, and become rows, at once: that holds the event loop for a few milliseconds. */
const PORTION = 64 * 1024;

/** In a dump all but the lists is short, and so is each row. */
const LONGEST_TEXT = 16 * 1024 * 1024;

const BYTE_ORDER_MARK = Buffer.from("\uFEFF");
const [QUOTE, BACKSLASH, COMMA, LIST, RECORD, LIST_END, RECORD_END] = Buffer.from('"\\,[{]}');

export type DumpedRow = Record<string, unknown>;

/**
 * A dump on the disk: one JSON object, `{"Employee":[{...},{...}],"Identifier":[...]}`. It can be longer than the longest
 * text, so that its rows are read in portions.
 */
export class DumpFile {
  private constructor(
    private readonly path: string,
    private readonly lists: ReadonlyMap<string, FoundList>,
  ) {}

  /** Reads the file once to see that it is whole. JSON of another kind, or of another program, is no dump. */
  static async open(path: string): Promise<DumpFile | undefined> {
    const { frame, lists } = await survey(path);
    const hasMark = frame.subarray(0, BYTE_ORDER_MARK.length).equals(BYTE_ORDER_MARK);
    const content = parse(frame.subarray(hasMark ? BYTE_ORDER_MARK.length : 0));
    if (typeof content !== "object" || content === null || Array.isArray(content)) return undefined;
    const named = Object.entries(content).flatMap(([name, value]): [string, FoundList][] => {
      const list = Array.isArray(value) && lists[value[0]];
      return list ? [[name, list]] : [];
    });
    const found = new Map(named);
    const isEmpty = Object.keys(content).length === 0;
    return isEmpty || tableImport.some((name) => found.has(name)) ? new DumpFile(path, found) : undefined;
  }

  has(name: string): boolean {
    return (this.lists.get(name)?.length ?? 0) > 0;
  }

  /** Whether all elements of a list can be rows. */
  isOfRecords(name: string): boolean {
    return this.lists.get(name)?.isOfRecords ?? false;
  }

  async *rows(name: string): AsyncGenerator<DumpedRow[]> {
    const list = new ListReader();
    const start = this.lists.get(name)?.start;
    for await (const bytes of createReadStream(this.path, { start, highWaterMark: PORTION })) {
      const { elements, end } = list.take(bytes);
      if (elements.length > 0) yield elements as DumpedRow[];
      if (end !== undefined) return;
    }
  }
}

interface FoundList {
  /** Where its first element begins. */
  start: number;
  length: number;
  isOfRecords: boolean;
}

/** Finds the lists, and what is left of the text when each of them holds nothing but its number. */
async function survey(path: string): Promise<{ frame: Buffer; lists: FoundList[] }> {
  const lists: FoundList[] = [];
  const nesting = new Nesting();
  let frame = Buffer.alloc(0);
  let reader: ListReader | undefined;
  let position = 0;
  for await (const bytes of createReadStream(path, { highWaterMark: PORTION }) as AsyncIterable<Buffer>) {
    for (let at = 0; at < bytes.length; ) {
      const list = lists.at(-1);
      if (reader && list) {
        const { elements, end } = reader.take(bytes.subarray(at));
        list.length += elements.length;
        list.isOfRecords &&= elements.every(isRecord);
        if (end === undefined) break;
        reader = undefined;
        at += end;
      }
      const start = at;
      while (at < bytes.length && !reader) {
        const byte = bytes[at++];
        if (byte === LIST && nesting.depth <= 1 && !nesting.isInText) reader = new ListReader();
        nesting.step(byte);
      }
      const parts = [frame, bytes.subarray(start, at)];
      if (reader) {
        parts.push(Buffer.from(String(lists.length)));
        lists.push({ start: position + at, length: 0, isOfRecords: true });
      }
      frame = Buffer.concat(parts);
      if (frame.length > LONGEST_TEXT) throw new Error("The file is no dump of a database.");
    }
    position += bytes.length;
  }
  return { frame, lists };
}

/** Makes the elements of a list out of its bytes, as they come. */
class ListReader {
  private readonly nesting = new Nesting();
  private isFirst = true;
  /** The bytes of an element that isn't complete. */
  private rest = Buffer.alloc(0);

  /** The elements that are complete now, and how many of the bytes the list still had when it has ended. */
  take(bytes: Buffer): { elements: unknown[]; end?: number } {
    const text = Buffer.concat([this.rest, bytes]);
    const known = this.rest.length;
    let complete: number | undefined;
    for (let at = known; at < text.length; at++) {
      const byte = text[at];
      if (this.nesting.depth === 0 && !this.nesting.isInText) {
        if (byte === COMMA) complete = at;
        if (byte === LIST_END || byte === RECORD_END)
          return { elements: this.parse(text.subarray(0, at), true), end: at - known };
      }
      this.nesting.step(byte);
    }
    this.rest = complete === undefined ? text : text.subarray(complete + 1);
    if (this.rest.length > LONGEST_TEXT) throw new Error("The file is no dump of a database.");
    return { elements: complete === undefined ? [] : this.parse(text.subarray(0, complete), false) };
  }

  private parse(text: Buffer, isLast: boolean): unknown[] {
    const elements = parse(Buffer.concat([Buffer.from("["), text, Buffer.from("]")])) as unknown[];
    const mayBeEmpty = this.isFirst && isLast;
    if (elements.length === 0 && !mayBeEmpty) throw noJson();
    this.isFirst = false;
    return elements;
  }
}

/** How deep the next byte of a JSON text lies in lists and records. */
class Nesting {
  depth = 0;
  isInText = false;
  private isEscaped = false;

  step(byte: number | undefined): void {
    if (this.isEscaped) this.isEscaped = false;
    else if (byte === QUOTE) this.isInText = !this.isInText;
    else if (this.isInText) this.isEscaped = byte === BACKSLASH;
    else if (byte === LIST || byte === RECORD) this.depth++;
    else if (byte === LIST_END || byte === RECORD_END) this.depth--;
  }
}

/** What isn't JSON is never quoted: it may be a password hash. */
function parse(bytes: Buffer): unknown {
  if (!isUtf8(bytes)) throw new Error("The file is not encoded in UTF-8.");
  try {
    return JSON.parse(bytes.toString());
  } catch {
    throw noJson();
  }
}

function noJson(): Error {
  return new Error("The file is no complete JSON.");
}

function isRecord(element: unknown): boolean {
  return typeof element === "object" && element !== null && !Array.isArray(element);
}
