import { withoutDots } from "../../utils/withoutDots.ts";
import { IdentifierModeFlags } from "../vantelTypes.ts";
import { emMarineNumber } from "./cardCell.ts";
import { leftOutOf, type ReadSheet } from "./sheetReader.ts";
import { type CardRecord, type FileRecord, newCard } from "./workerRecord.ts";

/* A sheet of Pellion has a row for each card, and can name the same person in several. */

interface Card {
  /** The person's number there. */
  person: string;
  /** Empty on the row of somebody without a card, where the file can have zeros. */
  number: string;
  pin: string;
  fullName: string;
  comment: string;
}

interface Person {
  cards: Card[];
  /** The newest comes first. */
  comments: string[];
}

/** They come between the PIN and the name, counted from 0. */
const UNREAD = [3, 4, 5];

const fixed = { shortName: "", accessTypeSource: "department", isGuest: false, state: 1 };

/** There is no answer when the columns are separated by something else. */
export function workersOfPellion(sheet: ReadSheet): FileRecord[] | undefined {
  const { workers } = sheet;
  if (workers.length > 0 && workers.every(([row]) => row?.cells.length === 1)) return undefined;
  const { people, leftOut } = peopleOf(workers.map(([row]) => cardOf(row?.cells.map(String) ?? [])));
  return [
    ...people.map(({ cards, comments }, place) => ({
      ...fixed,
      fullName: cards[0]?.fullName || `#${cards[0]?.person || place}`,
      description: comments.join("; "),
      identifiers: cards.filter(({ number }) => number !== "").map(identifierOf),
    })),
    ...leftOut.map(({ fullName, number: doubledCard }) => ({ fullName, doubledCard })),
    ...leftOutOf(sheet, UNREAD),
  ];
}

function cardOf(cells: readonly string[]): Card {
  const [person = "", number = "", pin = "", , , , fullName = "", comment = ""] = cells;
  return {
    person,
    number: /[^0,\s]/.test(number) ? withoutBlanks(number) : "",
    pin: withoutBlanks(pin),
    fullName: withoutBlanks(fullName) && fullName,
    comment,
  };
}

/** Puts the cards of one name together. A card that is there already is left out, and with it whoever has no other. */
function peopleOf(cards: readonly Card[]): { people: Person[]; leftOut: Card[] } {
  const people: Person[] = [];
  const left = new Map<string, Card>();
  // Under each card and each name stands the place of the first who has it.
  const holders = new Map<string, number>();
  const namesakes = new Map<string, number>();
  for (const card of cards) {
    const name = withoutDots(withoutBlanks(card.fullName));
    const place = namesakes.get(name) ?? people.length;
    const holder = holders.get(card.number) ?? people.length;
    if (name && holder < people.length && holder <= place) {
      left.set(name, card);
      continue;
    }
    people[place] ??= { cards: [], comments: [] };
    people[place].cards.push(card);
    if (card.comment) people[place].comments.unshift(card.comment);
    if (name) namesakes.set(name, place);
    if (card.number) holders.set(card.number, Math.min(holder, place));
  }
  return { people, leftOut: [...left].flatMap(([name, card]) => (namesakes.has(name) ? [] : card)) };
}

function identifierOf({ number, pin }: Card): CardRecord {
  const pinCode = pin === "" ? null : Number(pin);
  return { ...newCard(emMarineNumber(number) ?? number), modeType: IdentifierModeFlags.SHORT, pinCode };
}

function withoutBlanks(text: string): string {
  return text.replace(/\s/g, "");
}
