/** A converter as the server lists it. One that was only found on a line isn't in the system. */
export interface ConverterRecord {
  id: number;
  name: string | null;
  desc: string | null;
  inSystem: boolean;
  line: {
    type?: "TCP" | "PROXY" | "SERIAL" | "SERVER";
    /** The path of the port on a SERIAL line. */
    address?: string | null;
    /** The speed on a SERIAL line. */
    port?: number | null;
    /** The address of the peer on the line. */
    client?: string | null;
    authKeySet?: boolean;
  };
  info: {
    type?: string | null;
    serial?: string | number | null;
    firmwareVersion?: string | null;
    mode?: string | null;
  };
  props: { usbSerial?: string | null };
  status?: string | null;
  state: "ACTIVE" | "DISACTIVE";
  controllerQty: number;
}

/** How the row of a converter in the system is tinted. */
const tints: Record<string, string> = {
  UNDEFINED: "tr-danger",
  FORBIDDEN: "tr-danger",
  ERROR: "tr-danger",
  WRONGMODE: "tr-danger",
  DISACTIVE: "tr-disactive",
  DISCONNECTED: "tr-offline",
  DEVICE_MISMATCH: "tr-offline",
  WAITING_FOR_CONNECT: "tr-offline",
  CONNECTING: "tr-warning",
  WRONG_MODE_RECONNECTING: "tr-warning",
  BUSY: "tr-warning",
  CONNECTED: "tr-success",
};

/** Nothing is exchanged with the converter, so that it can be deleted. */
const idle = new Set([
  "UNDEFINED",
  "FORBIDDEN",
  "ERROR",
  "WRONGMODE",
  "DISACTIVE",
  "DISCONNECTED",
  "DEVICE_MISMATCH",
]);

export function tintOf({ inSystem, status }: ConverterRecord): string {
  return inSystem ? (tints[status ?? ""] ?? "") : "tr-info";
}

export function isDeletable({ status }: ConverterRecord): boolean {
  return idle.has(status ?? "");
}
