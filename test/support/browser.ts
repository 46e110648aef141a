import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { brotliDecompressSync } from "node:zlib";
import { type Browser, chromium } from "playwright-core";

const packed = resolve("node_modules/@sparticuz/chromium/bin");
const unpacked = resolve("node_modules/.chromium");

/** A browser for machines that have none: npm brings it for Linux, packed. Elsewhere it is Chrome that counts. */
export async function startBrowser(...more: string[]): Promise<Browser> {
  const { CHROMIUM_PATH: executablePath } = process.env;
  // Without a graphics processor its emulation takes more time than the pages.
  const args = ["--no-sandbox", "--disable-gpu", ...more];
  if (executablePath) return chromium.launch({ executablePath, args });
  if (process.platform !== "linux" || process.arch !== "x64")
    return chromium.launch({ channel: "chrome", args });
  if (!existsSync(unpacked)) unpack();
  const env = { ...process.env, LD_LIBRARY_PATH: join(unpacked, "lib"), FONTCONFIG_PATH: unpacked };
  return chromium.launch({ executablePath: join(unpacked, "chromium"), args, env });
}

/** Once for each installation, together with the fonts and the libraries that it needs. */
function unpack(): void {
  const folder = mkdtempSync(`${unpacked}.`);
  const read = (name: string) => brotliDecompressSync(readFileSync(join(packed, `${name}.br`)));
  for (const name of ["al2023.tar", "fonts.tar"])
    execFileSync("tar", ["-x", "-C", folder], { input: read(name) });
  writeFileSync(join(folder, "chromium"), read("chromium"), { mode: 0o755 });
  const fonts = `<fontconfig><dir>${unpacked}/fonts</dir><cachedir>${unpacked}/cache</cachedir></fontconfig>`;
  writeFileSync(join(folder, "fonts.conf"), fonts);
  try {
    renameSync(folder, unpacked);
  } catch {
    // Other tests have begun at the same time, and were quicker.
    rmSync(folder, { recursive: true });
  }
}
