/*
 * One computer that keeps a server busy, from 127.0.0.2 alone: `node flood.mjs '{"port":5870,"path":"/version"}'`. It ends
 * by itself.
 */
import { connect } from "node:net";

const {
  port,
  connections,
  path,
  seconds,
  atOnce = 1,
  cookie = "",
  megabytes = 0,
} = JSON.parse(process.argv[2]);

/** Numbers take longer to read than texts. */
const body = megabytes && `[${"12345678,".repeat((megabytes * 1024 * 1024) / 9 - 1)}0]`;
const head = [
  `${body ? "POST" : "GET"} ${path} HTTP/1.1`,
  "Host: site",
  ...(cookie ? [`Cookie: ${cookie}`] : []),
  ...(body ? ["Content-Type: application/json", `Content-Length: ${body.length}`] : []),
];
const request = Buffer.from(`${head.join("\r\n")}\r\n\r\n${body || ""}`.repeat(atOnce));

/** Asks again as soon as an answer comes in, and dials again when it is hung up on. */
function keepAsking() {
  const socket = connect({ host: "127.0.0.1", port, localAddress: "127.0.0.2" });
  socket.setEncoding("latin1");
  socket.on("connect", () => socket.write(request));
  socket.on("data", (text) => {
    // Each answer is a record in JSON.
    if (text.endsWith("}")) socket.write(request);
  });
  socket.on("error", () => {});
  socket.on("close", () => setTimeout(keepAsking, 500));
}

for (let index = 0; index < connections; index++) keepAsking();
setTimeout(() => process.exit(), seconds * 1000);
