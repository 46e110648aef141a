import { generateKeyPairSync } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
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

const certificate = `-----BEGIN CERTIFICATE-----
MIIBdTCCARugAwIBAgIUVn2CPhPWHBi+KBsRsGvJmJ6FTH8wCgYIKoZIzj0EAwIw
DzENMAsGA1UEAwwEc2l0ZTAgFw0yNjEyMzAwOTMxMzBaGA8yMTI2MTIwNjA5MzEz
MFowDzENMAsGA1UEAwwEc2l0ZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABIx3
4i5Mswd/xW0SwTwSpINoTS6W6Sa5WR4g0ubB/D1rGaFbh+jVi1Veb0rlYLha4apr
gEpumlhysOqDdt04mnmjUzBRMB0GA1UdDgQWBBQn7hiMs4SZBBL5esbt7uGnsuTj
6zAfBgNVHSMEGDAWgBQn7hiMs4SZBBL5esbt7uGnsuTj6zAPBgNVHRMBAf8EBTAD
AQH/MAoGCCqGSM49BAMCA0gAMEUCIFynfFV1xT58EMvD5zXE/L8OBBlllzREm5Cp
aVXqkotaAiEAsw0gsmrOVVElyS0/x1ZLsnswfC4ao+4D5wPsKT/CF6c=
-----END CERTIFICATE-----`;

test("a key of another certificate is none: the site is served over HTTP", () => {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-certificate-"));
  const { privateKey } = generateKeyPairSync("ec", { namedCurve: "prime256v1" });
  const files = { PATH_HTTPS_KEY: join(folder, "key.pem"), PATH_HTTPS_CERTIFICATE: join(folder, "site.pem") };
  writeFileSync(files.PATH_HTTPS_KEY, privateKey.export({ type: "pkcs8", format: "pem" }));
  writeFileSync(files.PATH_HTTPS_CERTIFICATE, certificate);
  for (const [name, value] of Object.entries({ PROTOCOL: "https", ...files })) vi.stubEnv(name, value);
  expect(createSite(() => {}, new Log("SERVER", 1)).protocol).toBe("http");
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
