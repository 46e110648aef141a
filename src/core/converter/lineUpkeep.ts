import { describe } from "../../utils/transportError.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { VantelClient } from "../vantelClient.ts";
import type { ConverterStatus } from "../vantelTypes.ts";
import { isLineAwaited } from "./evacuation.ts";
import { log } from "./log.ts";

const SUB_MODULE = "PROC_HANDLER";

/** Opens a closed line again once its pause is over. Answers whether the converter can be polled. */
export async function keepLineOpen(converter: ConvertorClass, client: VantelClient): Promise<boolean> {
  const { connState } = client;
  const { line, reconnection } = converter;
  if (connState !== converter.status) followState(converter, connState);
  if (connState === "CONNECTED") return client.isStarted;
  reconnection.isPressing = isLineAwaited(converter);
  if (connState === "CONNECTING" || !reconnection.isDue) return false;

  // The quick attempts that follow a failure are not told: the failure itself was.
  if (!reconnection.isQuick)
    log.journal(SUB_MODULE, "CONVERTER_CHANGE_STATE", stateText(converter, connState) + failureText(client));
  reconnection.begin();
  // A converter that dials in opens the line itself.
  if (line.type !== "SERVER" && (await open(converter, client))) return true;
  setControllersOffline(converter);
  return false;
}

/** Closes the line of a converter that the operator has switched off; one that dialled in stays on its line. */
export async function keepLineClosed(converter: ConvertorClass, client: VantelClient): Promise<void> {
  // Anybody on the network can name converters to a search, a new one in each answer.
  if (converter.props.inSystem && converter.status !== "DISACTIVE")
    log.journal(SUB_MODULE, "CONVERTER_CHANGE_STATE", stateText(converter, "DISACTIVE"), "WARN");
  converter.status = "DISACTIVE";
  const { connState } = client;
  if (connState !== "DISCONNECTED" && converter.line.type !== "SERVER") {
    await client.close();
    log.console(SUB_MODULE, "CONVERTER_CHANGE_STATE", stateText(converter, connState));
  }
  setControllersOffline(converter);
}

function followState(converter: ConvertorClass, state: ConverterStatus): void {
  const before = converter.status;
  converter.status = state;
  if (state === "CONNECTED") log.report(SUB_MODULE, "CONVERTER_CHANGE_STATE", stateText(converter, state));
  else if (expectedBefore[state]?.includes(before) === false)
    log.journal(SUB_MODULE, "CONVERTER_CHANGE_STATE", stateText(converter, state));
}

/** A line opens and closes all the time in these ways: the attempts to open it tell enough. */
const expectedBefore: Partial<Record<ConverterStatus, (ConverterStatus | undefined)[]>> = {
  CONNECTING: ["DISCONNECTED", "CONNECTED"],
  DISCONNECTED: ["CONNECTING", "CONNECTED"],
};

async function open(converter: ConvertorClass, client: VantelClient): Promise<boolean> {
  const { line, props, reconnection } = converter;
  const { status } =
    line.type === "PROXY"
      ? await client.start(Number(props.serial).toString(16), line.authKey)
      : await client.start();
  if (status === "OK" && client.connState === "CONNECTED") return true;
  reconnection.fail(client.transportFailed);
  converter.status = client.transportFailed ? "DISCONNECTED" : client.connState;
  return false;
}

/** Runs with every tick while a converter is switched off: to controllers that are offline nothing happens. */
export function setControllersOffline({ controllersManager }: ConvertorClass): void {
  let controller = controllersManager.getNextActiveController(true);
  for (; controller; controller = controllersManager.getNextActiveController())
    controller.setOfflineState(true);
}

/** One that has never answered is known by its address alone. */
function stateText({ line, props }: ConvertorClass, state: ConverterStatus): string {
  return ` S/N: [${props.serial || line.address}]  STATE: [${state}]`;
}

function failureText({ error, props }: VantelClient): string {
  return error ? `  PORT: [${props.address || "-"}]  ERROR: [${describe(error)}]` : "";
}
