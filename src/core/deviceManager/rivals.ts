import type { ConvertorClass, LineRecord } from "../converterClass.ts";
import { log } from "./log.ts";

const SUB_MODULE = "RIVALS";

type Place = Pick<LineRecord, "address" | "port">;

/** Whoever has a rival on the network has one all the time: that is told once. */
const told = new WeakSet<ConvertorClass>();

/** In milliseconds. In a fire nobody waits any longer for a line that seems to be dead. */
const QUICK = 1000;

/** Otherwise it gets so much more: a controller that is silent takes three seconds of its converter's time. */
const REST = 2500;

/** Whether somebody else who names the number of a converter may have its line. With it he would get all its doors. */
export async function mayReplace(converter: ConvertorClass, rival: ConvertorClass): Promise<boolean> {
  const { client, props } = converter;
  if (converter.checkLineLock()) return false;
  if (client?.connState !== "CONNECTED") return true;
  if (await isThere(converter, rival)) {
    tellOfRival(converter, rival.line);
    return !isAtDoors(converter) && isRightDevice(converter, rival);
  }
  if (props.inSystem && client.connState === "CONNECTED")
    report("CONVERTER_LINE_REPLACED", converter, rival.line);
  return true;
}

async function isThere(converter: ConvertorClass, rival: ConvertorClass): Promise<boolean> {
  if (await converter.isThere(QUICK)) return true;
  if (converter.internalMode === "FIRE" && (await isRightDevice(converter, rival))) return false;
  return converter.isThere(REST);
}

/** Whether controllers answer that belong behind the converter. */
export function isAtDoors(converter: ConvertorClass): boolean {
  return [...converter.controllersManager.listMap.values()].some(({ status }) => status === "ONLINE");
}

/** Of two devices with one number the controllers tell which is the right one. */
export function isRightDevice(converter: ConvertorClass, rival: ConvertorClass): Promise<boolean> {
  return rival.leadsTo(converter.doorSerials);
}

export function tellOfRival(converter: ConvertorClass, rival: Place): void {
  if (!converter.props.inSystem || told.has(converter)) return;
  told.add(converter);
  report("CONVERTER_NUMBER_TWICE", converter, rival);
}

function report(
  key: "CONVERTER_LINE_REPLACED" | "CONVERTER_NUMBER_TWICE",
  { line, props }: ConvertorClass,
  rival: Place,
): void {
  const places = [line, rival].map(({ address, port }) => `${address}:${port}`);
  log.report(SUB_MODULE, key, ` S/N: [${props.serial}] ADDRESSES: [${places.join("] [")}]`);
}
