import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi } from "vitest";

const ownKey = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgmUHiX/65k+hbn7kq
zXTjok7uNY2VtNgMc5RfXGJDK8ihRANCAARbVwqjZVTRb9RpOM5yfqyfv6705cbh
RFmdqgw8f31m9wzIGzpb8uzudSaRTFtpNwPjrPnn5ncGaoAPlM9L5dDy
-----END PRIVATE KEY-----`;

const certificate = `-----BEGIN CERTIFICATE-----
MIIBdjCCARugAwIBAgIUfYcpQHh9Pw6wQBZUkoPs363NFVAwCgYIKoZIzj0EAwIw
DzENMAsGA1UEAwwEc2l0ZTAgFw0yNjEyMzAxMDEzMjJaGA8yMTI2MTIwNjEwMTMy
MlowDzENMAsGA1UEAwwEc2l0ZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABFtX
CqNlVNFv1Gk4znJ+rJ+/rvTlxuFEWZ2qDDx/fWb3DMgbOlvy7O51JpFMW2k3A+Os
+efmdwZqgA+Uz0vl0PKjUzBRMB0GA1UdDgQWBBRVj8kFnRHRvmgFzXqlquCGI1Y7
EzAfBgNVHSMEGDAWgBRVj8kFnRHRvmgFzXqlquCGI1Y7EzAPBgNVHRMBAf8EBTAD
AQH/MAoGCCqGSM49BAMCA0kAMEYCIQDz+6vGB0eK+3FQCkzvtzt0fk5cmeFo6OPF
B1v/oE9GUwIhAMtvFIFuirKZqLjVTVnMIPACuV0yLx+din6tVJEWsim7
-----END CERTIFICATE-----`;

/** From now on web servers are to speak HTTPS, with a key that fits the certificate unless another one is given. */
export function askForHttps(key = ownKey): () => void {
  const folder = mkdtempSync(join(tmpdir(), "tessaro-certificate-"));
  const files = { PATH_HTTPS_KEY: join(folder, "key.pem"), PATH_HTTPS_CERTIFICATE: join(folder, "site.pem") };
  writeFileSync(files.PATH_HTTPS_KEY, key);
  writeFileSync(files.PATH_HTTPS_CERTIFICATE, certificate);
  for (const [name, value] of Object.entries({ PROTOCOL: "https", ...files })) vi.stubEnv(name, value);
  return () => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  };
}
