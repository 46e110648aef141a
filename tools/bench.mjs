/*
 * Installs and builds first, then runs the benchmark from its source.
 */
import { build, install, runSource } from "./prepare.mjs";

install();
build();
await runSource("bench/run.ts");
