/*
 * Installs and builds first, then prints the guide from its source.
 */
import { build, install, runSource } from "./prepare.mjs";

install();
build();
await runSource("tools/guide/print.ts");
