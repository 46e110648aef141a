import type { IncomingHttpHeaders } from "node:http";
import os from "node:os";
import { crc32 } from "node:zlib";
import type { Models } from "../models/registry.ts";
import { APP_VERSION } from "./global.ts";
import type { Core } from "./registry.ts";
import { getBrowserData } from "./systemInfo/browser.ts";
import { describeDevices } from "./systemInfo/devices.ts";
import { getHardware } from "./systemInfo/hardware.ts";

export * as sysInfoSnapshot from "./systemInfo/sysInfoSnapshot.ts";
export { sendTelemetry } from "./systemInfo/telemetry.ts";

/** What the server runs on, and how much it manages. */
export async function buildSnapshot(models: Models, { DeviceManager }: Core, headers: IncomingHttpHeaders) {
  const { fingerprint, identity } = await getHardware();
  const fp = fingerprint.toString("base64");
  return {
    id: Math.abs(crc32(fp) | 0),
    fp,
    fpInfo: identity,
    osInfo: describeSystem(headers),
    diskInfo: identity.hdds,
    dbInfo: {
      ...describeDatabase(models),
      ...describeDevices(DeviceManager?.converter),
      ...(await countRows(models)),
    },
    file: process.execPath,
    version: APP_VERSION,
    browser: getBrowserData(headers["user-agent"]),
  };
}

function describeSystem(headers: IncomingHttpHeaders) {
  const { cookie, authorization, "proxy-authorization": proxy, ...browser } = headers;
  return {
    platform: os.platform(),
    version: os.version(),
    release: os.release(),
    arch: os.arch(),
    cpus: os.cpus(),
    totalmem: os.totalmem(),
    freemem: os.freemem(),
    userinfo: describeAccount(),
    /** In seconds, as the time zones have it. */
    utcOffset: -new Date().getTimezoneOffset() * 60,
    node: [process.release.name, process.versions.node, os.platform()].join("-"),
    browser,
  };
}

/** In many containers the account has a number and no name, which Node.js takes for an error. */
function describeAccount(): Partial<os.UserInfo<string>> {
  try {
    return os.userInfo();
  } catch {
    return { uid: process.getuid?.(), gid: process.getgid?.() };
  }
}

function describeDatabase({ connection: { engine } }: Models) {
  return { dbtype: engine.dialect, dbfile: engine.dialect === "sqlite" ? engine.storage : null };
}

async function countRows({ Employee, Department, Identifier, ControllerEvent }: Models) {
  const [empnum, depnum, idnum, evnum] = await Promise.all([
    Employee.table.count(),
    Department.table.count(),
    Identifier.table.count(),
    ControllerEvent.table.count(),
  ]);
  return { empnum, depnum, idnum, evnum };
}
