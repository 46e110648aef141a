/*
 * Starts the platform's own opener as a detached process whose end the server doesn't wait for.
 */
import { spawn } from "node:child_process";
import { Log } from "../utils/logger.ts";

const log = new Log("SERVER", undefined);

const commands: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  win32: ["cmd", "/c", "start", ""],
  darwin: ["open"],
  linux: ["xdg-open"],
};

/** Shows the address in the default browser of this machine. */
export function openBrowser(address: string): void {
  const command = commands[process.platform];
  if (!command) return;
  const [program, ...args] = command;
  const browser = spawn(program, [...args, address], { detached: true, stdio: "ignore" });
  // A missing program is reported by this event; without a listener it would be thrown and end the
  // server.
  browser.on("error", (error) => log.warn(error.message));
  browser.unref();
}
