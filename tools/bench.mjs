import { install } from "./prepare.mjs";

install();
const { register } = await import("tsx/esm/api");
register();
await import("../bench/run.ts");
