/*
 * Holds the commands of the simulator as a table and carries out one line of text against a site.
 * A line is split into words, the first picks the command, and the usage text decides how many
 * others it takes. The command's run then changes or reads the site and gives a plain object,
 * which its show turns into text, so one call serves both JSON and terminal. Wrong input is thrown
 * as an error, whose message has no full stop. Numbers of controllers, cells and counts are
 * decimal; access bytes, blocks and addresses are hexadecimal.
 */
import { writeFileSync } from "node:fs";
import type { Card } from "./cards.ts";
import type { Controller, ControllerStatus } from "./controller.ts";
import { FAULTS } from "./faults.ts";
import { nextVersion } from "./firmware/rom.ts";
import type { JournalRecord } from "./journal.ts";
import type { Site } from "./site.ts";

/** One command of the prompt: what it does, and how its answer reads in a terminal. */
interface Command<Answer extends object = object> {
  /**
   * More than help text: execute takes the command's name and the number of its words from it, so
   * a change here changes what is accepted.
   */
  readonly usage: string;
  readonly about: string;
  /**
   * Gets the words as typed; the count has been checked, the contents have not. Optional words may
   * be undefined, hence the defaults in the commands.
   */
  run(site: Site, ...words: string[]): Answer | Promise<Answer>;
  show(answer: Answer): string;
}

type Event = { controller: number } & JournalRecord;
type Status = { controller: number; serial: number } & ControllerStatus;

const DONE = () => "Done.";

