/*
 * Installs and builds before the import, which loads the built server.
 */
import { join } from "node:path";
import { build, install, root } from "./prepare.mjs";

install("server");
build();
process.env.APP_DATA_DIR ||= join(root, "data");
await import("../build/bin/www.js");
