import type { FirmwareRefusal } from "../firmwareRefusal.ts";

/** Where the latest firmware update of the server stands, or why it was refused. */
export interface FirmwareProgress {
  status: "progress" | "ok" | "error";
  /** An error has none. */
  percent: number | null;
  /** That of the device itself; "-" when it isn't known. */
  serial: string;
  /** The converter through which the update goes. */
  converterId: number;
  /** What was wrong. */
  message: string;
  refusal?: FirmwareRefusal;
}

/** There is one update at a time, whatever the device. */
export const firmwareGlobal: { updating: boolean; result: FirmwareProgress | null } = {
  updating: false,
  result: null,
};

/** Why there can't be another one now. */
export const UPDATE_IS_RUNNING = "Обновление прошивки уже выполняется";

export function firmwareSetResult(
  status: FirmwareProgress["status"],
  percent: number | null,
  serial: string | number | null | undefined,
  converterId: number,
  message = "",
  refusal?: FirmwareRefusal,
): void {
  firmwareGlobal.result = { status, percent, serial: String(serial ?? "-"), converterId, message, refusal };
}