const commands: Command[] = [
  define({
    usage: "badge <controller> <card> in|out",
    about: "hold a card to the reader",
    run: (site, name = "", card = "", direction = "") => {
      // Checked before the controller is looked up, so a wrong direction leaves no record in the
      // journal.
      if (direction !== "in" && direction !== "out") throw new Error("The direction is in or out");
      return { result: controller(site, name).badge(card, direction) };
    },
    show: ({ result }) => `The card is ${result}.`,
  }),
  define({
    usage: "put <controller> <card> [<access byte>]",
    about: "store a card; FF, unless given, always admits",
    run: (site, name = "", card = "", access = "FF") => ({
      cell: controller(site, name).put(card, hexadecimal(access, 0xff)),
    }),
    show: ({ cell }) => `The card is in cell ${cell}.`,
  }),
  define({
    usage: "fire <controller> on|off",
    about: "switch the fire input",
    run: (site, name = "", state = "") => {
      if (state !== "on" && state !== "off") throw new Error("The fire input is on or off");
      controller(site, name).fire(state === "on");
      return {};
    },
    show: DONE,
  }),
  define({
    usage: "offline [<controller>]",
    about: "take a controller off the bus, or cut the converter's lines",
    // Without a controller this acts on the converter itself, which is asynchronous; the promise
    // lets execute wait until its lines are cut.
    run: async (site, name) => {
      if (name) controller(site, name).offline();
      else await site.offline();
      return {};
    },
    show: DONE,
  }),
  define({
    usage: "online [<controller>]",
    about: "bring it back",
    run: async (site, name) => {
      if (name) controller(site, name).online();
      else await site.online();
      return {};
    },
    show: DONE,
  }),
  define({
    usage: "restart <controller>",
    about: "cut its power for a moment",
    run: (site, name = "") => {
      controller(site, name).restart();
      return {};
    },
    show: DONE,
  }),
  define({
    usage: "cards <controller>",
    about: "list the stored cards",
    run: (site, name = "") => ({ cards: controller(site, name).cards() }),
    show: ({ cards }) => table(cards.map(showCard), "No cards."),
  }),
  define({
    usage: "memory [<controller> [<block> <bank> <address> <size>]]",
    about: "show the settings, or bytes: memory 2 A0 0 00C0 96",
    run: (site, name, ...place) => {
      // Any word after the controller asks for bytes, and readBytes then insists on all four.
      // Otherwise the answer is the settings of one controller or of all.
      if (place.length > 0) return { bytes: readBytes(controller(site, name ?? ""), place) };
      const shown = name ? [controller(site, name)] : site.controllers;
      return {
        controllers: shown.map((one) => ({ controller: one.address, serial: one.serial, ...one.status })),
      };
    },
    // Only a missing value falls through to the settings; an empty string of bytes is still shown
    // as such.
    show: ({ bytes, controllers }) => bytes ?? (controllers ?? []).map(showStatus).join("\n"),
  }),
  define({
    usage: "events [<controller>]",
    about: "list the journal, the oldest record first",
    run: (site, name) => {
      const shown = name ? [controller(site, name)] : site.controllers;
      return {
        events: shown.flatMap((one) => one.events().map((event) => ({ controller: one.address, ...event }))),
      };
    },
    show: ({ events }) => table(events.map(showEvent), "No events."),
  }),
  define({
    usage: "wear <controller> <cell>",
    about: "wear out a card cell: writes to it are answered with an error",
    run: (site, name = "", cell = "") => {
      // The set belongs to the controller and is consulted on each bus write. None of the commands
      // takes a cell out again, and put and badge work on it as before.
      controller(site, name).wornCells.add(decimal(cell));
      return {};
    },
    show: DONE,
  }),
  define({
    usage: "spoil <controller> <address>",
    about: "spoil a journal record as events shows it: reads of it are answered with an error",
    run: (site, name = "", address = "") => {
      // Takes the offset that events prints, such as 0008, and not the position in the list.
      controller(site, name).spoiltRecords.add(hexadecimal(address, 0xffff));
      return {};
    },
    show: DONE,
  }),
  define({
    usage: "fault <kind> [<n> [<every>]]",
    about: `spoil the next answer, or n of them, each after so many: ${FAULTS.join(", ")}`,
    run: (site, name, times = "1", every = "1") => {
      const kind = FAULTS.find((one) => one === name);
      if (!kind) throw new Error(`The faults are ${FAULTS.join(", ")}`);
      // An interval of 0 is raised to 1; the number of times is passed on as typed.
      site.fault(kind, { times: decimal(times), every: Math.max(decimal(every), 1) });
      return {};
    },
    show: DONE,
  }),
  define({
    usage: "rom <file> [<controller>]",
    about: "write a file with new firmware for the converter or a controller",
    run: (site, file = "", name) => {
      // The site and a controller both offer rom and firmware, so the rest needs no distinction.
      const device = name ? controller(site, name) : site;
      // Replaces a file that exists. A path with spaces can't be given, as the line is split at
      // them.
      writeFileSync(file, device.rom());
      return { file, version: nextVersion(device.firmware.version) };
    },
    show: ({ file, version }) => `Version ${version} is in ${file}.`,
  }),
  define({
    usage: "site",
    about: "show the lines and the controllers",
    run: (site) => ({
      port: site.port,
      mode: site.mode,
      lines: site.lines.map(({ kind, place }) => ({ kind, place })),
      controllers: site.controllers.map(({ address, serial, type, cells, absence }) => ({
        address,
        serial,
        type: hex(type, 2),
        cells,
        state: absence ?? "online",
      })),
    }),
    show: ({ lines, controllers }) =>
      table([
        ...lines.map(({ kind, place }) => `${kind.padEnd(12)} ${place}`),
        ...controllers.map(
          ({ address, serial, type, cells, state }) =>
            `controller ${String(address).padEnd(3)} S/N ${serial}, type ${type}, ${cells} cells, ${state}`,
        ),
      ]),
  }),
  define({
    usage: "help",
    about: "list the commands",
    // Refers to the table it stands in, which works because it runs only after the table is
    // complete.
    run: () => ({ commands: commands.map(({ usage, about }) => ({ usage, about })) }),
    show: ({ commands }) => table(commands.map(({ usage, about }) => `${usage.padEnd(56)} ${about}`)),
  }),
  define({ usage: "quit", about: "stop the simulator", run: () => ({}), show: () => "Bye." }),
];

