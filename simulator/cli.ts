/*
 * Turns command line options into a running site and then hands that site to whoever is on
 * standard input. A terminal gets a conversation with a prompt, a pipe gets one JSON line for each
 * command, and both go through the same execute function. Errors of the options or of opening a
 * line end the process with one sentence and code 1, while errors of a command only become its
 * answer. The site keeps the process alive until quit, the end of the input or a signal.
 */
import { readFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { parseArgs } from "node:util";
import { execute } from "./commands.ts";
import { mixedControllers, type Site, startSite } from "./index.ts";

/** Where a server looks for one unless it is told otherwise. */
const PROXY_PORT = 25_001;

const HELP = `A simulated site: a converter with door controllers, for trying the server without hardware.

npm run simulator -- [options]

  --port <port>            of the converter, 11000 unless given; 0 takes any free one
  --host <address>         to listen on, 127.0.0.1 unless given
  --controllers <n>        1 to 104, 4 unless given
  --model <name>           of the converter: K480-WEB unless given, K480-Vantel for a serial one
  --sn <number>            its serial number, 214 unless given; its controllers get numbers of their own, too
  --version <text>         of its firmware, 3.0.75 unless given
  --serial                 open a serial line too
  --dial <host>:<port>     connect to a server that listens for converters
  --proxy <key>            stand behind a proxy server, too, on port 25001 of 127.0.0.1
  --search                 answer the network search of a server on another machine
  --help                   show this

At its prompt, help lists the commands. Piped in, one a line, each gives one line of JSON.
`;

// Stands below the constants because main reads them at once; the functions further down are
// hoisted.
try {
  await main();
} catch (error) {
  process.stderr.write(`${(error as Error).message}\n`);
  // Without an explicit exit, a site that had started before a later step failed would keep the
  // process running.
  process.exit(1);
}

async function main(): Promise<void> {
  const { values: options } = parseArgs({
    options: {
      port: { type: "string", default: "11000" },
      host: { type: "string" },
      controllers: { type: "string", default: "4" },
      model: { type: "string" },
      sn: { type: "string", default: "214" },
      version: { type: "string" },
      serial: { type: "boolean" },
      dial: { type: "string" },
      proxy: { type: "string" },
      search: { type: "boolean" },
      help: { type: "boolean" },
    },
  });
  if (options.help) {
    process.stdout.write(HELP);
    return;
  }
  // The greedy first group splits at the last colon: "::1:9000" gives host "::1" and port "9000".
  // Without the option nothing matches, and both stay undefined.
  const [, dialHost, dialPort] = /^(.+):(\d+)$/.exec(options.dial ?? "") ?? [];
  if (options.dial !== undefined && !dialHost) throw new Error("--dial takes <host>:<port>.");

  const serial = wholeNumber("--sn", options.sn, 1, 65_535);
  // Unless a host is given, the network search makes the site listen on all interfaces, since a
  // server on another machine has to reach it.
  const site = await startSite({
    port: wholeNumber("--port", options.port, 0, 65_535),
    host: options.host ?? (options.search ? "0.0.0.0" : "127.0.0.1"),
    model: options.model,
    serial,
    version: options.version,
    controllers: mixedControllers(wholeNumber("--controllers", options.controllers, 1, 104), serial),
  });
  // An explicit exit gives code 0 instead of a death by signal.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => process.exit());
  if (options.serial) await site.openSerial();
  if (dialHost) await site.dial(dialHost, wholeNumber("--dial", dialPort ?? "", 1, 65_535));
  if (options.proxy) await site.openProxy(options.proxy, PROXY_PORT);
  if (options.search) await site.answerSearch();
  else site.announce();

  if (process.stdin.isTTY) await talk(site);
  else await obey(site);
}

/** Talks with somebody at a terminal, who gets a prompt, and answers for reading. */
async function talk(site: Site): Promise<void> {
  // The state of the site comes first, so a simulator in the background shows it, too, before it
  // stops short of the prompt.
  const { text } = await execute(site, "site");
  process.stdout.write(`${text}\n`);
  // Returns without stopping the site, which goes on serving.
  if (isInBackground()) return;
  process.stdout.write("help lists the commands.\n");
  const prompt = createInterface({ input: process.stdin, output: process.stdout, prompt: "> " });
  prompt.prompt();
  for await (const line of prompt) {
    if (line.trim()) {
      // Messages of errors carry no full stop, as JSON answers hold them bare; here one is added.
      const answer = await execute(site, line).catch((error: Error) => ({ text: `${error.message}.` }));
      process.stdout.write(`${answer.text}\n`);
    }
    if (line.trim() === "quit") break;
    prompt.prompt();
  }
  // Reached after quit and also when the terminal ends the input.
  await site.stop();
}

/** Commands piped in: one line of JSON for each. Without any, the simulator runs until it is stopped. */
async function obey(site: Site): Promise<void> {
  // Blank lines don't count as input, so a pipe with nothing else in it leaves the site running.
  let hasInput = false;
  for await (const line of createInterface({ input: process.stdin })) {
    if (!line.trim()) continue;
    hasInput = true;
    // A failed command becomes an answer and the loop goes on. Awaiting each one keeps answers in
    // the order of the commands.
    const answer = await execute(site, line).then(
      ({ answer }) => ({ ok: true, ...answer }),
      (error: Error) => ({ ok: false, error: error.message }),
    );
    process.stdout.write(`${JSON.stringify(answer)}\n`);
    if (line.trim() === "quit") break;
  }
  if (hasInput) await site.stop();
}

/** Reading from a terminal that belongs to another job would suspend the simulator. */
function isInBackground(): boolean {
  if (process.platform !== "linux") return false;
  // The second field is the program's name in parentheses and may hold spaces, so everything up to
  // the last ") " goes first. What remains is state, parent, process group, session, terminal and
  // the terminal's foreground group, of which the third and sixth are taken.
  const [, , group, , , foregroundGroup] = readFileSync("/proc/self/stat", "utf8")
    .replace(/^.*\) /, "")
    .split(" ");
  return group !== foregroundGroup;
}

function wholeNumber(option: string, text: string, least: number, most: number): number {
  const value = /^\d+$/.test(text) ? Number(text) : Number.NaN;
  // Written as a negation so that NaN fails, too: "", "-1" and "4.5" all end here.
  if (!(value >= least && value <= most))
    throw new Error(`${option} takes a number from ${least} to ${most}.`);
  return value;
}
