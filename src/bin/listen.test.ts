/*
 * Checks the steps around listening with real sockets: clearing a leftover pipe, probing an
 * endpoint, and choosing the protocol. Failures to listen are expected as returned errors, not as
 * rejections.
 */
import { generateKeyPairSync } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { askForHttps } from "../../test/support/https.ts";
import { Log } from "../utils/logger.ts";
import { createServer as createSite, failureToListen, removeDeadPipe } from "./listen.ts";

test("of all files only a pipe that nobody listens on makes way", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-pipe-"));
  const [dead, live, other] = ["dead", "live", "other"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(other, "");
  const killed = createServer().listen(live);
  await once(killed, "listening");
  // Closing a server unlinks the path it was bound to. Renamed first, the socket file survives
  // with no listener, as after a kill, and the path "live" is free for the second server.
  renameSync(live, dead);
  killed.close();
  const server = createServer().listen(live);
  await once(server, "listening");
  for (const path of [dead, live, other]) await removeDeadPipe(path);
  expect([dead, live, other].map(existsSync)).toEqual([false, true, true]);
  expect(await failureToListen(live)).toMatchObject({ code: "EADDRINUSE" });
  server.close();
  rmSync(folder, { recursive: true });
});

test("a port that no machine has is a reason, not a crash", async () => {
  // Ports end at 65535, so listen() throws at once instead of emitting an error; the probe has to
  // catch both.
  expect(await failureToListen(99_999)).toMatchObject({ code: "ERR_SOCKET_BAD_PORT" });
});

test("a key of another certificate is none: the site is served over HTTP", () => {
  // A freshly generated key pair matches no existing certificate.
  const { privateKey } = generateKeyPairSync("ec", { namedCurve: "prime256v1" });
  const stop = askForHttps(privateKey.export({ type: "pkcs8", format: "pem" }) as string);
  const warn = vi.fn();
  expect(createSite(() => {}, new Log("SERVER", 1), warn).protocol).toBe("http");
  expect(warn).toHaveBeenCalledExactlyOnceWith("HTTPS_CERTIFICATE_ERROR");
  stop();
});
