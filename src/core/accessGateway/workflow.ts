import { PAIR_TIME_OFFSET_MS } from "../../models/accessGateWay.ts";
import type { ControllerRow } from "../../models/controller.ts";
import { RowState } from "../../models/database/removal.ts";
import type { PassPointRow } from "../../models/passPoints.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import { EventSource } from "../vantel_event_info.ts";
import type { AGWEventGeneratorClass } from "./eventGenerator.ts";
import { log } from "./log.ts";
import type { AccessEvent, IncomingEvent, LastAccess } from "./types.ts";

const { EVENT_SOURCE_INSIDE: ENTRY, EVENT_SOURCE_OUTSIDE: EXIT } = EventSource;

/** Makes the records of the access journal out of events: where each belongs, and one or two of them. */
export class AccessWorkflow {
  constructor(
    private readonly models: Models,
    private readonly eventTransmiter: AGWEventGeneratorClass,
  ) {}

  /** Answers with the records written. With them the event has stopped waiting. */
  makeAccessEventFlow(event: AccessEvent, waitingId?: number): Promise<BasicResponse<LastAccess[]>> {
    return attempt(async () => {
      const controller = await this.controllerOf(event, waitingId);
      const point =
        controller && (await this.models.PassPoint.table.findOne({ controllerId: controller.id }));
      // Of a controller that was deleted meanwhile the records stay, and name none.
      const told = { ...event, cntrlId: controller?.id ?? null };
      if (point?.state) {
        await this.takeGuestCard(told, point);
        const written = await this.write(passage(told, point), waitingId);
        return ok("Makes pass point event done succseffully.", written);
      }
      const written = await this.write([{ ...told, entityId: controller?.entityId ?? null }], waitingId);
      return ok("Makes ones Access Workflow evnts done succseffully.", written);
    });
  }

  /** Nothing is to be recorded of the event, or nothing more. */
  async forget(waitingId?: number): Promise<void> {
    if (waitingId !== undefined) await this.models.WaitingAccessEvent.table.delete({ id: waitingId });
  }

  /** Who has told of an event or, if it was replaced since, its successor: what waits in the table names that one. */
  private async controllerOf(
    { cntrlId }: AccessEvent,
    waitingId?: number,
  ): Promise<ControllerRow | undefined> {
    const { Controller, WaitingAccessEvent } = this.models;
    const own = await Controller.table.findById(cntrlId);
    if (own) return own;
    const waiting = await WaitingAccessEvent.table.findById(waitingId);
    return waiting && Controller.table.findById((waiting.event as IncomingEvent).cntrlId);
  }

  private async write(events: AccessEvent[], waitingId?: number): Promise<LastAccess[]> {
    const records = await this.models.connection.transaction(async () => {
      const written: LastAccess[] = [];
      for (const { emploeeProps, exitZone, identProps, code, ...fields } of events) {
        const number = Number.parseInt(code || "0", 16);
        const record = { ...fields, number, employeeId: emploeeProps?.id ?? null };
        written.push({ ...unwrap(await this.models.AccessGateWayEvent.push(record)), exitZone });
      }
      await this.forget(waitingId);
      return written;
    });
    // They are told only now: whoever begins to listen before would neither hear of them nor find them in the journal.
    for (const event of events) if (event.emploeeProps) this.eventTransmiter.transmit({ ...event });
    return records;
  }

  /** A guest who leaves the site can't come back with the same card, if the card says so. */
  private async takeGuestCard(event: AccessEvent, point: PassPointRow): Promise<void> {
    const { direction, hasChangedHands, hasGoneOn, identProps } = event;
    const isLeaving = direction === EXIT && point.outsideEntitysId === null;
    if (!isLeaving || hasChangedHands || hasGoneOn || !identProps?.isGuest || !identProps.isActiveInTheZone)
      return;
    if (identProps.active !== RowState.ON) return;
    const result = await this.models.Identifier.disactive(identProps.id);
    if (!isOk(result) && result.status !== "ERROR_ALREADY_EXIST") log.fault("TAKE_GUEST_CARD", result);
  }
}

/**
 * A zone is left and, a little later, another one entered. The journal finds the two by that difference and shows the
 * one in whose direction the door was passed.
 */
function passage(event: AccessEvent, point: PassPointRow): AccessEvent[] {
  const { direction, time } = event;
  const { insideEntityId: inside, outsideEntitysId: outside } = point;
  const [left, entered] = direction === EXIT ? [inside, outside] : [outside, inside];
  const common = { ...event, passPointId: point.id, exitZone: direction === EXIT && outside === null };
  const exit = { ...common, entityId: left, direction: EXIT, displayFlag: direction === EXIT };
  const entry = { ...common, entityId: entered, direction: ENTRY, displayFlag: direction === ENTRY };
  return [exit, { ...entry, time: time + PAIR_TIME_OFFSET_MS }].filter(({ entityId }) => entityId);
}
