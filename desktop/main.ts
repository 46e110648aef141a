import { electronRuntime } from "./electronRuntime.ts";
import { Shell } from "./shell.ts";

// The runtime would tell it in a box that blocks the process, and with it the doors.
process.on("uncaughtException", (error) => console.error(error));

new Shell(electronRuntime).start();
