import { install } from "./prepare.mjs";

install("server");
const { register } = await import("tsx/esm/api");
register();
await import("../simulator/cli.ts");
