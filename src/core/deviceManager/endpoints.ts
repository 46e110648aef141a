import type { ConverterRow, NewConverter } from "../../models/converter.ts";
import { isSameNumber } from "../converterClass.ts";
import { isSamePlace } from "./merge.ts";
import type { ConverterPool } from "./pool.ts";

/**
 * Whether the records of one place are all of other devices than the one to be added. On a USB port the adapters tell;
 * a network address is itself what tells devices apart.
 */
export function isEndpointOtherDevice(
  records: readonly ConverterRow[],
  { usbSerial, serial }: Pick<NewConverter, "usbSerial" | "serial">,
): boolean {
  if (!usbSerial) return false;
  return records.every((record) => {
    if (record.connType !== "SERIAL") return false;
    if (record.usbSerial) return record.usbSerial !== usbSerial;
    return Boolean(record.serial && serial && !isSameNumber(record.serial, serial));
  });
}

/**
 * Finds the one among the records of one place that the pool has lost. No other converter of the system may be in its
 * place, or be the same device.
 */
export function lostRecord(
  records: readonly ConverterRow[],
  { workList }: ConverterPool,
): ConverterRow | undefined {
  const members = [...workList.values()].filter(({ props }) => props.inSystem);
  return records.find((record) => {
    const { id, serial, usbSerial, connType } = record;
    return !members.some(({ deviceMismatch, line, props }) => {
      if (props.id === id || isSameNumber(props.serial, serial)) return true;
      if (connType === "PROXY" || line.type !== connType || !isSamePlace(line, record)) return false;
      const isWaiting = deviceMismatch && props.usbSerial && usbSerial && props.usbSerial !== usbSerial;
      return !(connType === "SERIAL" && isWaiting);
    });
  });
}
