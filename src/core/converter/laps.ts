import { type BasicResponse, isOk } from "../../utils/response.ts";
import {
  type Bus,
  type Controller,
  isFireCommandDue,
  pushBasicInfo,
  type Run,
  syncEventsThread,
  syncFireModeTask,
  syncGenericInfoTask,
} from "../controllerClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { MessageKey } from "../systemLogMessage.ts";
import type { ProtocolError } from "../vantelProtocol.ts";
import { diagnoseUnknownController } from "./diagnosis.ts";
import { isToBeOpen } from "./evacuation.ts";
import { getControllerInfoOrign } from "./information.ts";
import { log } from "./log.ts";
import type { PollStep } from "./scheduler.ts";

const SUB_MODULE = "CONVERTER_ACTIVE_STATE_HANDLER";

export type LapStep = Exclude<PollStep, "PULL_CONVERTER_INFO">;

/** The line, as long as it is lent to a visit. */
export interface Turn extends Bus {
  /** Begins a long run of the controller or goes on with it. Answers its result once it has ended. */
  goOn(controller: Controller, run: Run): Promise<BasicResponse | undefined>;
}

/** What a step does at each controller of the bus. */
interface Lap {
  visit(converter: ConvertorClass, controller: Controller, turn: Turn): Promise<unknown>;
  /** Tells that the last one has been visited. */
  end?: MessageKey;
}

export const laps: Readonly<Record<LapStep, Lap>> = {
  SYNC_CONTROLLER_EVENTS: { visit: readJournal },
  PULL_CONTROLLER_INFO: { visit: pullInfo, end: "CONTROLLER_PULL_INFO_END" },
  SYNC_CONTROLLER_GENERIC_INFO: { visit: syncGenericInfo, end: "CONTROLLER_SYNC_GENERIC_INFO_END" },
};

/** Tells a controller what it has missed of a fire. One that has just answered can take its time. */
export async function remindOfFire(
  converter: ConvertorClass,
  controller: Controller,
  bus: Bus,
): Promise<void> {
  const hasAnswered = converter.silence.missesOf(controller.lastAddress) === 0;
  const isDue = isFireCommandDue(controller, isToBeOpen(converter, controller));
  if (controller.status === "ONLINE" && hasAnswered && isDue) await syncFireMode(converter, controller, bus);
}

/** One that has just come to the bus shows its clock first: without it nobody knows how old its records are. */
async function readJournal(converter: ConvertorClass, controller: Controller, turn: Turn): Promise<void> {
  if (controller.status === "ONLINE") await turn.goOn(controller, syncEventsThread);
  else await syncGenericInfo(converter, controller, turn);
}

/** Whatever a controller tells of itself also tells whether it has written into its journal. */
async function readNews(controller: Controller, turn: Turn): Promise<void> {
  const { lastWrittenAddres, writeEventPointer } = controller.info;
  if (lastWrittenAddres !== writeEventPointer) await turn.goOn(controller, syncEventsThread);
}

async function pullInfo(
  { props, scheduler }: ConvertorClass,
  controller: Controller,
  turn: Turn,
): Promise<void> {
  log.trace(SUB_MODULE, "CONTROLLER_PULL_INFO_DEBUG", () => serials(props, controller));
  const passport = await getControllerInfoOrign(turn, controller.props.idOnBus);
  if (isOk(passport)) {
    pushBasicInfo(controller, passport.data);
    // Another device has answered. Its own door can be anywhere on the bus.
    if (controller.props.idOnBus === null) return scheduler.hasten("PULL_CONVERTER_INFO");
    return readNews(controller, turn);
  }
  const details = ` converter S/N: [${props.serial}] MESSAGE: [${passport.message}]`;
  log.console(SUB_MODULE, "CONTROLLER_PULL_INFO_DEBUG", details);
  controller.setRepairState("CONTROLLER_PULL_INFO_DEBUG", details);
}

export async function syncFireMode(
  converter: ConvertorClass,
  controller: Controller,
  bus: Bus,
): Promise<void> {
  wishForFireMode(converter, controller);
  const { status } = await syncFireModeTask(controller, bus);
  log.trace(
    SUB_MODULE,
    "CONTROLLER_SYNC_FIRE_MODE_DEBUG",
    () => `${serials(converter.props, controller)} STATUS: [${status}]`,
  );
}

async function syncGenericInfo(converter: ConvertorClass, controller: Controller, turn: Turn): Promise<void> {
  const { controllersManager, props } = converter;
  wishForFireMode(converter, controller);
  const result = await syncGenericInfoTask(
    controller,
    turn,
    converter.checkFireLock(controller) !== undefined,
  );
  log.trace(
    SUB_MODULE,
    "CONTROLLER_SYNC_GENERIC_INFO_DEBUG",
    () => `${serials(props, controller)} STATUS: [${result.status}]`,
  );
  if ((result.data as Partial<ProtocolError> | undefined)?.code === "UNKNOWN_CONTROLLER")
    await diagnoseUnknownController(turn, controller, {
      serial: props.serial,
      controllers: controllersManager.listMap.values(),
    });
  if (isOk(result)) await readNews(controller, turn);
}

/** The stored wish may be an old one: it follows the converter before each use. */
function wishForFireMode(converter: ConvertorClass, controller: Controller): void {
  const { props } = controller;
  const fireMode = isToBeOpen(converter, controller);
  if (props.inSystem) log.watch(SUB_MODULE, props.updateModes({ fireMode }));
  // One that was only found has no row.
  else props.modes.update({ fireMode });
}

function serials(converter: { serial?: string }, { props }: Controller): string {
  return ` converter S/N: [${converter.serial}] controller S/N: [${props.serial}]`;
}
