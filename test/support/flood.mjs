/* One computer that keeps a server busy: `node flood.mjs <port> <connections> <path> <seconds>`, from 127.0.0.2 alone. */
import { connect } from "node:net";

const [port, connections, path, seconds] = process.argv.slice(2);
const request = `GET ${path} HTTP/1.1\r\nHost: site\r\nAccept-Encoding: gzip\r\n\r\n`;

/** Asks again as soon as an answer comes in, and dials again when it is hung up on. */
function keepAsking() {
  const socket = connect({ host: "127.0.0.1", port: Number(port), localAddress: "127.0.0.2" });
  let last = "";
  socket.setEncoding("latin1");
  socket.on("connect", () => socket.write(request));
  socket.on("data", (text) => {
    last = (last + text).slice(-7);
    // The end of a body, in pieces or of one line of JSON.
    if (last.endsWith("0\r\n\r\n") || last.endsWith("}")) socket.write(request);
  });
  socket.on("error", () => {});
  socket.on("close", () => setTimeout(keepAsking, 500));
}

for (let index = 0; index < Number(connections); index++) keepAsking();
setTimeout(() => process.exit(), Number(seconds) * 1000);
