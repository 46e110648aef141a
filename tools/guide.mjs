import { build, install } from "./prepare.mjs";

install();
build();
const { register } = await import("tsx/esm/api");
register();
await import("./guide/print.ts");
