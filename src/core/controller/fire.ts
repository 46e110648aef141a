import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { ControllerStates } from "../controllersTypes.ts";
import { timeDiff } from "../helpers.ts";
import { VantelIncomingPacket } from "../vantelProtocol.ts";
import { answerOf } from "./command.ts";
import { getLockParams } from "./door.ts";
import { log } from "./log.ts";
import { setDoorState, writeFireModeMemory, writeFireModeState } from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_FIRE_MODE";

/** Nothing but its own fire event confirms that a controller is in evacuation, so the command repeats until then. */
const FIRE_CMD_REPEAT_MS = 7200;

/** A lock opens for so many seconds, unless its controller has told. */
const USUAL_OPENING = 3;

/** The controller type that is put into evacuation through a byte of its memory. */
const VANTEL_NET_TYPE = 0x27;

/** How a controller is put into evacuation: by a command, by a byte of its memory, or by opening its door. */
type FireCommandKind = "MODE_CMD" | "MEMORY" | "DOOR";

export function getFireCommandKind(controller: Controller): FireCommandKind {
  if (controller.getTypeCode() === VANTEL_NET_TYPE) return "MEMORY";
  return controller.isActMode() ? "MODE_CMD" : "DOOR";
}

/**
 * Whether a controller has to be commanded now: into evacuation until it confirms, or once out of it. After each beginning
 * of a fire it has to acknowledge the command, whatever it has reported before.
 */
export function isFireCommandDue(controller: Controller, isFire: boolean): boolean {
  const { fireOffPending, fireOnPending, fireState, heldSince, lastFireCmdStamp } = controller;
  const isPast = (ms: number) => timeDiff(Date.now(), lastFireCmdStamp, ms);
  // The end is for this controller alone.
  if (!isFire) return fireOffPending && isFound(controller) && isPast(FIRE_CMD_REPEAT_MS);
  if (heldSince !== undefined) return isPast(holdingTime(controller));
  return (fireOnPending || fireState !== 1) && isPast(FIRE_CMD_REPEAT_MS);
}

/** Sends the command that is due, if one is. */
export function syncFireModeTask(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { props } = controller;
  return attempt(
    async () => {
      const isOn = Boolean(props.modes.fire);
      if (!isFireCommandDue(controller, isOn)) return ok("Fire mode sync: nothing to send");
      // It may be about another fire, or another place on the bus.
      if (controller.lastFireCmdStamp === 0) controller.heldSince = undefined;
      controller.lastFireCmdStamp = Date.now();
      // It can be in evacuation although no answer comes.
      if (isOn) {
        controller.services.models.Evacuation.begin([props.device]);
        controller.evacuatedAddress = controller.lastAddress;
        controller.endHeardAt = undefined;
      }
      return isFound(controller) ? sendFireMode(controller, bus, isOn) : evacuateAddress(controller, bus);
    },
    (error) => {
      const details = `CONTROLLER SERIAL: [${props.serial}], ${error}`;
      controller.setErrorState("UNEXPTED_ERROR", details);
      return failure("UNEXPTED_ERROR", "Catch error", details);
    },
  );
}

async function sendFireMode(controller: Controller, bus: Bus, isOn: boolean): Promise<BasicResponse> {
  const { fireOnPending, props } = controller;
  const { Evacuation } = controller.services.models;
  const kind = getFireCommandKind(controller);
  if (kind === "DOOR" && !isOn) {
    Evacuation.acknowledgeEnd(props.device);
    return ok("Fire mode sync skipped: the door has locked by itself");
  }
  // A door that is held open gets a command every few seconds.
  if (fireOnPending || !isOn)
    log.console(
      SUB_MODULE,
      "FIRE_MODE_INFO_VALUE",
      `  CONTROLER S/N: [${props.serial}] CURRENT MODE: [${controller.fireState}] SET MODE: [${isOn}] COMMAND: [${kind}]`,
    );
  const sent = await (isOn ? evacuate(controller, kind, bus) : command(kind, props.idOnBus, bus, false));
  if (!isOk(sent)) {
    const details = `  S/N: [${props.serial}] STATUS: [${sent.status}]`;
    log.console(SUB_MODULE, "FIRE_MODE_ERROR_VALUE", details);
    if (isRefused(sent)) controller.setErrorState("FIRE_MODE_ERROR_VALUE", details);
    else controller.missFireCommand();
    return sent;
  }
  controller.missedFireCmds = 0;
  if (isOn) controller.fireOnPending = false;
  else {
    Evacuation.acknowledgeEnd(props.device);
    controller.endHeardAt = performance.now();
  }
  if (props.inSystem && props.state === ControllerStates.ACTIVE) controller.setOnlineState();
  // This comes after the first command, for which others wait.
  if (kind === "DOOR" && !fireOnPending && !controller.lastLockParams) await getLockParams(controller, bus);
  return ok("Sync mode done successsfully");
}

/**
 * Evacuates whoever sits where the controller was seen last. That can be another device, so that its answer counts for
 * nobody.
 */
async function evacuateAddress(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const kind = controller.getTypeCode() === VANTEL_NET_TYPE ? "MEMORY" : "MODE_CMD";
  const sent = await evacuate(controller, kind, bus);
  if (!isOk(sent) && !isRefused(sent)) controller.missFireCommand();
  return sent;
}

/**
 * Whoever refuses the command gets the door opened instead. It has no fire mode, or another one than expected, because two
 * devices have just changed places.
 */
async function evacuate(controller: Controller, expected: FireCommandKind, bus: Bus): Promise<BasicResponse> {
  const { heldSince } = controller;
  // A refusal can be a false one, and a door that is only held open locks when its line breaks.
  const isHeld = heldSince !== undefined && !timeDiff(Date.now(), heldSince, FIRE_CMD_REPEAT_MS);
  const kind = isHeld ? "DOOR" : expected;
  const sent = await command(kind, controller.lastAddress, bus, true);
  const isOtherKind = kind !== "DOOR" && isRefused(sent);
  if (!isHeld) controller.heldSince = kind === "DOOR" || isOtherKind ? Date.now() : undefined;
  return isOtherKind ? command("DOOR", controller.lastAddress, bus, true) : sent;
}

async function command(
  kind: FireCommandKind,
  address: number | null,
  { header, line }: Bus,
  isOn: boolean,
): Promise<BasicResponse> {
  if (kind === "MEMORY") return writeFireModeMemory(address, header, isOn, line);
  if (kind === "MODE_CMD") return writeFireModeState(address, header, isOn ? 1 : 0, line);
  return setDoorState(address, header, 1, line);
}

/** Whether the controller is known to sit at its address, and not only to have sat there. */
function isFound({ info, props }: Controller): boolean {
  return info.flags !== undefined && props.idOnBus !== null;
}

/** It was there and said no. Everything else can be a lost answer. */
function isRefused(sent: BasicResponse): boolean {
  const { data, status } = sent;
  if (isOk(sent)) return false;
  return data instanceof VantelIncomingPacket ? answerOf(data).length > 0 : status === "ERROR_ACCESS_DENIED";
}

/** In milliseconds. Something else can hold up the next command, or an answer get lost, before the door locks. */
function holdingTime({ lastLockParams }: Controller): number {
  return Math.max((lastLockParams?.lockOpenTime ?? USUAL_OPENING) * 500, 500);
}
