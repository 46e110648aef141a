import type { Request } from "express";
import { LineType } from "../../core/vantelTypes.ts";
import type { NewConverter } from "../../models/converter.ts";
import { naturalNumber } from "../../utils/numbers.ts";
import { anything, maybeText, oneOf, optional, orNull, part, type RecordOf, text } from "../frame/fields.ts";
import { pooledConverter } from "./deviceManager.ts";

const LAST_PORT = 65_535;

const line = part({
  type: oneOf(...Object.values(LineType)),
  address: maybeText,
  port: anything,
  authKey: maybeText,
  authorizationKey: anything,
});

/** What may be changed of a converter. */
export const converterChanges = { name: optional(text), desc: optional(text), line };

/** The converter that a row of the browser's table, or a form that was filled in, describes. */
export const converterBody = {
  id: anything,
  name: maybeText,
  desc: maybeText,
  line,
  info: optional(part({ type: maybeText, serial: maybeText, firmwareVersion: maybeText, mode: maybeText })),
  props: optional(orNull(part({ usbSerial: maybeText }))),
};

export function creationRecord(
  request: Request,
  { id, info = {}, line, props, name, desc }: RecordOf<typeof converterBody>,
): NewConverter {
  return {
    name: name || "",
    desc: desc || "",
    address: line.address ?? "",
    port: portOf(line),
    connType: line.type,
    type: info.type || "",
    serial: (info.serial ?? "").replace("S/N:", ""),
    usbSerial: props?.usbSerial ?? null,
    firmwareVersion: info.firmwareVersion,
    mode: info.mode,
    // The browser never gets the key under which a converter was found.
    authKey: pooledConverter(request, id)?.line.authKey || line.authKey,
  };
}

/** The speed of a serial line. What can't be a port becomes 0, which no converter may have. */
export function portOf({ type, port }: { type: LineType; port?: unknown }): number {
  const number = naturalNumber(port) ?? 0;
  return type !== LineType.SERIAL && number > LAST_PORT ? 0 : number;
}

/** The key becomes a word of a command to the proxy server. */
export function isProxyKey(key: unknown): key is string {
  return typeof key === "string" && /^[^\s\p{Cc}]+$/u.test(key);
}

/** Behind a proxy server a converter is found by its key alone. */
export function isReachable({ connType, authKey }: NewConverter): boolean {
  return connType !== LineType.PROXY || isProxyKey(authKey);
}

/** The body as it may go back to the browser. */
export function withoutKeys({ line, ...body }: Request["body"]) {
  const { authKey, authorizationKey, ...shown } = line;
  return { ...body, line: shown };
}
