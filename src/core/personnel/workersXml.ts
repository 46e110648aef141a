/*
 * Writes records as XML text and reads such text back into worker records. `element` calls itself:
 * a list becomes sibling elements, an object an element around its fields. On the way back values
 * arrive as text, and `typed` picks their type by the field's name. A numeric or boolean field
 * that is in neither `numbers` nor `flags` comes back as text.
 */
import { XMLParser } from "fast-xml-parser";
import type { CardRecord, WorkerRecord } from "./workerRecord.ts";

/* People as XML: an element for each field, named after it, and one for each card. */

type Fields = Record<string, unknown>;

const CARDS = "identifiers";

const numbers = new Set([
  "sex",
  "birthday",
  "state",
  "personalRate",
  "modeType",
  "length",
  "validFrom",
  "validTo",
  "active",
  "identifierTypeId",
]);
const flags = new Set(["inGroup", "isGuest", "isActiveInTheZone"]);

/**
 * XML parsers turn a bare carriage return into a line feed, so it goes out as a reference.
 */
const escapes: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", "\r": "&#13;" };
const unfitForXml = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu;

export function element(name: string, value: unknown, indent = ""): string {
  if (Array.isArray(value)) return value.map((item) => element(name, item, indent)).join("\n");
  if (value instanceof Date) return element(name, value.toISOString(), indent);
  if (typeof value === "object" && value !== null) {
    // An empty list would join to an empty text and leave a blank line between the elements.
    const children = Object.entries(value)
      .filter(([, child]) => !Array.isArray(child) || child.length > 0)
      .map(([name, child]) => element(name, child, `${indent}    `));
    return [`${indent}<${name}>`, ...children, `${indent}</${name}>`].join("\n");
  }
  const text = String(value ?? "").replace(unfitForXml, "");
  return `${indent}<${name}>${text.replace(/[&<>\r]/g, (character) => escapes[character] ?? "")}</${name}>`;
}

const parser = new XMLParser({
  // Blanks and zeros in front belong to the values.
  parseTagValue: false,
  trimValues: false,
  htmlEntities: true,
  // An element that occurs once would otherwise come as a bare value, not as a list of one.
  isArray: (name) => name === "worker" || name === CARDS,
});

export function workersOfXml(xml: string): WorkerRecord[] {
  const { root } = parser.parse(xml, true) as { root?: { worker?: (Fields | string)[] } };
  return (root?.worker ?? []).map((worker) => {
    // A worker without child elements comes as a text, and gives a record with nothing but an
    // empty card list.
    const { [CARDS]: cards = [], ...fields } = typeof worker === "object" ? worker : {};
    return { ...valuesOf(fields), [CARDS]: (cards as Fields[]).map(valuesOf) as unknown as CardRecord[] };
  });
}

/** The blanks between the elements come as a text of their own. */
function valuesOf({ "#text": _blanks, ...fields }: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).map(([name, text]) => [name, typed(name, text)]));
}

function typed(name: string, text: unknown): unknown {
  if (!numbers.has(name) && !flags.has(name)) return text;
  // Null was written as an empty element, and `Number("")` would make it 0.
  if (text === "") return null;
  return numbers.has(name) ? Number(text) : text === "true";
}
