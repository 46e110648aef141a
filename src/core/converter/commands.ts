/*
 * Commands for the bus become queue entries: a controller id, a check that may refuse, and a
 * function that later runs with the controller and its bus. The check is asked before the entry is
 * pushed, so what can't run now gets its answer without queueing. New lock times and modes are
 * first compared with what the controller has, which can settle them without the line. Clearing
 * and reading memory don't go through the queue here: that work is left in the controller's
 * maintenance field. Adding and deleting are handed to the controllers manager.
 */
import { wholeNumber } from "../../utils/numbers.ts";
import { type BasicResponse, failure, ok } from "../../utils/response.ts";
import {
  type AddedController,
  type Controller,
  type ControllerManager,
  clearMemoryKeepSettings,
  getLockParams,
  hasLockTimes,
  hasModes,
  type ImportOptions,
  importAllData,
  type LockTimes,
  type ModeValues,
  setDoorState,
  setLockParams,
  setMode,
} from "../controllerClass.ts";
import type { ConvertorClass } from "../converterClass.ts";
import type { ConverterStatus } from "../vantelTypes.ts";
import type { QueueEntry } from "./types.ts";

/**
 * A Map compares keys without converting them, so the string "1" finds nothing and is refused,
 * while 1 and "out" both give 1.
 */
const sides = new Map<unknown, 0 | 1>([
  ["in", 0],
  [0, 0],
  ["out", 1],
  [1, 1],
]);

/**
 * What operators do with the controllers of a converter. What goes over the line waits for its turn there; what
 * can't be sent now is refused at once.
 */
export class OperatorCommands {
  constructor(private readonly converter: ConvertorClass) {}

  /** The direction is "in" or 0, "out" or 1. */
  async openDoor(controllerId: number, direction: unknown): Promise<BasicResponse> {
    // A converter that is off is told before a closed line. The answer for it is
    // ERROR_INVALID_ACCESS here, but ERROR_BUSY in sendToOnline.
    const checkConverter = () =>
      refuseIf(this.isOff, "ERROR_INVALID_ACCESS", "Conveter in disactive mode") ?? this.checkLine();
    const side = sides.get(direction);
    // Side 0 is valid and falsy, so only undefined means an unknown direction. Trouble with the
    // converter is still told first.
    if (side === undefined)
      return checkConverter() ?? failure("ERROR_INVALID_PARAMETER", `Wrong state: {${direction}}`, direction);
    return this.send({
      controllerId,
      fireLock: true,
      // The state is looked up whenever this is asked, not when the entry is made. Unlike
      // sendToOnline, it doesn't ask itself for the ONLINE status.
      refusal: () => checkConverter() ?? this.check(controllerId, (one) => this.converter.checkFireLock(one)),
      function: (controller, bus) => setDoorState(controller, bus, side),
    });
  }

  getLockParams(controllerId: number): Promise<BasicResponse> {
    // Reading passes false, so the fire lock doesn't refuse it. The last argument is the imported
    // function, not this method.
    return this.sendToOnline(controllerId, false, getLockParams);
  }

  setLockParams(controllerId: number, times: LockTimes): Promise<BasicResponse> {
    const isKnown = (controller: Controller) => hasLockTimes(controller, times);
    return this.tell(controllerId, isKnown, (controller, bus) => setLockParams(controller, bus, times));
  }

  setMode(controllerId: number, modes: ModeValues): Promise<BasicResponse> {
    const isKnown = (controller: Controller) => hasModes(controller, modes);
    return this.tell(controllerId, isKnown, (controller, bus) => setMode(controller, bus, modes));
  }

  /**
   * Clears a controller's memory, or reads it back. The answer only tells whether the work is queued: its course
   * shows in the controller's busy mark and in the system journal.
   */
  queueControllerMaintenance(
    id: unknown,
    operation: "clear" | "import",
    options: ImportOptions = {},
  ): BasicResponse {
    const { converter } = this;
    const controllerId = wholeNumber(id);
    if (controllerId === undefined) return failure("ERROR_INVALID_PARAMETER", `Wrong controller id: [${id}]`);
    if (this.isOff) return failure("ERROR_INVALID_ACCESS", `Converter is in ${converter.props.state} mode`);
    const name = `Controller [${controllerId}]`;
    const controller = this.find(controllerId);
    if (!controller) return failure("ERROR_INVALID_DATA", `${name} is not found in converter list`);
    // Maintenance that is set but not yet begun blocks a second request as well, which would
    // otherwise replace the first. Without a busy mark the answer names it MAINTENANCE.
    if (controller.busy || controller.maintenance) {
      const what = controller.busy?.operation ?? "MAINTENANCE";
      return failure("ERROR_BUSY", `${name} is busy: ${what}`, { busy: true });
    }
    const isClear = operation === "clear";
    // The first reason found is the answer: the line and the controller's status, then the fire
    // lock, then the flags. Only clearing asks the fire lock; reading back is allowed in spite of
    // it.
    const refusal =
      this.checkControllerLink(controller) ??
      (isClear ? converter.checkFireLock(controller) : undefined) ??
      refuseIf(!controller.info.flags, "ERROR_NOT_READY", `${name} does not have flags info`);
    if (refusal) return refusal;
    // The default options enable neither, so an import without options ends here.
    if (!isClear && !options.cards && !options.events)
      return failure("ERROR_INVALID_PARAMETER", "Nothing to read: cards and events are disabled");

    // Setting this field is the whole hand-over, and it also makes the next call answer ERROR_BUSY
    // while it stays set.
    controller.maintenance = isClear ? clearMemoryKeepSettings(controller) : importAllData(options);
    return ok(`${name} maintenance [${operation}] queued`, { controllerId, operation });
  }

