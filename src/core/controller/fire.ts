import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { timeDiff } from "../helpers.ts";
import { log } from "./log.ts";
import { writeFireModeMemory, writeFireModeState } from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_FIRE_MODE";

/** Nothing but its own fire event confirms that a controller is in evacuation, so the command repeats until then. */
const FIRE_CMD_REPEAT_MS = 7200;

const FIRE_EVENT_MAX_AGE_MS = 60_000;

/** The controller type that is put into evacuation through a byte of its memory. */
const VANTEL_NET_TYPE = 0x27;

/** How a controller is put into evacuation: by a command, by a byte of its memory, or by opening its door. */
export type FireCommandKind = "MODE_CMD" | "MEMORY" | "DOOR";

/** Why a controller went into evacuation or left it. Odd codes are for going in. */
const FIRE_EVENT_REASON = [
  "Off by command",
  "On by command",
  "Off by sensor Fire",
  "On by sensor Fire",
  "Off by temperature sensor",
  "On by temperature sensor",
];
const ON_BY_COMMAND = 1;

/** The bits of the state that comes with a fire event. */
const FIRE_EVENT_STATES = ["ON", "FIRE", "TEMP", "CMD"];

export function getFireCommandKind(controller: Controller): FireCommandKind {
  if (controller.getTypeCode() === VANTEL_NET_TYPE) return "MEMORY";
  return controller.isActMode() ? "MODE_CMD" : "DOOR";
}

/**
 * Takes over what a controller reports of its evacuation. One that has just begun without us puts the whole site
 * into fire mode. The time is the controller's own, as if its clock showed UTC.
 */
export function handleFireEvent(
  controller: Controller,
  { flags, time }: { flags?: number | null; time?: number | null },
): void {
  const { props, services } = controller;
  const reason = (flags ?? 0) & 0xff;
  const reasonName = FIRE_EVENT_REASON[reason] ?? `Unknown reason ${reason}`;
  const states = FIRE_EVENT_STATES.filter((_, bit) => (flags ?? 0) & (0x100 << bit));
  const doorTime = Date.now() + (props.utcTimeZone.GMTOffset ?? 0);
  const isFresh = !!time && Math.abs(doorTime - time) <= FIRE_EVENT_MAX_AGE_MS;
  const isOn = (reason & 1) === 1;

  controller.fireState = isOn ? 1 : 0;
  controller.modes.update({ fireMode: isOn });
  log.report(
    "FIRE_EVENT",
    "FIRE_EVENT_INFO",
    ` CONTROLLER S/N: [${props.serial}] REASON: [${reasonName}] FLAGS: [Fire[${states.join(",") || "Norm"}]] FRESH: [${isFresh}]`,
  );
  if (!isOn || reason === ON_BY_COMMAND || !isFresh) return;
  const alarm = { controllerId: props.id, serial: props.serial, reason, reasonName };
  try {
    services.accessGate.eventTransmiter.transmitFireAlarm(alarm);
  } catch (error) {
    // Whoever listens must not keep the rest of the journal from being read.
    log.fault("FIRE_EVENT", error);
  }
}

/** A controller that has restarted is out of evacuation, whatever it was told before, and its door is locked. */
export function handleRestart(controller: Controller): void {
  controller.fireState = 0;
  controller.modes.update({ fireMode: false });
  controller.lastFireCmdStamp = 0;
  controller.fireOnPending = true;
}

/**
 * Commands a controller into evacuation until it confirms, or once out of it. After each beginning of a fire it has to
 * acknowledge the command, whatever it has reported before.
 */
export function syncFireModeTask(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { props } = controller;
  return attempt(
    async () => {
      const kind = getFireCommandKind(controller);
      if (kind === "DOOR") return ok("Fire mode sync skipped: controller has no mode support");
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
  else controller.fireOffPending = false;
  controller.setOnlineState();
  return ok("Sync mode done successsfully");
}
