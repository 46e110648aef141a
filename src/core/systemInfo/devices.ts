/** The part of the device manager that is reported here. */
export interface ConverterPool {
  getlist(): ConverterEntry[];
  workList: ReadonlyMap<number, { controllersManager?: { listed: ControllerObject[] } }>;
}

type ConverterEntry = Record<"info" | "props" | "line", object>;

interface ControllerObject {
  props: { id: number; serial: unknown; inSystem: boolean; state?: unknown };
  status: string;
}

/** Only what is listed leaves the server: a line also has its authorization key. */
const reported = {
  info: ["type", "firmwareVersion", "mode", "status", "controllerQty"],
  props: ["id", "name", "desc", "inSystem", "state", "serial", "usbSerial", "type"],
  line: ["num", "client", "port", "type", "address"],
};

export function describeDevices(pool: ConverterPool | undefined) {
  const converters = (pool?.getlist() ?? []).map(({ info, props, line }) => ({
    info: pick(info, reported.info),
    props: pick(props, reported.props),
    line: pick(line, reported.line),
  }));
  const controllers = [...(pool?.workList.values() ?? [])]
    .flatMap(({ controllersManager }) => controllersManager?.listed ?? [])
    .map(({ props: { id, serial, inSystem, state }, status }) => ({ id, serial, inSystem, state, status }));
  return {
    cvtnum: converters.length,
    cvtActive: converters.filter(({ props }) => isActive(props)).length,
    cvtOnline: converters.filter(({ info }) => info.status === "CONNECTED").length,
    converters,
    ctrnum: controllers.length,
    ctrActive: controllers.filter(isActive).length,
    ctrOnline: controllers.filter(({ status }) => status === "ONLINE").length,
    controllers,
  };
}

function isActive({ inSystem, state }: { inSystem?: unknown; state?: unknown }): boolean {
  return inSystem === true && state === "ACTIVE";
}

function pick(record: object, names: string[]): Record<string, unknown> {
  const values = record as Record<string, unknown>;
  return Object.fromEntries(names.map((name) => [name, values[name]]));
}