  async addController(props?: AddedController): ReturnType<ControllerManager["add"]> {
    if (!props) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming id value");
    return this.converter.controllersManager.add(props);
  }

  /** A successor takes over the past of the door. */
  async deleteController(controllerId: unknown, successorId?: number): Promise<BasicResponse> {
    // This refuses 0, null and an empty string. Other values reach the manager as they came,
    // without wholeNumber.
    if (!controllerId) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming id value");
    return this.converter.controllersManager.delete(controllerId, successorId);
  }

  private async send(command: QueueEntry): Promise<BasicResponse> {
    // Only undefined lets the command into the queue. An entry without a refusal check goes in
    // directly.
    return command.refusal?.() ?? this.converter.queue.push(command);
  }

  /** What a controller has already needn't reach it, also while nobody may command it. */
  private async tell(
    controllerId: number,
    isKnown: (controller: Controller) => boolean,
    run: QueueEntry["function"],
  ): Promise<BasicResponse> {
    // An unknown controller isn't answered here: it falls through to sendToOnline, whose check
    // refuses it.
    const controller = this.find(controllerId);
    if (controller && isKnown(controller)) return ok(`Controller [${controllerId}] has it already`);
    return this.sendToOnline(controllerId, true, run);
  }

  private sendToOnline(
    controllerId: number,
    fireLock: boolean,
    run: QueueEntry["function"],
  ): Promise<BasicResponse> {
    const { converter } = this;
    // The fire lock comes before the link, so an offline controller under a fire lock is refused
    // for the lock.
    const checkController = (controller: Controller) =>
      (fireLock ? converter.checkFireLock(controller) : undefined) ?? this.checkControllerLink(controller);
    const refusal = () =>
      refuseIf(this.isOff, "ERROR_BUSY", `Conveter in ${this.lineState}`) ??
      this.check(controllerId, checkController);
    return this.send({ controllerId, fireLock, refusal, function: run });
  }

  private get isOff(): boolean {
    // Every state other than ACTIVE counts as off.
    return this.converter.props.state !== "ACTIVE";
  }

  private get lineState(): ConverterStatus {
    // A converter without a client counts as disconnected, so checkLine refuses its commands.
    return this.converter.client?.connState ?? "DISCONNECTED";
  }

  private find(controllerId: number): Controller | undefined {
    return this.converter.controllersManager.listMap.get(controllerId);
  }

  private check(
    controllerId: number,
    checkController: (controller: Controller) => BasicResponse | undefined,
  ): BasicResponse | undefined {
    // Looked up anew at each check, so a controller deleted since the command was made is answered
    // as unknown.
    const controller = this.find(controllerId);
    return controller ? checkController(controller) : unknownController();
  }

  private checkLine(): BasicResponse | undefined {
    // An open line isn't enough: the converter's mode check can still refuse.
    const isClosed = this.lineState !== "CONNECTED";
    return (
      refuseIf(isClosed, "ERROR_BUSY", `Conveter in ${this.lineState}`) ?? this.converter.modeCheck.refusal
    );
  }

  /** A command for a controller that can't be reached would hold up the whole bus until its time-out. */
  private checkControllerLink({ status }: Controller): BasicResponse | undefined {
    return this.checkLine() ?? refuseIf(status !== "ONLINE", "ERROR_NOT_READY", `Controller in ${status}`);
  }
}

export function unknownController(): BasicResponse {
  return failure("ERROR_INVALID_DATA", "Controller is null, wrong id or list empty");
}

/**
 * Gives undefined when there is nothing to refuse, so that checks chain with ??: refuseIf(false,
 * ...) ?? next goes on to next. The message is built in either case, so its parts must be readable
 * even when nothing is wrong.
 */
function refuseIf(is: boolean, ...refusal: Parameters<typeof failure>): BasicResponse | undefined {
  return is ? failure(...refusal) : undefined;
}
