import type { ConvertorClass, LineRecord } from "../converterClass.ts";
import { log } from "./log.ts";

const SUB_MODULE = "RIVALS";

type Place = Pick<LineRecord, "address" | "port">;

/** Whoever has a rival on the network has one all the time: that is told once. */
const told = new WeakSet<ConvertorClass>();

/**
 * Whether somebody else who names the number of a converter may have its line. With it he would get all its doors. Where both
 * answer, the controllers tell which device is the right one.
 */
export async function mayReplace(converter: ConvertorClass, rival: ConvertorClass): Promise<boolean> {
  const { client, props } = converter;
  if (converter.checkLineLock()) return false;
  if (client?.connState !== "CONNECTED") return true;
  if (!(await converter.isThere())) {
    if (props.inSystem && client.connState === "CONNECTED")
      report("CONVERTER_LINE_REPLACED", converter, rival.line);
    return true;
  }
  tellOfRival(converter, rival.line);
  const controllers = [...converter.controllersManager.listMap.values()].filter((one) => one.props.inSystem);
  if (controllers.length === 0 || controllers.some(({ status }) => status === "ONLINE")) return false;
  const found = await rival.listBus();
  return controllers.some((one) => found.includes(String(one.props.serial)));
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
