import { LANG_FILE, textUnder } from "../../../runtime/language.ts";

export interface Busy {
  operation?: string;
  progress?: number;
  total?: number;
}

export interface Modes {
  blockMode?: { code?: number | null; name?: string };
  fireMode?: boolean | number | null;
  securMode?: boolean | number | null;
  doorState?: number;
  doorBlock?: number;
  lockState?: number;
}

/** A controller as the server lists it. One that was only found on a bus isn't in the system. */
export interface ControllerRecord {
  id: number;
  converter: {
    id: number;
    name: string | null;
    desc: string | null;
    type?: string | null;
    serial?: string | null;
  };
  type: string | null;
  /** Both are empty or missing until the controller has been read. */
  flags?: { isWeigandMode?: boolean };
  subFlags?: { hasExtendedRequest?: boolean; hasBlockMode?: boolean };
  name?: string;
  desc: string | null;
  serial: string | number | null;
  status: string;
  state: "ACTIVE" | "DISACTIVE";
  busy: Busy | null;
  inSystem: boolean;
  firmwareVersion?: string | null;
  time: { stamp: number } | null;
  cardsQty: number | "-" | null;
  cardsMemorySize?: number | null;
  errorMsg?: string | null;
  modes?: Modes | null;
}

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
export function GetControllerBusyText(busy: Busy | null | undefined): string {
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
export function isRead({ flags = {}, subFlags = {} }: ControllerRecord): boolean {
  return Object.keys(flags).length > 0 && Object.keys(subFlags).length > 0;
}
