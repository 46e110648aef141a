/*
 * Runs the simulator from its sources, once its packages are there.
 */
import { install, runSource } from "./prepare.mjs";

install("server");
await runSource("simulator/cli.ts");
