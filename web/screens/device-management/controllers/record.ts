import type { ListedController } from "../../../../src/routes/devices/listedController.ts";
import { LANG_FILE, textUnder } from "../../../runtime/language.ts";

type Read = "flags" | "subFlags";

/** One that was only found on a bus isn't in the system. What has to be read first may be missing. */
export type ControllerRecord = Omit<ListedController, Read> & Partial<Pick<ListedController, Read>>;

type Busy = ControllerRecord["busy"];

const tints: Record<string, string> = {
  ONLINE: "tr-success",
  OFFLINE: "tr-offline",
  WAIT_REPAIR: "tr-offline",
  DISACTIVE: "tr-disactive",
  ERROR: "tr-danger",
};

export function tintOf(controller: ControllerRecord): string {
  if (!controller.inSystem) return "";
  return isBusy(controller) ? "tr-warning" : (tints[controller.status] ?? "");
}

/** The long operation that a controller is busy with, and how far it has come; empty when there is none. */
export function GetControllerBusyText(busy: Busy | undefined): string {
  if (!busy?.operation) return "";
  const { operation, progress = 0, total = 0 } = busy;
  const name = textUnder(LANG_FILE.controllerBusy, operation) || operation;
  return total > 0 ? `${name} ${progress}/${total}` : name;
}

export function isBusy({ busy }: ControllerRecord): boolean {
  return GetControllerBusyText(busy) !== "";
}

/** Whether it takes commands now. */
export function isReady(controller: ControllerRecord): boolean {
  return controller.inSystem && controller.status === "ONLINE" && !isBusy(controller);
}

/** Before it has been read, nobody knows what the controller can do. */
export function isRead({ flags = {} }: ControllerRecord): boolean {
  return Object.keys(flags).length > 0;
}
