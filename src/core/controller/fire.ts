import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { timeDiff } from "../helpers.ts";
import { FireReason } from "./fireEvents.ts";
import { log } from "./log.ts";
import { writeFireModeMemory, writeFireModeState } from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_FIRE_MODE";

/** Nothing but its own fire event confirms that a controller is in evacuation, so the command repeats until then. */
const FIRE_CMD_REPEAT_MS = 7200;

/** The controller type that is put into evacuation through a byte of its memory. */
const VANTEL_NET_TYPE = 0x27;

/** How a controller is put into evacuation: by a command, by a byte of its memory, or by opening its door. */
export type FireCommandKind = "MODE_CMD" | "MEMORY" | "DOOR";

export function getFireCommandKind(controller: Controller): FireCommandKind {
  if (controller.getTypeCode() === VANTEL_NET_TYPE) return "MEMORY";
  return controller.isActMode() ? "MODE_CMD" : "DOOR";
}

/**
 * Commands a controller into evacuation until it confirms, or once out of it. After each beginning of a fire it has to
 * acknowledge the command, whatever it has reported before.
 */
export function syncFireModeTask(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { props } = controller;
  const { Evacuation } = controller.services.models;
  return attempt(
    async () => {
      const kind = getFireCommandKind(controller);
      if (kind === "DOOR") {
        // It has locked by itself. Before its passport is there, it may be of another kind.
        if (controller.info.flags) Evacuation.acknowledgeEnd(props.device);
        return ok("Fire mode sync skipped: controller has no mode support");
      }
      const isWanted = Boolean(props.modes.fire);
      const { fireOffPending, fireOnPending, fireState } = controller;
      const isDue = isWanted ? fireOnPending || fireState !== 1 : fireOffPending;
      if (!isDue || !timeDiff(Date.now(), controller.lastFireCmdStamp, FIRE_CMD_REPEAT_MS))
        return ok("Fire mode sync: nothing to send");
      return sendFireMode(controller, bus, kind, isWanted);
    },
    (error) => {
      const details = `CONTROLLER SERIAL: [${props.serial}], ${error}`;
      controller.setErrorState("UNEXPTED_ERROR", details);
      return failure("UNEXPTED_ERROR", "Catch error", details);
    },
  );
}

async function sendFireMode(
  controller: Controller,
  { header, line }: Bus,
  kind: "MODE_CMD" | "MEMORY",
  isOn: boolean,
): Promise<BasicResponse> {
  const { props } = controller;
  const { Evacuation } = controller.services.models;
  // It can be in evacuation although no answer comes.
  if (isOn) Evacuation.begin([props.device]);
  // Also after a failure the next command waits its time.
  controller.lastFireCmdStamp = Date.now();
  log.console(
    SUB_MODULE,
    "FIRE_MODE_INFO_VALUE",
    `  CONTROLER S/N: [${props.serial}] CURRENT MODE: [${controller.fireState}] SET MODE: [${isOn}] COMMAND: [${kind}]`,
  );
  const sent =
    kind === "MEMORY"
      ? await writeFireModeMemory(props.idOnBus, header, isOn, line)
      : await writeFireModeState(props.idOnBus, header, isOn ? 1 : 0, line);
  if (!isOk(sent)) {
    const details = `  S/N: [${props.serial}] STATUS: [${sent.status}]`;
    log.console(SUB_MODULE, "FIRE_MODE_ERROR_VALUE", details);
    controller.setErrorState("FIRE_MODE_ERROR_VALUE", details);
    return sent;
  }
  if (isOn) controller.fireOnPending = false;
  else {
    Evacuation.acknowledgeEnd(props.device);
    // Until it tells that it has left, only its own sensors can hold it there.
    if (controller.fireReason === FireReason.ON_BY_COMMAND) controller.fireReason = FireReason.ON_BY_SENSOR;
  }
  controller.setOnlineState();
  return ok("Sync mode done successsfully");
}
