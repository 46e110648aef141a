import { type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";

/** Holds the terminal open for as long as this process lives. */
const HOLD = `stty raw -echo; tty; while kill -0 ${process.pid} 2>/dev/null; do sleep 5; done`;

/** A pseudo-terminal, carried by the program `script`. The first that comes out of it is its path. */
export function openTerminal(): ChildProcessByStdio<Writable, Readable, null> {
  // The user's shell may be no ordinary one, or begin with a complaint of a language that isn't installed.
  const env = { ...process.env, SHELL: "/bin/sh", LC_ALL: "C" };
  return spawn("script", ["-qfc", HOLD, "/dev/null"], { stdio: ["pipe", "pipe", "ignore"], env });
}
