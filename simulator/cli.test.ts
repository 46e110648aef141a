/*
 * Starts the simulator as a process of its own and checks what a caller sees: its output lines,
 * its error text and its exit code. One helper feeds it commands and waits for the end; the last
 * test needs it running, so it spawns it directly and looks at the port from outside. The child
 * loads the TypeScript source through tsx, so no build comes first.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { startSite } from "./index.ts";

function start(...options: string[]) {
  return spawn(process.execPath, ["--import", "tsx", "simulator/cli.ts", ...options]);
}

async function run(options: string[], input = "") {
  const simulator = start(...options);
  simulator.stdin.end(input);
  // All three waits begin together: a pipe that nobody reads could stall the child, and an exit
  // before the listener is there would be missed.
  const [output, errors, [code]] = await Promise.all([
    text(simulator.stdout),
    text(simulator.stderr),
    once(simulator, "exit"),
  ]);
  return { code, errors, answers: output.split("\n").filter(Boolean) };
}

test("obeys piped commands with one line of JSON each", async () => {
  // The blank line gets no answer, and the failing last command changes neither the exit code nor
  // the error output.
  const commands =
    "put 2 1A2B3C\nbadge 2 1A2B3C in\n\nevents 2\ncards 2\nmemory 4683 A0 0 0000 3\nbadge 9 1 in\n";
  const { code, errors, answers } = await run(["--port", "0"], commands);
  expect({ code, errors }).toEqual({ code: 0, errors: "" });
  expect(answers.map((line) => JSON.parse(line))).toEqual([
    { ok: true, cell: 0 },
    { ok: true, result: "admitted" },
    {
      ok: true,
      events: [
        { controller: 2, address: 0, raw: "55003C2B1A000000" },
        { controller: 2, address: 8, raw: expect.stringMatching(/^0400C0\d{10}$/) },
      ],
    },
    { ok: true, cards: [{ cell: 0, number: "1A2B3C", access: "FF", raw: "3C2B1A00000020FF" }] },
    { ok: true, bytes: "1E1E1E" },
    { ok: false, error: "There is no controller 9" },
  ]);
});

test("says in one sentence that its port is in use", async () => {
  const site = await startSite();
  expect(await run(["--port", String(site.port)])).toEqual({
    code: 1,
    errors: `Port ${site.port} is in use by another program.\n`,
    answers: [],
  });
  await site.stop();
});

test("runs without any input until it is stopped", async () => {
  const probe = await startSite();
  // Leaves a port number that was free a moment ago and that the test knows in advance.
  await probe.stop();
  const simulator = start("--port", String(probe.port));
  simulator.stdin.end();
  await expect.poll(() => isListening(probe.port), { timeout: 10_000 }).toBe(true);
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(await isListening(probe.port)).toBe(true);
  simulator.kill();
  // The simulator catches the signal and exits by itself, hence code 0 and no signal name.
  expect(await once(simulator, "exit")).toEqual([0, null]);
});

function isListening(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, "127.0.0.1", () => resolve(true));
    socket.on("error", () => resolve(false));
    socket.on("connect", () => socket.destroy());
  });
}
