/*
 * Counts requests and renders that count with figures of the process and the machine as a small
 * HTML page. The counter lives in this module, so it starts at zero with each process and covers
 * only requests that pass through `countRequest`.
 */
import { cpus, freemem, loadavg, totalmem } from "node:os";
import type { RequestHandler } from "express";

let requests = 0;

export const countRequest: RequestHandler = (_request, _response, next) => {
  requests++;
  next();
};

/** How the server is doing. The start page shows it in a frame, which it keeps up to date. Elsewhere it reloads itself. */
export const statusPage: RequestHandler = (_request, response) => {
  const rows = facts().map(([name, value]) => `<tr><th scope="row">${name}</th><td>${value}</td></tr>`);
  response
    .type("html")
    .set("Refresh", "5")
    .send(`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Server status</title>
<script src="/theme.js"></script>
<style>
[data-theme="light"] { color-scheme: light }
[data-theme="dark"] { color-scheme: dark }
body { font: 16px system-ui, sans-serif; margin: 1.5rem }
th { text-align: left; font-weight: 600; padding: .25rem 2rem .25rem 0 }
</style>
</head>
<body><table>${rows.join("")}</table></body>
</html>`);
};

function facts(): [name: string, value: string][] {
  const { rss } = process.memoryUsage();
  // Node gives both times in microseconds, hence the division by a million below.
  const { user, system } = process.cpuUsage();
  // On Windows Node reports a load of zero.
  const [lastMinute = 0] = loadavg();
  return [
    ["Uptime", duration(process.uptime())],
    ["Processor time", duration((user + system) / 1_000_000)],
    ["Load of the machine", `${lastMinute.toFixed(2)} of ${cpus().length}`],
    ["Memory of the server", megabytes(rss)],
    ["Free memory of the machine", `${megabytes(freemem())} of ${megabytes(totalmem())}`],
    ["Requests", String(requests)],
  ];
}

function duration(seconds: number): string {
  const whole = Math.floor(seconds);
  // 3725 seconds give 1, 2 and 5, thus "01:02:05". Hours aren't wrapped into days: 100 of them
  // read "100:00:00".
  const clock = [whole / 3600, (whole / 60) % 60, whole % 60].map((part) =>
    String(Math.floor(part)).padStart(2, "0"),
  );
  return clock.join(":");
}

function megabytes(bytes: number): string {
  return `${Math.round(bytes / 1024 / 1024)} MB`;
}