/** Carries out one line. Gives the answer and how it reads; throws an error with a plain sentence. */
export async function execute(site: Site, line: string): Promise<{ answer: object; text: string }> {
  // A blank line yields an empty name and ends in the error below, so callers skip blank lines
  // themselves.
  const [name, ...words] = line.trim().split(/\s+/);
  const command = commands.find(({ usage }) => usage.split(" ")[0] === name);
  if (!command) throw new Error(`There is no command ${name}; help lists them`);
  // Counts the pieces of the usage after the name. For "fault <kind> [<n> [<every>]]" that is 3.
  const most = command.usage.split(" ").length - 1;
  // Cuts the usage at the first optional word: "fault <kind>" leaves 1, and "events" leaves 0.
  // Optional words must therefore come last.
  const least = command.usage.replace(/ \[.*/, "").split(" ").length - 1;
  if (words.length < least || words.length > most) throw new Error(`Write ${command.usage}`);
  const answer = await command.run(site, ...words);
  return { answer, text: command.show(answer) };
}

/**
 * Lets the compiler infer the answer of each command, so that its run and show must agree, and
 * then drops that type to fit all into one array. The cast holds as long as show gets only what
 * the run of the same command gave, as in execute.
 */
function define<Answer extends object>(command: Command<Answer>): Command {
  return command as unknown as Command;
}

function controller(site: Site, name: string): Controller {
  // A missing name arrives as an empty string and ends as "Nothing is no number".
  return site.controller(decimal(name));
}

function readBytes(from: Controller, [block = "", bank = "", address = "", size = ""]: string[]): string {
  // Words fill up from the left, so if the size is there, the other three are, too.
  if (!size) throw new Error("Write memory <controller> <block> <bank> <address> <size>");
  const start = hexadecimal(address, 0xffff);
  const bytes = from.memory(hexadecimal(block, 0xff), decimal(bank));
  // The end is cut off at the end of the bank, so a range that runs over it gives fewer bytes and
  // no error. A size of 3 gives six digits, such as 1E1E1E.
  return bytes.toString("hex", start, start + decimal(size)).toUpperCase();
}

function decimal(text: string): number {
  // Refuses signs, fractions and blanks, which Number alone would accept.
  if (!/^\d+$/.test(text)) throw new Error(`${text || "Nothing"} is no number`);
  return Number(text);
}

function hexadecimal(text: string, most: number): number {
  // The pattern comes first because parseInt stops quietly at the first odd character and would
  // read "1G" as 1. A leading 0x is allowed: "0x1F" and "1F" both give 31.
  const value = /^(0x)?[\da-f]+$/i.test(text) ? Number.parseInt(text, 16) : Number.NaN;
  // The negation also catches NaN.
  if (!(value <= most))
    throw new Error(`${text || "Nothing"} is no hexadecimal number up to ${hex(most, 2)}`);
  return value;
}

function hex(value: number, digits: number): string {
  return value.toString(16).toUpperCase().padStart(digits, "0");
}

function table(lines: string[], otherwise = ""): string {
  return lines.length > 0 ? lines.join("\n") : otherwise;
}

function showCard({ cell, number, access, raw }: Card): string {
  return `${String(cell).padStart(5)}  ${number.padEnd(12)}  access ${access}  ${raw}`;
}

function showStatus(status: Status): string {
  // Already in seconds; the controller has divided its tenths.
  const [open, wait, close] = status.lockTimes;
  return table([
    `controller ${status.controller}, S/N ${status.serial}`,
    `  lock times   open ${open} s, wait for opening ${wait} s, wait for closing ${close} s`,
    `  clock        ${status.clock.replace("T", " ")}`,
    `  modes        ${status.blockMode}, security ${status.security ? "on" : "off"}, evacuation ${status.evacuation ? "on" : "off"}, lock ${status.lockReleased ? "released" : "shut"}`,
    `  pointers     events ${hex(status.eventWritePointer, 4)} written, ${hex(status.eventReadPointer, 4)} read, cards ${hex(status.cardWritePointer, 4)}`,
  ]);
}

/**
 * Keyed by the first byte of a record in upper-case hexadecimal. The entry for 26 gives way in
 * showEvent to a text that tells on from off.
 */
const EVENT_NAMES: Record<string, string> = {
  "02": "unknown card, in",
  "03": "unknown card, out",
  "04": "admitted, in",
  "05": "admitted, out",
  "06": "denied, in",
  "07": "denied, out",
  "08": "opened by the server, in",
  "09": "opened by the server, out",
  "14": "restart",
  "26": "evacuation",
  "55": "card",
};

function showEvent({ controller, address, raw }: Event): string {
  const code = raw.slice(0, 2);
  // The last five bytes of eight: 0400C00318080509 reads as 03-18 08:05:09.
  const [month, day, hours, minutes, seconds] = raw.slice(6).match(/../g) ?? [];
  // A card record holds the card's code where the others hold the time.
  const time = code === "55" ? "" : `${month}-${day} ${hours}:${minutes}:${seconds}`;
  // Compares digits as text, which works since both have four upper-case ones. The words 0000 and
  // 0002 mark the end of evacuation, 0901 and 0303 its beginning.
  const what = code === "26" ? `evacuation ${raw.slice(2, 6) < "0100" ? "off" : "on"}` : EVENT_NAMES[code];
  return `${String(controller).padStart(3)}  ${hex(address, 4)}  ${raw}  ${time.padEnd(14)}  ${what ?? ""}`;
}
