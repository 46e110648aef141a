import { type Controller, isFireCommandDue } from "../controllerClass.ts";
import { ControllerStates } from "../controllersTypes.ts";
import type { ConvertorClass } from "../converterClass.ts";
import { ConverteMode } from "./types.ts";

/** How many commands a door may miss until the others don't wait for it any more. It gets the next one once it answers. */
const QUICK_COMMANDS = 2;

/** Whether a door has to stand open: in a fire, and also after a restart in one, until somebody ends the evacuation. */
export function isToBeOpen({ internalMode }: ConvertorClass, { isCommandedOpen }: Controller): boolean {
  return internalMode === ConverteMode.FIRE || isCommandedOpen;
}

/** Whether doors of this bus have to stand open. Then nobody else may hold up the line for long. */
export function isEvacuating(converter: ConvertorClass): boolean {
  if (converter.internalMode === ConverteMode.FIRE) return true;
  return [...converter.controllersManager.listMap.values()].some((one) => one.isCommandedOpen);
}

/**
 * The door that has to hear next of a fire, or of its end. Those that have heard nothing yet come first, and then the one
 * whose last command is the oldest. Whoever has missed a request may be gone, and must not hold up the others.
 */
export function nextToTell(converter: ConvertorClass): Controller | undefined {
  const { controllersManager, internalMode, services, silence } = converter;
  // This is asked between any two exchanges.
  if (internalMode !== ConverteMode.FIRE && services.models.Evacuation.isEmpty) return undefined;
  let next: Controller | undefined;
  const missesOf = ({ lastAddress, missedFireCmds }: Controller) =>
    missedFireCmds + silence.missesOf(lastAddress);
  for (const controller of controllersManager.listMap.values()) {
    const { lastAddress, lastFireCmdStamp, missedFireCmds } = controller;
    if (missedFireCmds >= QUICK_COMMANDS || !lastAddress || silence.has(lastAddress)) continue;
    const isOpen = isToBeOpen(converter, controller);
    if (!isToHear(controller, isOpen) || !isFireCommandDue(controller, isOpen)) continue;
    const order = next && (missesOf(controller) - missesOf(next) || lastFireCmdStamp - next.lastFireCmdStamp);
    if (order === undefined || order < 0) next = controller;
  }
  return next;
}

/** Whether doors behind a lost line may still be locked in a fire, or open for everybody after it. */
export function isLineAwaited({ controllersManager, internalMode }: ConvertorClass): boolean {
  if (internalMode === ConverteMode.FIRE) return true;
  return [...controllersManager.listMap.values()].some(
    (one) => (one.isCommandedOpen && isToHear(one, true)) || one.fireOffPending,
  );
}

/**
 * A controller of the system can hang on another bus by now, where it was only found. Of the end also those hear that were
 * switched off or taken out of the system before it, or have come in a door's place.
 */
function isToHear({ isCommandedOpen, props }: Controller, isFire: boolean): boolean {
  return !isFire || (props.inSystem ? props.state === ControllerStates.ACTIVE : isCommandedOpen);
}
