// Runs the benchmarks one after the other, or those whose names are given, and prints each figure as a ratio to
// its limit. One file a benchmark: its default export measures and answers the figures.
import { readdirSync } from "node:fs";
import { basename } from "node:path";
import type { Figure } from "./figure.ts";

process.env.ENV_FILE = "bench";
process.env.LOG_LANGUAGE = "en";
process.env.ROOT_INITIAL_PASSWORD = "root password";
// What a new installation has. The modules read it when they are loaded.
process.env.CONVERTER_POLLING_INERVAL = "101";
process.env.ACCESS_GATE_WAY_LOG_LEVEL = "3";
for (const name of ["CONVERTER", "CONTROLLER", "CONTROLLER_MANAGER"]) process.env[`${name}_LOG_LEVEL`] = "2";

const wanted = process.argv.slice(2);
const names = readdirSync(new URL(".", import.meta.url))
  .filter((file) => file.endsWith(".bench.ts"))
  .map((file) => basename(file, ".bench.ts"))
  .filter((name) => wanted.length === 0 || wanted.includes(name));

// The system's own log lines would bury the figures.
const print = console.log;
console.log = () => {};

let aboveLimit = 0;
for (const name of names) {
  const { default: measure } = (await import(`./${name}.bench.ts`)) as { default: () => Promise<Figure[]> };
  for (const figure of await measure()) {
    const ratio = figure.value / figure.limit;
    if (!(ratio <= 1)) aboveLimit++;
    const amounts = `${round(figure.value)} of ${figure.limit} ${figure.unit}`;
    print(`${ratio <= 1 ? "ok  " : "OVER"} ${ratio.toFixed(2)}  ${name}: ${figure.name} (${amounts})`);
  }
}
print(aboveLimit === 0 ? "All figures are within their limits." : `${aboveLimit} above the limit.`);
process.exitCode = aboveLimit === 0 ? 0 : 1;

function round(value: number): number {
  return Number(value.toPrecision(3));
}
